#include "server/tools/move_failure.h"

#include "corekit/problems/problem_managers.h"

#include <QFileInfo>

using namespace ZECore;

namespace {

QString reasonFor(JobStep::Failure failure)
{
    switch (failure) {
    case JobStep::Failure::FolderUnreachable:
        return QStringLiteral("Failed to move job; can't access target folder");
    case JobStep::Failure::NoPermission:
        return QStringLiteral("Failed to move job; no write permission for target folder");
    case JobStep::Failure::NoSpace:
        return QStringLiteral("Failed to move file; insufficient disk space on target volume");
    default:
        return {};
    }
}

} // namespace

JobResult holdForRetry(JobRun &run, const QString &message)
{
    ProblemProcessInfo problem;
    problem.flowId = run.flow().getId();
    problem.elementId = run.elementId();
    problem.module = QStringLiteral("Control");
    problem.jobPath = QFileInfo(run.jobPath()).fileName();
    problem.message = message;
    problem.kind = 0;
    ProblemProcessManager::instance().addProblemObject(problem);
    run.setProblemRegistered();
    return JobResult::Hold;
}

JobResult explainFailedMove(JobRun &run, const JobStep &step, const QString &folder)
{
    if (step.failure() == JobStep::Failure::RunClosed)
        return JobResult::Suspend;
    LogMessage record{LogType::Error, step.failure() == JobStep::Failure::NameTaken
                                          ? QStringLiteral("Failed to move job to folder '%1'; it holds a job of the same name")
                                          : QStringLiteral("Failed to move job to folder '%1'")};
    record.argument = QFileInfo(folder).fileName().isEmpty() ? folder : QFileInfo(folder).fileName();
    record.folder = folder;
    run.log().log(record, LogWeight::Decisive);
    const QString reason = reasonFor(step.failure());
    return reason.isEmpty() ? JobResult::Discard : holdForRetry(run, reason);
}
