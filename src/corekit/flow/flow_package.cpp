#include "corekit/flow/flow_package.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/path_text.h"
#include "platform/file_replacement.h"
#include "platform/files.h"

#include <QDir>

#include <cerrno>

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
    // The archive may lie in a folder where all who use the designer can put a link in its place.
    const platform::ItemPlace place(archive);
    const int archiveNumber = platform::openDespiteLease(place.folder.number(), place.name);
    QFile from;
    if (archiveNumber < 0 || !from.open(archiveNumber, QIODevice::ReadOnly, QFile::AutoCloseHandle))
        return platform::textOfError(errno);
    platform::FileReplacement to(package);
    if (!to.open(QIODevice::WriteOnly))
        return to.errorString();
    to.setPermissions(ownerAndGroup); // Where the disk has none, that is no failure.
    while (!from.atEnd() && to.write(from.read(bytesAtOnce)) > 0) {
    }
    return from.atEnd() && to.commit() ? QString() : to.errorString();
}

} // namespace ZECore
