#include "corekit/files/moved_data.h"

#include "corekit/files/file_handler.h"

#include <QDir>

namespace ZECore {

MovedData::MovedData(const QString &oldRoot, const QString &newRoot)
{
    // Whoever tries out a copy of an installation must not get the jobs that are meant for the original.
    if (FileHandler::isReachable(oldRoot + "/settings") || FileHandler::isReachable(oldRoot + "/machine")) {
        m_paths.append({oldRoot, newRoot});
        return;
    }
    for (const QString &name : QDir(newRoot).entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot))
        m_paths.append({oldRoot + '/' + name, newRoot + '/' + name});
}

} // namespace ZECore
