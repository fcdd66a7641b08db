#include "server/tools/move_failure.h"

#include "platform/file_handles.h"
#include "platform/spare_memory.h"
#include "platform/spare_process.h"

#include <QFileInfo>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

QString reasonFor(JobStep::Failure failure)
{
    switch (failure) {
    case JobStep::Failure::FolderUnreachable:
        return u"Failed to move job; can't access target folder"_s;
    case JobStep::Failure::NoPermission:
        return u"Failed to move job; no write permission for target folder"_s;
    case JobStep::Failure::NoSpace:
        return platform::lacksFileHandles() ? describeShortage()
                                            : u"Failed to move file; insufficient disk space on target volume"_s;
    default:
        return {};
    }
}

} // namespace

QString findShortage()
{
    if (platform::lacksFileHandles())
        return u"The system allows no further open files"_s;
    if (platform::lacksMemory())
        return u"The system has no memory left"_s;
    return platform::mayStartProcess() ? QString() : u"The system allows no further processes"_s;
}

QString describeShortage()
{
    const QString shortage = findShortage();
    return shortage.isEmpty() ? u"There is not enough free disk space"_s : shortage;
}

JobResult holdForShortage(JobRun &run)
{
    const QString reason = describeShortage();
    run.log().log(LogType::Error, reason, LogWeight::Decisive);
    return holdForRetry(run, reason);
}

JobResult explainFailedMove(JobRun &run, const JobStep &step, const QString &folder)
{
    if (step.failure() == JobStep::Failure::RunClosed)
        return JobResult::Suspend;
    if (step.failure() == JobStep::Failure::SourceChanged) {
        run.log().log(LogType::Warning, u"The job was changed while it was being copied; it is tried again in a minute"_s);
        return JobResult::Suspend;
    }
    LogMessage record{LogType::Error, step.failure() == JobStep::Failure::NameTaken
                                          ? u"Failed to move job to folder '%1'; it holds a job of the same name"_s
                                          : u"Failed to move job to folder '%1'"_s};
    record.argument = QFileInfo(folder).fileName().isEmpty() ? folder : QFileInfo(folder).fileName();
    record.folder = folder;
    run.log().log(record, LogWeight::Decisive);
    const QString reason = reasonFor(step.failure());
    if (reason.isEmpty())
        return JobResult::Discard;
    return holdForRetry(run, reason);
}
