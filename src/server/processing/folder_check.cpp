/*
 * Compares the folders of the given flows with what the previous pass found, so that the log hears
 * of changes only. Each pass of check() picks one element per folder, hands it to sawReachable()
 * or sawMissing(), and then takes back the dashboard entries and alerts that no longer apply. The
 * sets m_missing and m_away carry the state between passes and have no lock, as one thread uses
 * them. The cleared folders are shared with the threads that settle staged copies, and so have a
 * mutex.
 */
#include "server/processing/folder_check.h"

#include "corekit/base/task_threads.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/known_mounts.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/log/log_interface.h"
#include "corekit/problems/alert_manager.h"
#include "corekit/problems/element_problems.h"

#include <mutex>
#include <set>

using namespace Qt::StringLiterals;

using namespace ZECore;

namespace {

void reportFolder(LogType type, const char *text, const FlowObject &element)
{
    Logging::instance().log({.type = type,
                             .text = QLatin1String(text),
                             .argument = element.getFolderPath(),
                             .flow = element.getFlow()->getFlowName(),
                             .element = element.getName()});
}

// Returns what is away: the folder's share, or else the folder itself.
QString showOnDashboard(const QString &folder)
{
    // Folders on one absent share yield the same name, so m_away holds that share once, however
    // many folders lie on it.
    const QString share = KnownMounts::awayShareOf(folder);
    const QString away = share.isEmpty() ? folder : share;
    const QString text =
        share.isEmpty() ? u"Folder '%1' does not exist or does not answer; create it again, or connect the disk that it lies on"_s
                        : u"The share at '%1' is not mounted or does not answer; its jobs wait until it does"_s;
    ElementProblems::instance().add(away, ProblemKind::Share, {LogType::Warning, text, away});
    return away;
}

const QString closedText = u"The server can't take jobs from folder '%1'; give its user the rights to read and write there"_s;

QList<FlowObject> elementsWithFolder(const Flow &flow)
{
    QList<FlowObject> elements = flow.getFlowObjects();
    elements.removeIf([](const FlowObject &element) { return element.isConnection() || element.getFolderPath().isEmpty(); });
    return elements;
}

// Nobody waits for these threads, because a share may fall silent while they list its folders. Never destroyed.
TaskThreads &threadsForShares()
{
    static auto *const threads = new TaskThreads(4);
    return *threads;
}

} // namespace

// A folder is entered before its clearing begins, so later passes don't start the same work again.
// It is taken out when the clearing fails or the folder goes missing, and the next pass that
// reaches it tries again.
class FolderCheck::ClearedFolders
{
public:
    // False when it is among them already.
    bool add(const QString &folder)
    {
        const std::lock_guard lock(m_mutex);
        return m_folders.insert(folder).second;
    }

    void remove(const QString &folder)
    {
        const std::lock_guard lock(m_mutex);
        m_folders.erase(folder);
    }

private:
    std::mutex m_mutex;
    std::set<QString> m_folders;
};

FolderCheck::FolderCheck() : m_cleared(std::make_shared<ClearedFolders>())
{
    // Makes the threads now. Later, the system may have none to spare.
    (void)threadsForShares();
}

void noteMountsOf(const Flow &flow)
{
    for (const FlowObject &element : elementsWithFolder(flow)) {
        if (FileHandler::isReachable(element.getFolderPath()))
            KnownMounts::noteAllIn(element.getFolderPath());
    }
}

void FolderCheck::check(const QStringList &flowIds, const QStringList &closedFolders)
{
    // Keyed by path: where several elements use one folder, it is checked once and the log names
    // the last of them.
    QMap<QString, FlowObject> elementOfFolder;
    for (const QString &flowId : flowIds) {
        const FlowPtr flow = IFlowManager::instance()->getFlow(flowId);
        for (const FlowObject &element : flow ? elementsWithFolder(*flow) : QList<FlowObject>())
            elementOfFolder.insert(element.getFolderPath(), element);
    }
    QSet<QString> away;
    for (const FlowObject &element : std::as_const(elementOfFolder)) {
        if (FileHandler::isReachable(element.getFolderPath())) {
            sawReachable(element);
            continue;
        }
        sawMissing(element);
        away << showOnDashboard(element.getFolderPath());
    }
    for (const QString &folder : closedFolders) {
        away << folder;
        AlertManager::instance().addTrouble(folder, {LogType::Error, closedText, folder});
    }
    // With A and B away before and B and C away now, only the entry of A is removed, and m_away
    // becomes B and C.
    for (const QString &place : std::exchange(m_away, away) - away)
        ElementProblems::instance().remove({}, place);
    // No alert is due for a folder whose flow has stopped.
    for (const QString &folder : QSet(m_missing)) {
        // The loop runs over a copy because this line shrinks m_missing.
        if (!elementOfFolder.contains(folder) && m_missing.remove(folder))
            AlertManager::instance().setServerUp(folder, AlertManager::Folder);
    }
}

void FolderCheck::sawReachable(const FlowObject &element)
{
    const QString folder = element.getFolderPath();
    if (m_missing.remove(folder)) {
        reportFolder(LogType::Info, "Folder '%1' can be reached again", element);
        AlertManager::instance().setServerUp(folder, AlertManager::Folder);
        // A folder that was missing and is now closed is in both the old and the new m_away, so
        // the subtraction in check() would leave its old entry standing.
        ElementProblems::instance().remove({}, folder); // It may be closed now, which is new trouble.
    }
    KnownMounts::noteAllIn(folder);
    clear(folder);
}

void FolderCheck::clear(const QString &folder)
{
    if (!m_cleared->add(folder))
        return;
    // Captures copies of the path and the shared pointer, because the work may outlast this call
    // and the FolderCheck itself.
    const auto settle = [folder, cleared = m_cleared] {
        if (!FileManager::instance().settleStagedCopies(folder))
            cleared->remove(folder);
    };
    const platform::Mount mount = KnownMounts::mountOf(folder);
    if (mount.isLocal)
        settle();
    else
        threadsForShares().run(mount.name(), settle);
}

void FolderCheck::sawMissing(const FlowObject &element)
{
    const QString folder = element.getFolderPath();
    // Comes before the early return, so that copies left behind during the outage are looked for
    // once the folder is back.
    m_cleared->remove(folder);
    AlertManager::instance().setServerDown(folder, AlertManager::Folder);
    if (m_missing.contains(folder))
        return;
    // Noted even when nothing is logged below, since sawReachable() reports a return only for
    // folders in this set.
    m_missing.insert(folder);
    // KnownMounts has said more about a share that is not mounted.
    if (!KnownMounts::isUnmounted(folder))
        reportFolder(LogType::Warning,
                     FileHandler::exists(folder) == false ? "Folder '%1' does not exist" : "Folder '%1' does not answer",
                     element);
}
