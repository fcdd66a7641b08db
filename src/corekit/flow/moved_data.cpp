#include "corekit/flow/moved_data.h"

#include "corekit/files/file_handler.h"
#include "corekit/flow/flow.h"

#include <QDir>

bool ZECore::followMovedData(Flow &flow, const QString &oldRoot, const QString &newRoot)
{
    // Whoever tries out a copy of an installation must not get the jobs that are meant for the original.
    if (FileHandler::isReachable(oldRoot + "/settings") || FileHandler::isReachable(oldRoot + "/machine"))
        return flow.updatePath(oldRoot, newRoot);
    bool isChanged = false;
    for (const QString &name : QDir(newRoot).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot))
        isChanged |= flow.updatePath(oldRoot + '/' + name, newRoot + '/' + name);
    return isChanged;
}
