// There is no jobArrived: jobs wait at the element until the timer takes them.

function timerFired(s) {
    const interval = 60 * s.getPropertyValue("Minutes");
    if (s.getTimerInterval() === 0) {
        // The flow has just started, and jobs that have waited before come back one after the other. They go on together.
        s.setTimerInterval(Math.min(interval, 60));
        return;
    }
    s.setTimerInterval(interval);
    const jobs = s.getJobs();
    if (jobs.length === 0)
        return;

    const batch = s.createNewJob();
    const folder = batch.createPathWithName("Batch", true);
    let last = "";
    for (let i = 0; i < jobs.length; i++) {
        const job = jobs.at(i);
        const name = job.getUniqueNamePrefix() + " " + job.getName(); // two jobs may have the same name
        if (!s.copy(job.getPath(), folder + "/" + name)) {
            job.failProcess("'%1' can't be copied; it waits for the next batch", job.getName());
            continue;
        }
        job.sendToNull(job.getPath()); // it goes on as a part of this one
        last = job.getUniqueNamePrefix();
    }
    // Each batch gets a name of its own; otherwise it would replace the last one in the folder where it arrives.
    if (last)
        batch.sendToSingle(folder, "Batch " + last);
}
