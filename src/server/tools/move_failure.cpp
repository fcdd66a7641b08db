#include "server/tools/move_failure.h"

#include <QFileInfo>

using namespace ZECore;
using namespace Qt::StringLiterals;

JobResult holdForShortage(JobRun &run)
{
    return logAndHold(run, describeShortage());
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
    return holdAfterFailure(run, step.failure()).value_or(JobResult::Discard);
}
