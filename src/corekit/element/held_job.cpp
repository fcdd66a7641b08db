#include "corekit/element/held_job.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/known_mounts.h"
#include "corekit/files/path_text.h"
#include "corekit/log/message_text.h"
#include "corekit/problems/element_problems.h"
#include "platform/file_handles.h"
#include "platform/files.h"
#include "platform/helper_process.h"
#include "platform/spare_memory.h"
#include "platform/spare_process.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;

namespace ZECore {

QString reasonToWait(JobStep::Failure failure, const QString &job)
{
    const QString closedSource = u"Failed to move job; no write permission for the folder that it is in"_s;
    switch (failure) {
    case JobStep::Failure::FolderUnreachable:
        if (FileHandler::isAway(job))
            return u"Failed to move job; can't access the folder that it is in"_s;
        // Its disk may have errors, and then no step gets as far as the target.
        return platform::lacksRightsIn(folderOf(job)) ? closedSource : u"Failed to move job; can't access target folder"_s;
    case JobStep::Failure::NoPermission:
        return platform::lacksRightsIn(folderOf(job)) ? closedSource
                                                      : u"Failed to move job; no write permission for target folder"_s;
    case JobStep::Failure::NoSpace:
        return platform::lacksFileHandles() ? describeShortage()
                                            : u"Failed to move file; insufficient disk space on target volume"_s;
    default:
        return {};
    }
}

JobResult holdForRetry(JobRun &run, const QString &message)
{
    ElementProblem problem;
    problem.flowId = run.flow().getId();
    problem.elementId = run.elementId();
    problem.module = u"Control"_s;
    problem.jobPath = QFileInfo(run.jobPath()).fileName();
    problem.message = message;
    problem.logMessage = run.log().lastRecord();
    problem.kind = ProblemKind::Folder;
    run.setProblem([problem] { ElementProblems::instance().add(problem); });
    return JobResult::Hold;
}

JobResult logAndHold(JobRun &run, const QString &text, const QString &argument)
{
    const LogMessage reason{.type = LogType::Error, .text = text, .argument = argument};
    run.log().log(reason, LogWeight::Decisive);
    return holdForRetry(run, fillMessage(reason));
}

std::optional<JobResult> holdWhileAway(JobRun &run, const QString &file)
{
    if (const auto isThere = FileHandler::exists(file)) {
        // Otherwise an empty mount point would look later as if the file had been removed.
        if (*isThere)
            KnownMounts::note(folderOf(file));
        return std::nullopt;
    }
    return logAndHold(run, u"The share that holds file '%1' does not answer"_s, file);
}

std::optional<JobResult> holdWithoutAnswer(JobRun &run, int lostBefore)
{
    if (platform::lostAnswers() == lostBefore)
        return std::nullopt;
    return logAndHold(run, u"A script, program or share that was asked about the job has not answered"_s);
}

std::optional<JobResult> holdAfterFailure(JobRun &run, JobStep::Failure failure)
{
    const QString reason = reasonToWait(failure, run.jobPath());
    return reason.isEmpty() ? std::nullopt : std::optional(logAndHold(run, reason));
}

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

} // namespace ZECore
