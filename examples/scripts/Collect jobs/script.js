// There is no jobArrived: jobs wait at the element until the timer takes them.

function timerFired(s) {
    s.setTimerInterval(60 * s.getPropertyValue("Minutes"));
    const jobs = s.getJobs();
    if (jobs.length === 0)
        return;

    const batch = s.createNewJob();
    // Each batch gets a name of its own; otherwise it would replace the last one in the folder where it arrives.
    const folder = batch.createPathWithName("Batch " + jobs.at(0).getUniqueNamePrefix(), true);
    let copied = 0;
    for (let i = 0; i < jobs.length; i++) {
        const job = jobs.at(i);
        const name = job.getUniqueNamePrefix() + " " + job.getName(); // two jobs may have the same name
        if (!s.copy(job.getPath(), folder + "/" + name))
            continue; // it waits for the next batch
        job.sendToNull(job.getPath()); // it goes on as a part of this one
        copied++;
    }
    if (copied > 0)
        batch.sendToSingle(folder);
}
