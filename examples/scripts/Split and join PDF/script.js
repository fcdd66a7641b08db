// Splits a file, or joins the files of a folder, with the program that comes with Nevaro.

function jobArrived(s, job) {
    if (job.isFolder())
        join(s, job);
    else
        split(s, job);
}

function split(s, job) {
    const parts = job.createPathWithName("parts");
    if (!run(s, job, ["-Operation", "Split", "-InPath", job.getPath(), "-OutPath", parts,
                      "-PagesPerFile", s.getPropertyValue("PagesPerPart"), "-Prefix", s.getPropertyValue("PartName")]))
        return;
    // The parts are named after the job's file, which has the unique prefix of the job in front.
    const prefix = "_" + job.getUniqueNamePrefix() + "_";
    for (const name of new Dir(parts).entryList())
        job.sendToSingle(parts + "/" + name, name.replace(prefix, ""));
}

function join(s, job) {
    // Macs and PCs leave these files in folders that they show. The program takes PDF files only. The icon that a Mac has given a
    // folder has the second of these names on a Samba share.
    const folder = job.getPath() + "/";
    for (const name of [".DS_Store", "Icon\r", "Icon\uF00D", "Thumbs.db", "desktop.ini"])
        File.remove(folder + name);
    for (const name of new Dir(folder).entryList())
        File.remove(folder + "._" + name);
    const joined = job.createPathWithName(job.getName() + ".pdf");
    if (run(s, job, ["-Operation", "Merge", "-InPath", job.getPath(), "-OutPath", joined]))
        job.sendToSingle(joined);
}

// Fails the job with the program's own words when that can't do its work.
function run(s, job, options) {
    const program = new Process(s.findApplicationOnDisk("pdfsplitmerge"), options);
    program.start();
    program.wait();
    if (program.getExitCode() === 0)
        return true;
    job.fail("The PDF can't be split or joined: %1", program.getErrors().trim());
    return false;
}
