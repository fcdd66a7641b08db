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
};

struct MergeResult
{
    QList<StoredFlow> flows;
    QStringList setAside;  // what could not be read, or is unknown to the server
    QStringList repaired;  // ids: connections that had lost an end are gone; the flows as they were are set aside
    bool isStored = false; // false: disk trouble, the old files stand; the flows are there all the same
};

// Flow files on disk, written on a thread of its own. Nothing is deleted before its replacement is complete.
class FlowStore : public QObject
{
    Q_OBJECT

public:
    explicit FlowStore(const QString &folder); // <designer data>/Managed Flows/Remote Flows/localhost
    ~FlowStore() override;                     // writes what waits

    QFuture<MergeResult> merge(QStringList serverFlows);
    QString nextFlowFileName();
    QFuture<bool> save(ZECore::FlowPtr flow, QString path, bool renewTimeStamp); // returns at once; the newest of a path wins
    void remove(const QString &path);
    QString backupFolder() const;                        // backup/<time>/; empty when it cannot be made
    bool setAside(const QString &path);                  // into it
    QString keepPackage(const ZECore::Flow &flow) const; // there, too; empty: it cannot be written

private:
    struct Save
    {
        ZECore::FlowPtr flow;
        bool renewTimeStamp = false;
        std::vector<std::function<void(bool)>> told;
    };
    void work(const std::stop_token &stop);
    void write(const QString &path, const Save &save);
    MergeResult mergeNow(const QStringList &serverFlows);
    void repair(StoredFlow &stored, MergeResult &result) const;
    bool setAsideAll(const QStringList &strangers, MergeResult &result);
    bool replaceFolder(QList<StoredFlow> &flows) const;
    void keepFolder(QList<StoredFlow> &flows);

    const QString m_folder, m_backupFolder; // one for all that this store sets aside
    int m_fileCounter = 0;
    std::mutex m_mutex;
    std::condition_variable_any m_changed;
    std::map<QString, Save> m_saves; // by path
    std::deque<std::function<void()>> m_tasks;
    std::jthread m_thread; // last: joined before the rest goes
};

} // namespace Pictora
