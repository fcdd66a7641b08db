// Puts a subfolder below those that the job's location has already, such as "2026-12" below "Miller".

function jobArrived(s, job) {
    job.addBottomHierarchySegment(s.getPropertyValue("Subfolder", job));
    job.sendToSingle(job.getPath());
}
