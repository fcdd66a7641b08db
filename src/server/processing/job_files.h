#pragma once

#include "corekit/jobs/job_run.h"
#include "platform/folder_handle.h"
#include "server/processing/strangers_files.h"

#include <QString>

#include <functional>
#include <optional>

// Answers for the files of a job while an element reads them. Who uploads a job keeps a hand on it: he can put a link in the
// place of any name at any moment, and scripts, libraries and outside programs follow paths. So before anybody reads the job, it
// is taken to where nobody but root and the server can change a name on the way to its files. Only the place changes: the job
// still counts as lying at home, IJT::getHomePath(), and by that path everybody else asks for it. For the thread of the run.
class JobFiles
{
public:
    // The folder is for jobs that have no safe place in their own.
    JobFiles(ZECore::JobRun &, const QString &takenFolder);

    // Before an element runs. A result ends the run. `tellOfCopy` is called before the job is copied, if it has to be.
    std::optional<ZECore::JobResult> takeIn(const std::function<void()> &tellOfCopy);

    // After it has run with this result, which is certain: a job that has not gone on returns home, and so does what a script has
    // written beside it. One that would have to be copied stays until its element has done its work, and so does one that its
    // script keeps: later calls read it, too.
    void putBack(ZECore::JobResult);

    // For a job that was taken in and will not run again. False when it can't be done now.
    static bool sendHome(ZECore::JobStep, const ZECore::IJT &job, ZECore::ILogInterface &);

    // Brings home what a script has written beside a job that was taken in. The place stays while it holds something.
    static void clearPlaceOf(const ZECore::IJT &job, ZECore::ILogInterface &);

    // For a start, before any job runs: a place may outlive its job.
    static void removeEmptyPlaces(const QString &takenFolder);

private:
    std::optional<ZECore::JobResult> takeToSafePlace(const std::function<void()> &tellOfCopy);
    ZECore::JobResult refuse(const QString &problem) const;
    QString makePlace(platform::Renaming inItsFolder) const;
    std::optional<ZECore::JobResult> moveInto(const QString &place, ZECore::JobStep::Take);

    ZECore::JobRun &m_run;
    const QString m_takenFolder;
    StrangersFiles m_strangersFiles;
};
