#include "supportkit/environment/left_files.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/readable_names.h"
#include "corekit/flow/flow.h"
#include "corekit/jobs/job_step.h"
#include "corekit/log/message_text.h"
#include "corekit/problems/problem_managers.h"

#include <QDir>

using namespace Qt::StringLiterals;
using ZECore::FileHandler;

namespace {

// A "._" companion goes along with its file, so it is gone when its turn comes.
QFileInfoList itemsToKeep(const QString &folder)
{
    QFileInfoList items = QDir(folder).entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot);
    items.removeIf([](const QFileInfo &item) { return item.isDir() && FileHandler::getFileCount(item.filePath()) == 0; });
    std::ranges::stable_partition(items, [](const QFileInfo &item) { return !item.isHidden(); });
    return items;
}

// The item gets its ticket where it lies.
ZECore::JobClaim makeJob(const QFileInfo &item, const ZECore::Flow &flow, ZECore::ILogInterface &log)
{
    ZECore::JobStep step(flow.getId(), flow.getFlowName());
    step.putNewJob(item.filePath(), item.path());
    if (!step.commit(log))
        return {};
    return ZECore::FileManager::instance().claim(step.tickets().first().getJobId());
}

} // namespace

bool keepLeftFiles(const QString &folder, const ZECore::FlowObject &element, const ZECore::LogMessage &reason,
                   const QString &module, ZECore::ILogInterface &log)
{
    const ZECore::FlowPtr flow = element.getFlow();
    FileHandler::removeUnfinished(folder);
    // What can't be renamed stays in the folder, and the last look finds it.
    const bool areSeen = ZECore::makeNamesReadable(folder);
    for (const QFileInfo &item : itemsToKeep(folder)) {
        if (!flow || !QFileInfo::exists(item.filePath()))
            continue;
        ZECore::JobClaim claim = makeJob(item, *flow, log);
        if (claim && makeProblemJob(claim, element, reason, module, log))
            log.log(ZECore::LogType::Warning, u"The script has left '%1' behind; it is kept as a problem job"_s, item.fileName());
    }
    if (areSeen && itemsToKeep(folder).isEmpty())
        return true;
    log.log(ZECore::LogType::Error, u"Files that the script has left behind stay in folder '%1'"_s, folder);
    return false;
}

bool makeProblemJob(ZECore::JobClaim &claim, const ZECore::FlowObject &element, const ZECore::LogMessage &reason,
                    const QString &module, ZECore::ILogInterface &log)
{
    const ZECore::FlowPtr flow = element.getFlow();
    if (!flow)
        return false;
    ZECore::ProblemJobInfo problem;
    problem.logMessage = reason;
    problem.message = ZECore::fillMessage(reason);
    problem.reason = problem.message;
    problem.flowId = flow->getId();
    problem.elementId = element.getId();
    problem.module = module;
    return ProblemJobManager::instance().moveProblemFile(claim, problem, *flow, log);
}
