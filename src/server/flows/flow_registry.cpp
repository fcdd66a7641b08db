/*
 * Keeps flow definitions by id, each with its run state and reservation, and answers which folders
 * the flows use. Loading and rereading parse files without the lock, then enter the results in the
 * map; put and forget follow later changes. Each record works out its folders once from its
 * definition, and the sources of all records are merged, so that folder questions need no walk
 * through the elements. Lookups share the lock and hand out copies or shared pointers, while
 * changes hold it alone. A reservation is a lease whose end wakes those who wait for one.
 */
#include "server/flows/flow_registry.h"

#include "corekit/base/in_parallel.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/path_text.h"
#include "corekit/flow/flow.h"
#include "corekit/log/log_interface.h"
#include "corekit/problems/alert_manager.h"
#include "corekit/problems/element_problems.h"
#include "env/xml_key.h"
#include "server/flows/chosen_folders.h"

#include <QDir>
#include <QRegularExpression>

#include <mutex>
#include <thread>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

// Flow files are small and many: each core takes the next one.
std::vector<std::shared_ptr<Flow>> openFlows(const QString &folder, const QStringList &names)
{
    // Each task writes only its own slot, so the slots need no lock. A slot stays null when the
    // name doesn't end in ".xml" or the file can't be opened, and its index still leads back to
    // the name.
    std::vector<std::shared_ptr<Flow>> flows(names.size());
    inParallel(flows.size(), std::thread::hardware_concurrency(), [&](size_t i) {
        if (const QString &name = names[qsizetype(i)]; name.endsWith(u".xml"_s))
            flows[i] = Flow::open(folder + u'/' + name);
    });
    return flows;
}

// A kill while a flow is written leaves "Flow_1.xml.kDfWxy" beside the flow as it was.
bool isHalfWritten(const QString &name)
{
    // The six letters must include a capital: "kDfWxy" matches, while "backup" has six letters but
    // no capital.
    static const QRegularExpression temporary(u"\\.xml\\.(?=.*[A-Z])[A-Za-z]{6}$"_s); // "Flow_1.xml.backup" is somebody's own
    return name.contains(temporary);
}

// Sorted because holdsAny() searches by halves; elements without a folder are left out.
QStringList foldersOfElements(const Flow &flow)
{
    QStringList folders;
    for (const FlowObject &element : flow.getFlowObjects())
        folders << element.getFolderPath();
    folders.removeAll({});
    folders.sort();
    return folders;
}

// True when one of the sorted folders is this one or lies below it.
bool holdsAny(const QString &folder, const QStringList &folders)
{
    // The slash keeps "/jobs/ab" from counting as below "/jobs/a". If any entry starts with
    // "/jobs/a/", the first one not less than that text does, so one look is enough. The folder
    // itself needs its own search, since it sorts before that text.
    const QString below = folder + '/';
    const auto next = std::ranges::lower_bound(folders, below);
    return std::ranges::binary_search(folders, folder) || (next != folders.end() && next->startsWith(below));
}

// Of elements that take their jobs from the same folder, the one that searches deepest counts.
void add(QHash<QString, int> &sources, const QString &folder, int levels)
{
    // A folder not yet listed counts as 0 here, so levels of 3 and then 1 for the same folder
    // leave 3.
    sources[folder] = std::max(sources.value(folder), levels);
}

bool isFlowFile(const QString &name)
{
    return name.endsWith(u".xml"_s);
}

// The designer doesn't show a flow that was not read.
void reportUnreadable(const QString &name, const QDir &folder)
{
    const LogMessage record{.type = LogType::Warning,
                            .text = u"Flow file '%1' from folder '%2' can't be opened"_s,
                            .argument = name,
                            .folder = folder.absolutePath()};
    // Only a flow file raises a lasting trouble, under its full path, by which readAgain() removes
    // it later. Other files are merely logged.
    if (isFlowFile(name))
        AlertManager::instance().addTrouble(folder.absoluteFilePath(name), record);
    else
        Logging::instance().log(record);
}

} // namespace

FlowRegistry::Sources FlowRegistry::sourcesOf(const Flow &flow)
{
    Sources sources;
    for (const FlowObject &element : flow.getFlowObjects()) {
        const QString folder = element.getFolderPath();
        const bool isSearched = element.is(ElementType::SubmitHierarchy);
        // Level 0 means that jobs come from the folder itself and not from its subfolders.
        if (takesItsFiles(element) && !folder.isEmpty())
            add(sources, folder, isSearched ? element.getFieldAsInt(XMLKey::SUBFOLDERLEVELS) : 0);
    }
    return sources;
}

// Built anew, because a maximum can't be taken back: if flows search a folder 2 and 5 levels deep
// and the second goes, 2 must return.
void FlowRegistry::collectSources()
{
    m_sources.clear();
    for (const auto &[id, record] : m_flows)
        for (const auto &[folder, levels] : record.sources.asKeyValueRange())
            add(m_sources, folder, levels);
}

// The folders and sources are read from the member, as the parameter has been moved from by then.
// This relies on the flow being declared before them in Record. The definition must not be null.
FlowRegistry::Record::Record(FlowPtr definition)
    : flow(std::move(definition)), folders(foldersOfElements(*flow)), sources(sourcesOf(*flow))
{
}

std::optional<FlowRegistry::Loaded> FlowRegistry::loadFlows(const QString &path)
{
    const QDir folder(path);
    if (path.isEmpty() || !folder.exists()) {
        Logging::instance().log(LogType::Error, u"Flow folder '%1' does not exist"_s, folder.absolutePath());
        return std::nullopt;
    }
    QStringList names = namesIn(path, Names::OfVisible);
    names.removeIf([&](const QString &name) { return isHalfWritten(name) || QFileInfo(folder.filePath(name)).isDir(); });
    // Parsed before the lock is taken, so that readers don't wait for the disk.
    const std::vector<std::shared_ptr<Flow>> opened = openFlows(folder.absolutePath(), names);

    Loaded loaded;
    std::unique_lock lock(m_mutex);
    m_folder = folder.absolutePath();
    for (qsizetype i = 0; i < names.size(); ++i) {
        // The first file with an id wins, in the order of the names; a later one is listed as a
        // duplicate and changes nothing.
        if (!opened[i])
            loaded.unreadable.append(names[i]);
        else if (m_flows.try_emplace(opened[i]->getId(), opened[i]->freeze()).second)
            loaded.names.append(opened[i]->getFlowName());
        else
            loaded.duplicates.append(opened[i]->getFlowName());
    }
    collectSources();
    for (const QString &name : std::as_const(loaded.unreadable))
        if (isFlowFile(name))
            m_unreadFiles << folder.absoluteFilePath(name);
    lock.unlock();
    for (const QString &name : loaded.unreadable)
        reportUnreadable(name, folder);
    return loaded;
}

QStringList FlowRegistry::unreadFiles() const
{
    std::shared_lock lock(m_mutex);
    return m_unreadFiles;
}

bool FlowRegistry::readAgain()
{
    bool isAnyAdded = false;
    // The loop runs over a copy, so entries can be removed from the member meanwhile, and files
    // are read without the lock.
    for (const QString &path : unreadFiles()) {
        // Read once: the next attempt may succeed, or fail, whatever this one did.
        const auto content = FileHandler::readFile(path);
        // A file that exists but can't be read stays listed for the next attempt. One that is gone
        // leaves the list, and its problem is removed.
        if (!content && QFileInfo::exists(path))
            continue;
        const auto flow = Flow::openFromString(QString::fromUtf8(content.value_or(QByteArray())));
        // FlowSubmission later overwrites or deletes the file by this name.
        if (flow)
            flow->setFileName(QFileInfo(path).fileName());
        std::unique_lock lock(m_mutex);
        m_unreadFiles.removeOne(path);
        const bool isAdded = flow && m_flows.try_emplace(flow->getId(), flow->freeze()).second;
        collectSources();
        lock.unlock();
        isAnyAdded |= isAdded;
        // A file that was read but holds no valid flow keeps its problem, though it has left the
        // list.
        if (flow || !content)
            ElementProblems::instance().remove({}, path);
        if (flow)
            Logging::instance().log(LogType::Info,
                                    isAdded ? u"Loaded flows: %1"_s : u"Following duplicate flows can't be loaded: %1"_s,
                                    flow->getFlowName());
    }
    return isAnyAdded;
}

FlowPtr FlowRegistry::getFlow(const QString &id) const
{
    std::shared_lock lock(m_mutex);
    const auto found = m_flows.find(id);
    return found == m_flows.end() ? nullptr : found->second.flow;
}

bool FlowRegistry::isFlowRunning(const QString &id) const
{
    std::shared_lock lock(m_mutex);
    const auto found = m_flows.find(id);
    return found != m_flows.end() && (found->second.state == FlowState::Starting || found->second.state == FlowState::Running);
}

bool FlowRegistry::isFolderOfElement(const QString &folder) const
{
    std::shared_lock lock(m_mutex);
    // A folder above the one with the flow files counts as used, too.
    return m_folder.startsWith(folder + '/') ||
           std::ranges::any_of(m_flows, [&](const auto &entry) { return holdsAny(folder, entry.second.folders); });
}

bool FlowRegistry::takesJobsFrom(const QString &folder) const
{
    std::shared_lock lock(m_mutex);
    int levels = 0;
    // Climbs from the folder to its parents, counting the steps. For "/hot/a/b" and a source
    // "/hot", the third round compares with 2: a source searched 2 levels deep matches, one
    // searched 1 level deep doesn't. The default of -1 keeps unlisted folders from matching at
    // step 0.
    for (QString above = folder; above.size() > 1; above = folderOf(above), ++levels) {
        if (m_sources.value(above, -1) >= levels)
            return true;
    }
    return false;
}

bool FlowRegistry::isFolderOfOtherFlow(const QString &folder, const QString &flowId) const
{
    std::shared_lock lock(m_mutex);
    return std::ranges::any_of(
        m_flows, [&](const auto &entry) { return entry.first != flowId && holdsAny(folder, entry.second.folders); });
}

FlowPtr FlowRegistry::findFlowByName(const QString &name) const
{
    std::shared_lock lock(m_mutex);
    for (const auto &[id, record] : m_flows)
        if (record.flow->getFlowName() == name)
            return record.flow;
    return nullptr;
}

QStringList FlowRegistry::getFlowIdList() const
{
    std::shared_lock lock(m_mutex);
    QStringList ids;
    for (const auto &[id, record] : m_flows)
        ids.append(id);
    return ids;
}

QString FlowRegistry::getFlowXml(const QString &id) const
{
    const FlowPtr flow = getFlow(id);
    return flow ? flow->toXmlString() : QString();
}

QString FlowRegistry::getFlowName(const QString &id) const
{
    const FlowPtr flow = getFlow(id);
    return flow ? flow->getFlowName() : QString();
}

FlowState FlowRegistry::getFlowState(const QString &id) const
{
    std::shared_lock lock(m_mutex);
    const auto found = m_flows.find(id);
    if (found != m_flows.end())
        return found->second.state;
    lock.unlock();
    log_assert(u"Can't find a flow with such Id: "_s + id, "FlowRegistry::getFlowState");
    return FlowState::Ready;
}

bool FlowRegistry::changeState(const QString &id, FlowState from, FlowState to)
{
    std::unique_lock lock(m_mutex);
    const auto found = m_flows.find(id);
    // Test and change happen under one exclusive lock, so of two callers that both want to leave
    // Ready, only one gets true.
    if (found == m_flows.end() || found->second.state != from)
        return false;
    found->second.state = to;
    return true;
}

Lease FlowRegistry::reserve(const QString &id)
{
    std::unique_lock lock(m_mutex);
    // Waiting gives up the lock, so the flow may be replaced or removed meanwhile. Each wake looks
    // it up anew, and an unknown id ends the wait.
    m_reservationEnded.wait(lock, [&] {
        const auto found = m_flows.find(id);
        return found == m_flows.end() || !found->second.reserved;
    });
    const auto found = m_flows.find(id);
    if (found == m_flows.end() || found->second.state != FlowState::Ready)
        return {};
    found->second.reserved = true;
    return Lease([this, id] {
        std::unique_lock lock(m_mutex);
        // The flow may have been forgotten during its reservation, as when it is removed. The
        // lease takes the lock itself, so it must not end in a thread that holds it.
        if (const auto found = m_flows.find(id); found != m_flows.end())
            found->second.reserved = false;
        // All are woken, because waiters for different flows share this condition.
        m_reservationEnded.notify_all();
    });
}

bool FlowRegistry::isReserved(const QString &id) const
{
    std::shared_lock lock(m_mutex);
    const auto found = m_flows.find(id);
    return found != m_flows.end() && found->second.reserved;
}

void FlowRegistry::put(FlowPtr flow)
{
    // Built before locking, since it walks through all elements.
    Record changed(std::move(flow));
    std::unique_lock lock(m_mutex);
    // A new id gets a fresh record here, Ready and unreserved. For a known one, state and
    // reservation are carried over: a submission still holds its lease at this point, and a hold
    // can be set while the flow runs.
    Record &record = m_flows[changed.flow->getId()];
    changed.state = record.state;
    changed.reserved = record.reserved;
    record = std::move(changed);
    collectSources();
}

void FlowRegistry::forget(const QString &id)
{
    std::unique_lock lock(m_mutex);
    m_flows.erase(id);
    collectSources();
}
