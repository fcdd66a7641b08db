#pragma once

#include "corekit/flow/flow.h"

#include <QFuture>
#include <QObject>

#include <condition_variable>
#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <thread>

namespace Pictora {

struct StoredFlow
{
    QString path;
    ZECore::FlowPtr flow;

    // True when ours has changes that the server does not know.
    bool isEdited = false;

    // What the server has.
    QByteArray serverVersion = {};
};

struct MergeResult
{
    QList<StoredFlow> flows;

    // The files that could not be read, or that the server does not know.
    QStringList setAside;

    // The ids of flows that lost dangling connections. Their original files are set aside.
    QStringList repaired;

    // False when the disk refused. The old files are then untouched, and `flows` is still complete.
    bool isStored = false;
};

// Flow files on disk, written on a thread of its own. Nothing is deleted before its replacement is complete.
class FlowStore : public QObject
{
    Q_OBJECT

public:
    // The folder is "<designer data>/Managed Flows/Remote Flows/localhost".
    explicit FlowStore(const QString &folder);

    // Writes the saves that are still queued.
    ~FlowStore() override;

    enum class Origin { ThisServer, AnotherServer };

    // Of the edited flows, ours are kept even if the server's are newer. Flows that come from another server are set aside,
    // because their ids are those of other flows here.
    QFuture<MergeResult> merge(QStringList serverFlows, QStringList editedIds = {}, Origin origin = Origin::ThisServer);
    QString nextFlowFileName();

    // Queues the flow and returns at once. A newer save of the same path replaces an older one.
    QFuture<bool> save(ZECore::FlowPtr flow, QString path, bool renewTimeStamp);

    // Finishes when all that is queued now has been written.
    QFuture<bool> flush();

    void remove(const QString &path);

    // Makes and returns "backup/<time>/". Empty when it cannot be made.
    QString backupFolder() const;

    // Moves a file into the backup folder.
    bool setAside(const QString &path);

    // Writes the flow as a package into the backup folder. Returns its path, or empty on failure.
    QString keepPackage(const ZECore::Flow &flow) const;

    // Does so on the store's thread, because a large flow takes a moment. Gives the paths in the order of the flows.
    QFuture<QStringList> keepPackages(QList<ZECore::FlowPtr> flows);

private:
    struct Save
    {
        ZECore::FlowPtr flow;
        bool renewTimeStamp = false;
        std::vector<std::function<void(bool)>> told;
    };
    void work(const std::stop_token &stop);
    void write(const QString &path, const Save &save);
    MergeResult mergeNow(const QStringList &serverFlows, const QStringList &editedIds, Origin origin);
    void repair(StoredFlow &stored, MergeResult &result) const;
    bool setAsideAll(const QStringList &strangers, MergeResult &result);
    bool replaceFolder(const QList<StoredFlow> &flows) const;

    // All that this store sets aside goes into one backup folder.
    const QString m_folder;
    const QString m_backupFolder;

    int m_fileCounter = 0;
    std::mutex m_mutex;
    std::condition_variable_any m_changed;

    // The queued saves, by path.
    std::map<QString, Save> m_saves;

    std::deque<std::function<void()>> m_tasks;

    // Declared last, so that it is joined before the other members are destroyed.
    std::jthread m_thread;
};

} // namespace Pictora
