#include "preflight/protocol/helper_folder.h"

#include "preflight/protocol/line_protocol.h"

#include <QDir>

#include <sys/stat.h>
#include <unistd.h>

using namespace Qt::StringLiterals;

namespace preflight {

HelperFolder::HelperFolder(const QString &name) : m_path(QDir::tempPath() + u'/' + name + u'_' + QString::number(::getpid())) {}

HelperFolder::~HelperFolder()
{
    remove();
}

void HelperFolder::make()
{
    constexpr int noFolder = 1;
    const QByteArray path = QFile::encodeName(m_path);
    ::mkdir(path, S_IRWXU);
    struct stat state;
    m_isOurs = ::lstat(path, &state) == 0 && S_ISDIR(state.st_mode) && state.st_uid == ::geteuid() && ::chmod(path, S_IRWXU) == 0;
    if (!m_isOurs)
        throw CommandError{noFolder, "Cannot create temporary folder "_L1 + m_path};
}

void HelperFolder::remove()
{
    if (std::exchange(m_isOurs, false))
        QDir(m_path).removeRecursively();
}

} // namespace preflight
