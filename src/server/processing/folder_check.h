#pragma once

#include "corekit/flow/flow.h"

#include <QSet>
#include <QString>
#include <QStringList>

// Remembers on which mounts the flow's folders lie, as far as they can be reached.
void noteMountsOf(const ZECore::Flow &);

// Looks after the folders of flows: it logs once when one can't be reached and once when it is back, names what is away on the
// dashboard, and clears away the hidden copies that interrupted steps have left in a folder. Used by one thread.
class FolderCheck
{
public:
    // Checks all folders of these flows.
    void check(const QStringList &flowIds);

private:
    void sawReachable(const ZECore::FlowObject &element);
    void sawMissing(const ZECore::FlowObject &element);

    QSet<QString> m_missing;

    // The dashboard names these shares, and folders that lie on none or are closed to the server.
    QSet<QString> m_away;
    QSet<QString> m_withoutStagedCopies;
};
