#pragma once

#include "corekit/flow/flow.h"

#include <QFuture>
#include <QObject>

namespace Pictora {

struct StoredFlow
{
    QString path;
    ZECore::FlowPtr flow;
};
struct MergeResult
{
    QList<StoredFlow> flows;
    QStringList setAside;
    bool ok = false; // false: disk trouble, the old files stand
};

// Flow files on disk.
class FlowStore : public QObject
{
public:
    explicit FlowStore(const QString &folder); // <designer data>/Managed Flows/Remote Flows/localhost
    ~FlowStore() override;                     // writes what waits
    QFuture<MergeResult> merge(QStringList serverFlows);
    QString nextFlowFileName();
    QFuture<bool> save(ZECore::FlowPtr flow, QString path, bool renewTimeStamp); // returns at once; the newest of a path wins
    bool setAside(const QString &path);                                          // into backup/<time>/
};

} // namespace Pictora
