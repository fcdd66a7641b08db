#pragma once

#include "corekit/flow/flow.h"

#include <QSet>
#include <QString>
#include <QStringList>

bool canReachFolders(const ZECore::Flow &);

// Tells, once each, when a folder of these flows can't be reached and when it is back. Used by one thread.
class FolderCheck
{
public:
    void look(const QStringList &flowIds);

private:
    QSet<QString> missing_;
};
