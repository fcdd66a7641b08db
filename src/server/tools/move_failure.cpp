/*
 * Turns a failed attempt to store a job into a log record and a verdict: suspend, hold or discard.
 * explainFailedMove() reads the failure that the step has kept, so it belongs after a commit that
 * has returned false.
 */
#include "server/tools/move_failure.h"

#include <QFile>
#include <QFileInfo>

#include <cerrno>
#include <sys/stat.h>

using namespace ZECore;
using namespace Qt::StringLiterals;

JobResult holdForShortage(JobRun &run)
{
    return logAndHold(run, describeShortage());
}

bool hasTooLongName(const JobStep &step)
{
    const auto isRefused = [](const IJT &ticket) {
        struct stat status;
        // The value of errno counts only after lstat() has failed, hence the order of the two
        // conditions.
        return ::lstat(QFile::encodeName(ticket.getActiveFileName()), &status) != 0 && errno == ENAMETOOLONG;
    };
    return step.failure() == JobStep::Failure::Other && std::ranges::any_of(step.tickets(), isRefused);
}

JobResult explainFailedMove(JobRun &run, const JobStep &step, const QString &folder)
{
    if (step.failure() == JobStep::Failure::RunClosed)
        return JobResult::Suspend;
    if (step.failure() == JobStep::Failure::SourceChanged) {
        run.log().log(LogType::Warning, u"The job was changed while it was being copied; it is tried again in a minute"_s);
        return JobResult::Suspend;
    }
    // An empty reason means that waiting would not help, and the job is discarded at the end.
    const QString reason = reasonToWait(step.failure(), run.jobPath());
    LogMessage record{LogType::Error, u"Failed to move job to folder '%1'"_s};
    if (step.failure() == JobStep::Failure::NameTaken)
        record.text += "; it holds a job of the same name"_L1;
    else if (hasTooLongName(step))
        record.text += "; its name is too long for that disk"_L1;
    else if (!reason.isEmpty())
        record.text += "; "_L1 + reason.section("; "_L1, -1); // It begins with words like ours.
    // For "/out/" fileName() is empty, so the record shows the whole path; for "/out" it shows
    // "out".
    record.argument = QFileInfo(folder).fileName().isEmpty() ? folder : QFileInfo(folder).fileName();
    record.folder = folder;
    run.log().log(record, LogWeight::Decisive);
    return reason.isEmpty() ? JobResult::Discard : holdForRetry(run, reason);
}
