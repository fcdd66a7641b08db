#pragma once

#include "corekit/jobs/job_run.h"

#include <QFileInfo>
#include <QString>
#include <QStringList>

// The files that go to an application and those that come back. Functions without a failure in their result throw JobFailure.
namespace configurators {

// The path itself or, for a link, its target, so that an application opens and saves that. Only links of our own come here: the
// server has refused all others.
QString followLink(const QString &path);

// The run's work folder, which goes with the run.
QString workFolderOf(const ZECore::JobRun &run);

// Makes a folder of that name in the run's work folder, and returns its path.
QString makeSubfolder(const ZECore::JobRun &run, const QString &name);

// Copies the job, or a file that the work on it needs. Throws JobStopped, so that the job is tried again, when the disk has no
// room for that, and when the share with the file has not let it be read to its end.
[[nodiscard]] bool copyForWork(ZECore::JobRun &run, const QString &source, const QString &copy);

// Copies the job into the work folder in this way, under its working name. Returns the copy.
QString copyJobToWorkFolder(ZECore::JobRun &run);

// For a job whose result could not be written. Throws JobStopped, so that the job is tried again, when the disk has less
// room than the job takes. What was written in part may have been removed by now.
void checkDiskSpace(ZECore::JobRun &run);

// The entries of a folder in a copy of the job, hidden ones too, sorted by name. Qt can't name an entry whose name is not UTF-8,
// so such an entry is renamed to its decoded name first.
QFileInfoList listCopiedFolder(const QString &folder);

// For a property that may name a file of settings, which the application opens by its path: a copy in the run's work folder, so
// that the application follows no link that somebody else has put in the file's place. What is no full path comes back as it is.
QString settingsFor(const ZECore::JobRun &run, const QString &value);

// The file's name, shortened if need be, so that an application can add a page number and another suffix to it.
QString workingNameOf(const QString &path);

// False for a result that is missing, for an empty file of a format that has no empty files, and for a PDF file that was cut off.
bool isCompleteResult(const QString &path);

// What a job script reports when it has run.
struct ScriptOutcome
{
    // When it is not empty, the files travel on together in a job folder of that name.
    QString folderName;
    QStringList files;
    QString error;

    using Field = std::pair<QString, QString>;

    // Reads the fields "Outfolder", "Error" and "Outfile_<number>". The files are in the order of their numbers.
    static ScriptOutcome fromFields(const QList<Field> &fields);
};

// A script may name a file that lay elsewhere before it began, and that the next job needs too. This puts a copy in its place.
// `outputFolder` was made just before.
QStringList keepOlderFiles(const ZECore::JobRun &run, const QStringList &results, const QString &outputFolder);

// Checks that each file is complete, and delivers them: one by one, or the whole `outputFolder` as a job folder.
ZECore::JobResult deliverOutcome(ZECore::JobRun &run, const ScriptOutcome &outcome, const QString &outputFolder);

// Fails the job unless the element's outgoing connection leads to a folder that exists.
void requireOutputFolder(const ZECore::JobRun &run);

} // namespace configurators
