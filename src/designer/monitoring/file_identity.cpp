/*
 * Takes device and inode from stat, which follows symbolic links, so a link shares its target's
 * identity.
 */
#include "designer/monitoring/file_identity.h"

#include <QFile>

#include <sys/stat.h>

namespace GuiLib {

FileIdentity identityOf(const QString &path)
{
    struct stat file;
    return ::stat(QFile::encodeName(path), &file) == 0 ? FileIdentity(file.st_dev, file.st_ino) : FileIdentity();
}

} // namespace GuiLib
