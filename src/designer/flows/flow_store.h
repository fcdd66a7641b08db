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
    QStringList setAside; // what could not be read, or is unknown to the server
    bool ok = false;      // false: disk trouble, the old files stand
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
    bool setAside(const QString &path); // into backup/<time>/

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
    bool replaceFolder(const QList<StoredFlow> &flows) const;
    QString backupFolder() const;

    const QString m_folder, m_backupFolder; // one for all that this store sets aside
    int m_fileCounter = 0;
    std::mutex m_mutex;
    std::condition_variable_any m_changed;
    std::map<QString, Save> m_saves; // by path
    std::deque<std::function<void()>> m_tasks;
    std::jthread m_thread; // last: joined before the rest goes
};

} // namespace Pictora
