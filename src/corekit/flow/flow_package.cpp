#include "corekit/flow/flow_package.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/path_text.h"
#include "platform/file_replacement.h"

#include <QDir>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// A package holds the passwords of the flow's accounts.
constexpr QFile::Permissions ownerAndGroup = QFile::ReadOwner | QFile::WriteOwner | QFile::ReadGroup | QFile::WriteGroup;

constexpr qint64 bytesAtOnce = 1 << 20;

} // namespace

QString putPackage(const QString &archive, const QString &package)
{
    if (!QDir::isAbsolutePath(package))
        return u"this is no place for a file"_s;
    if (!FileHandler::isReachable(folderOf(package)))
        return u"its folder does not exist or does not answer"_s;
    if (const auto present = FileHandler::infoOf(package); present && present->isDir())
        return u"this is no place for a file"_s;
    QFile from(archive);
    platform::FileReplacement to(package);
    if (!from.open(QIODevice::ReadOnly))
        return from.errorString();
    if (!to.open(QIODevice::WriteOnly) || !to.setPermissions(ownerAndGroup))
        return to.errorString();
    while (!from.atEnd() && to.write(from.read(bytesAtOnce)) > 0) {
    }
    return from.atEnd() && to.commit() ? QString() : to.errorString();
}

} // namespace ZECore
