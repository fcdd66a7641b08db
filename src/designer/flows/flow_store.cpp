/*
 * Keeps flows as numbered XML files in one folder and merges them with those of a server. The
 * public methods that return a future only queue work under m_mutex; work() carries it out on the
 * store's own thread and answers the futures. A merge collects the flows in memory, moves unknown
 * files into the backup folder and then swaps a complete new folder in by renaming.
 * finishInterrupted() has to run before that thread starts, as it settles a swap that was cut
 * short.
 */
#include "designer/flows/flow_store.h"

#include "designer/canvas/flow_view.h"
#include "designer/widgets/await.h"
#include "designer/wizard/flow_package.h"
#include "platform/paths.h"

#include <QDateTime>
#include <QDir>
#include <QFileInfo>

using namespace Qt::StringLiterals;
using ZECore::Flow;
using ZECore::FlowPtr;
using ZECore::versionOf;

namespace Pictora {

namespace {

constexpr int fileNumberDigits = 5;

// Recovers from a crash between the renames of replaceFolder(): a ".new" or ".old" folder is always complete.
void finishInterrupted(const QString &folder)
{
    // The order of the list matters: if the folder is missing, ".new" is tried before ".old", so
    // the finished merge wins over the state before it.
    for (const QString &complete : {folder + u".new"_s, folder + u".old"_s})
        if (!QFileInfo::exists(folder) && QFileInfo::exists(complete))
            QDir().rename(complete, folder);
    // A ".part" folder may be half written, so it is dropped and never renamed into place.
    for (const QString &left : {folder + u".new"_s, folder + u".old"_s, folder + u".part"_s})
        QDir(left).removeRecursively();
    platform::makeClosedFolder(folder);
}

// Number 7 gives "flows 00007.xml". The zeros make the order by name that of the numbers, and
// mergeNow() finds the files by the same "flows *.xml" pattern.
QString fileName(int number)
{
    return u"flows %1.xml"_s.arg(QString::number(number).rightJustified(fileNumberDigits, u'0'));
}

bool isNewer(const Flow &one, const Flow &other)
{
    return one.getTimeStamp() > other.getTimeStamp();
}

} // namespace

// For "/a/b" the backup folder is "/a/backup/<time>". Its name is fixed here, but backupFolder()
// makes it only when it is needed.
FlowStore::FlowStore(const QString &folder)
    : m_folder(folder), m_backupFolder(u"%1/backup/%2"_s.arg(
                            QFileInfo(folder).path(), QDateTime::currentDateTime().toString(u"yyyy-MM-dd--HH-mm-ss-zzz"_s)))
{
    finishInterrupted(folder);
    m_thread = std::jthread([this](const std::stop_token &stop) { work(stop); });
}

FlowStore::~FlowStore()
{
    m_thread.request_stop();
    m_thread.join();
}

// The queue is drained before the thread stops. Saves go first, because a merge reads the files.
void FlowStore::work(const std::stop_token &stop)
{
    std::unique_lock lock(m_mutex);
    // After a stop request wait() returns the value of the condition, so the loop runs on until
    // both queues are empty.
    while (m_changed.wait(lock, stop, [this] { return !m_tasks.empty() || !m_saves.empty(); })) {
        if (m_saves.empty()) {
            const auto task = std::move(m_tasks.front());
            m_tasks.pop_front();
            // Tasks run without the lock. A merge calls nextFlowFileName(), which locks the same
            // mutex and would otherwise wait for itself.
            lock.unlock();
            task();
        } else {
            // Taken out of the map before the lock is released, so a save of the same path during
            // the write makes a new entry instead of changing this one.
            const auto next = m_saves.extract(m_saves.begin());
            lock.unlock();
            write(next.key(), next.mapped());
        }
        lock.lock();
    }
}

QFuture<bool> FlowStore::save(FlowPtr flow, QString path, bool renewTimeStamp)
{
    const GuiLib::Answer<bool> saved;
    const std::lock_guard lock(m_mutex);
    // Finds the save that is still waiting for this path, or makes one. Three quick saves lead to
    // one write of the last flow, and all three callers are told its result.
    Save &save = m_saves[path];
    save.flow = std::move(flow);
    save.renewTimeStamp = renewTimeStamp;
    save.told.push_back(saved);
    m_changed.notify_one();
    return saved.future();
}

QFuture<bool> FlowStore::flush()
{
    const GuiLib::Answer<bool> written;
    const std::lock_guard lock(m_mutex);
    // An empty task is enough: it stands behind the tasks queued so far, and work() takes up a
    // task only when no save is waiting.
    m_tasks.push_back([written] { written(true); });
    m_changed.notify_one();
    return written.future();
}

void FlowStore::write(const QString &path, const Save &save)
{
    // A clone is saved when the time stamp is renewed, since the caller may still hold the queued
    // flow.
    const bool ok = save.renewTimeStamp ? save.flow->clone()->save(path, true) : save.flow->save(path);
    for (const auto &tell : save.told)
        tell(ok);
}

void FlowStore::remove(const QString &path)
{
    const std::lock_guard lock(m_mutex);
    m_saves.erase(path);
    m_tasks.push_back([path] { QFile::remove(path); });
    m_changed.notify_one();
}

// The counter only goes up, so two calls give different names even before the first file exists.
// With numbers 0 and 1 on disk, the first call gives "flows 00002.xml".
QString FlowStore::nextFlowFileName()
{
    const std::lock_guard lock(m_mutex);
    QString path;
    do
        path = m_folder + u'/' + fileName(m_fileCounter++);
    while (QFileInfo::exists(path));
    return path;
}

QString FlowStore::backupFolder() const
{
    return platform::makeClosedFolder(m_backupFolder) ? m_backupFolder : QString();
}

QString FlowStore::keepPackage(const Flow &flow) const
{
    const QString start = backupFolder() + u'/' + packageNameOf(flow.getFlowName());
    QString path = start + u".sflow"_s;
    // Does not overwrite an earlier package: after "Name.sflow" come "Name 1.sflow", "Name
    // 2.sflow" and so on.
    for (int number = 1; QFileInfo::exists(path); ++number)
        path = start + u' ' + QString::number(number) + u".sflow"_s;
    return !backupFolder().isEmpty() && writePackage(flow, path) ? path : QString();
}

QFuture<QStringList> FlowStore::keepPackages(QList<FlowPtr> flows)
{
    const GuiLib::Answer<QStringList> stored;
    const std::lock_guard lock(m_mutex);
    // Capturing this is possible because the destructor lets the queue run empty first. A flow
    // that fails leaves an empty path in its position.
    m_tasks.push_back([this, stored, flows] {
        QStringList paths;
        for (const FlowPtr &flow : flows)
            paths << keepPackage(*flow);
        stored(paths);
    });
    m_changed.notify_one();
    return stored.future();
}

bool FlowStore::setAside(const QString &path)
{
    const QString folder = backupFolder();
    // QFile::rename() does not overwrite, so this fails if the backup folder already has a file of
    // that name.
    return !folder.isEmpty() && QFile::rename(path, folder + u'/' + QFileInfo(path).fileName());
}

QFuture<MergeResult> FlowStore::merge(QStringList serverFlows, QStringList editedIds, Origin origin)
{
    const GuiLib::Answer<MergeResult> merged;
    const std::lock_guard lock(m_mutex);
    m_tasks.push_back([=, this] { merged(mergeNow(serverFlows, editedIds, origin)); });
    m_changed.notify_one();
    return merged.future();
}

// Takes the server's flows, unless ours is edited or newer. Unknown and unreadable files are set aside.
MergeResult FlowStore::mergeNow(const QStringList &serverFlows, const QStringList &editedIds, Origin origin)
{
    MergeResult result;
    // If the server sends an id twice, the later flow replaces the earlier one.
    std::map<QString, StoredFlow> merged; // by id
    QStringList strangers;
    for (const QString &xml : serverFlows) {
        if (const auto flow = Flow::openFromString(xml)) {
            merged[flow->getId()] = {.path = {}, .flow = flow->freeze(), .serverVersion = versionOf(flow->toXmlString())};
            continue;
        }
        QFile file(u"%1/from server %2.xml"_s.arg(backupFolder(), QString::number(result.setAside.size() + 1)));
        if (!backupFolder().isEmpty() && file.open(QIODevice::WriteOnly))
            file.write(xml.toUtf8());
        result.setAside << QFileInfo(file).fileName();
    }
    for (const QFileInfo &file : QDir(m_folder).entryInfoList({u"flows *.xml"_s}, QDir::Files, QDir::Name)) {
        const auto local = Flow::open(file.filePath());
        // With flows from another server no id is looked up, so each local file is treated as a
        // stranger.
        const auto known = local && origin == Origin::ThisServer ? merged.find(local->getId()) : merged.end();
        if (known == merged.end()) {
            strangers << file.filePath();
            continue;
        }
        known->second.path = file.filePath();
        // Being listed as edited is not enough: the content must also differ from the server's.
        // With equal content and equal time stamps the server's flow is taken.
        const bool isEdited =
            editedIds.contains(local->getId()) && versionOf(local->toXmlString()) != known->second.serverVersion;
        if (isEdited || isNewer(*local, *known->second.flow)) {
            known->second.flow = local->freeze();
            known->second.isEdited = true;
        }
    }
    // Repairs come after the choice, so they touch only the version that is kept.
    for (auto &[id, stored] : merged) {
        repair(stored, result);
        result.flows << stored;
    }
    // Each flow keeps its file.
    for (StoredFlow &stored : result.flows)
        if (stored.path.isEmpty())
            stored.path = nextFlowFileName();
    // Strangers have to leave first, because the swap deletes the old folder with whatever is
    // still in it. If one cannot be moved, the swap does not take place.
    result.isStored = setAsideAll(strangers, result) && replaceFolder(result.flows);
    return result;
}

void FlowStore::repair(StoredFlow &stored, MergeResult &result) const
{
    const FlowPtr whole = repaired(stored.flow);
    // The original must be in the backup folder before the repaired flow replaces it; if it cannot
    // be saved, the flow stays as it is.
    if (!whole || !stored.flow->save(u"%1/flow %2.xml"_s.arg(backupFolder(), stored.flow->getId())))
        return;
    stored.flow = whole;
    result.repaired << whole->getId();
}

bool FlowStore::setAsideAll(const QStringList &strangers, MergeResult &result)
{
    for (const QString &path : strangers) {
        const auto flow = Flow::open(path);
        // The file is removed only after its package has been written. If either step fails, or
        // the file is unreadable, the file itself is moved instead.
        const bool isPacked = flow && !keepPackage(*flow).isEmpty() && QFile::remove(path);
        if (!isPacked && !setAside(path))
            return false;
        result.setAside << (flow ? flow->getFlowName() : QFileInfo(path).fileName());
    }
    return true;
}

// All or nothing: the new folder takes the place of the old one when it is complete.
bool FlowStore::replaceFolder(const QList<StoredFlow> &flows) const
{
    const QString part = m_folder + u".part"_s;
    const QString complete = m_folder + u".new"_s;
    const QString old = m_folder + u".old"_s;
    QDir(part).removeRecursively();
    if (!platform::makeClosedFolder(part))
        return false;
    for (const StoredFlow &stored : flows)
        if (!stored.flow->save(part + u'/' + QFileInfo(stored.path).fileName())) {
            QDir(part).removeRecursively();
            return false;
        }
    QDir directory;
    // A crash after both renames leaves no folder but a complete ".new", which finishInterrupted()
    // puts in place at the next start.
    if (!directory.rename(part, complete) || !directory.rename(m_folder, old))
        return false;
    if (!directory.rename(complete, m_folder)) {
        directory.rename(old, m_folder);
        return false;
    }
    QDir(old).removeRecursively();
    return true;
}

} // namespace Pictora
