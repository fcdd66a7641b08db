#pragma once

#include "corekit/flow/flow.h"

#include <QSet>
#include <QString>
#include <QStringList>

#include <memory>

// Remembers on which mounts the flow's folders lie, as far as they can be reached.
void noteMountsOf(const ZECore::Flow &);

// Looks after the folders of flows: it logs once when one can't be reached and once when it is back, names what is away on the
// dashboard, and clears away the hidden copies that interrupted steps have left in a folder. Used by one thread.
class FolderCheck
{
public:
    FolderCheck();

    // Checks all folders of these flows. The closed ones are those from which the server may take no jobs. It returns even when a
    // share falls silent meanwhile.
    void check(const QStringList &flowIds, const QStringList &closedFolders);

private:
    // Those without hidden copies, and those that are being cleared of them. Shared with the threads that do it.
    class ClearedFolders;

    void sawReachable(const ZECore::FlowObject &element);
    void sawMissing(const ZECore::FlowObject &element);
    void clear(const QString &folder);

    QSet<QString> m_missing;

    // The dashboard names these shares, folders that lie on none, and closed ones.
    QSet<QString> m_away;
    const std::shared_ptr<ClearedFolders> m_cleared;
};
