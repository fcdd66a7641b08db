/*
 * Recognizes folders that hold jobs by the flow manager's answer or by an extended attribute,
 * which mark() writes and isMarked() compares with the folder's present path.
 */
#include "corekit/jobs/job_places.h"

#include "corekit/flow/flow_manager.h"
#include "platform/folder_handle.h"

#include <QFile>

#include <sys/xattr.h>

namespace ZECore {

namespace {

// It holds the folder's path, so that a copy of the folder is not marked.
constexpr const char *markName = "user.nevaro.jobs";

bool isMarked(const QByteArray &folder)
{
    QByteArray path(folder.size() + 1, Qt::Uninitialized);
    // Without a mark, or with one longer than the buffer, the call answers -1, and the empty path
    // left over doesn't match the folder's.
    path.truncate(std::max<ssize_t>(0, ::lgetxattr(folder, markName, path.data(), size_t(path.size()))));
    return path == folder;
}

} // namespace

bool JobPlaces::isOne(const QString &folder)
{
    return isMarked(QFile::encodeName(folder)) || IFlowManager::instance()->isFolderOfElement(folder);
}

void JobPlaces::mark(const QString &folder)
{
    const QByteArray path = QFile::encodeName(folder);
    if (isMarked(path))
        return;
    const platform::FolderHandle open(path);
    ::setxattr(platform::pathOfOpen(open.number()), markName, path, size_t(path.size()), 0);
}

} // namespace ZECore
