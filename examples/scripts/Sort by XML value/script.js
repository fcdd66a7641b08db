// Reads a value from an XML job and sends the job into the outgoing folder of that name.

function jobArrived(s, job) {
    const order = new Document(job.getPath());
    const folder = order.evalToString(s.getPropertyValue("ValuePath", job));
    job.sendToFolderFilter(folder, job.getPath()); // no folder of that name: the job goes to the problem jobs
}
