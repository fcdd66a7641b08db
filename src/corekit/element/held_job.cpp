#include "corekit/element/held_job.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/known_mounts.h"
#include "corekit/files/path_text.h"
#include "corekit/problems/element_problems.h"

#include <QFileInfo>

using namespace Qt::StringLiterals;

namespace ZECore {

JobResult holdForRetry(JobRun &run, const QString &message)
{
    ElementProblem problem;
    problem.flowId = run.flow().getId();
    problem.elementId = run.elementId();
    problem.module = u"Control"_s;
    problem.jobPath = QFileInfo(run.jobPath()).fileName();
    problem.message = message;
    problem.kind = ProblemKind::Folder;
    run.setProblem([problem] { ElementProblems::instance().add(problem); });
    return JobResult::Hold;
}

std::optional<JobResult> holdWhileAway(JobRun &run, const QString &file)
{
    if (const auto isThere = FileHandler::exists(file)) {
        // Otherwise an empty mount point would look later as if the file had been removed.
        if (*isThere)
            KnownMounts::note(folderOf(file));
        return std::nullopt;
    }
    const QString reason = u"The share that holds file '%1' does not answer"_s.arg(file);
    run.log().log(LogType::Error, reason, LogWeight::Decisive);
    return holdForRetry(run, reason);
}

} // namespace ZECore
