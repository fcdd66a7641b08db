/*
 * Keeps a file and its "._" companion together while they are moved, copied, removed or prepared
 * for an archive, and reads single parts out of a companion. companionOf() works out where a
 * companion belongs, and getDotUnderScore() looks whether one is there. Moving and copying deal
 * with the file first, then clear a stale companion from the target, then bring the right one. The
 * two functions for "__MACOSX" are counterparts: one gathers companions there, the other spreads
 * them again.
 */
#include "corekit/files/apple_double.h"

#include "corekit/files/file_handler.h"
#include "platform/files.h"
#include "platform/folder_handle.h"

#include <QDataStream>
#include <QDir>
#include <QFileInfo>

#include <sys/stat.h>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

const QString macFolder = u"__MACOSX"_s;

} // namespace

bool AppleDouble::isDotUnderScore(const QString &fileName)
{
    // "._" alone has no file name after it and is no companion.
    return fileName.startsWith(u"._"_s) && fileName.size() > 2;
}

QString AppleDouble::companionOf(const QString &path)
{
    // "/x/a.txt" becomes "/x/._a.txt". Without a slash lastIndexOf() gives -1, so the prefix goes
    // to position 0. The path must not end with a slash.
    return QString(path).insert(path.lastIndexOf(u'/') + 1, u"._");
}

QString AppleDouble::getDotUnderScore(const QString &path)
{
    return QFile::decodeName(getDotUnderScore(QFile::encodeName(path)));
}

QByteArray AppleDouble::getDotUnderScore(const QByteArray &path)
{
    // Works on the bytes of the path, so a name that can't be decoded is still found.
    const QByteArray companion = QByteArray(path).insert(path.lastIndexOf('/') + 1, "._");
    struct stat status;
    return ::stat(companion, &status) == 0 ? companion : QByteArray();
}

QByteArray AppleDouble::read(const QString &path, Part part, quint32 mostBytes)
{
    constexpr quint32 appleDoubleMagic = 0x00051607;
    constexpr int versionAndFillerBytes = 20;
    const platform::ItemPlace place(companionOf(path));
    const int file = platform::openDespiteLease(place.folder.number(), place.name);
    QFile companion;
    if (file < 0 || !companion.open(file, QIODevice::ReadOnly, QFile::AutoCloseHandle))
        return {};
    // QDataStream reads big-endian numbers by default, as the format has them. The list of parts
    // begins at byte 4 + 20 + 2 = 26 and takes 12 bytes for each, so the third one stands at byte
    // 50.
    QDataStream header(&companion);
    quint32 magic = 0;
    quint16 parts = 0;
    header >> magic;
    header.skipRawData(versionAndFillerBytes);
    header >> parts;
    // A wrong magic number skips the loop. The status ends it when the file is shorter than its
    // number of parts claims.
    for (int i = 0; magic == appleDoubleMagic && i < parts && header.status() == QDataStream::Ok; ++i) {
        quint32 id = 0;
        quint32 offset = 0;
        quint32 length = 0;
        header >> id >> offset >> length;
        if (id == part && companion.seek(offset))
            return companion.read(std::min(length, mostBytes));
    }
    return {};
}

bool AppleDouble::holdsAllData(const QString &path)
{
    constexpr quint32 blankFork = 286; // Macs write one of this size where there is none.
    const QFileInfo file(path);
    // One byte more than a blank fork is enough to decide: a blank one yields 286 bytes and fails
    // the test, any larger one yields 287. The companion is opened only for empty files.
    return file.isFile() && file.size() == 0 && read(path, ResourceFork, blankFork + 1).size() > blankFork;
}

bool AppleDouble::moveBoth(const QString &from, const QString &to)
{
    if (!FileHandler::rename(from, to))
        return false;
    // One that lies there has lost its file.
    (void)FileHandler::remove(companionOf(to));
    // The file has moved by now, but this looks only for the companion. A companion that can't
    // follow doesn't turn the result into a failure.
    if (const QString companion = getDotUnderScore(from); !companion.isEmpty())
        (void)FileHandler::rename(companion, companionOf(to));
    return true;
}

bool AppleDouble::copyBoth(const QString &from, const QString &to, ILogInterface *log)
{
    // A copy that is already there is not made again, but its companion is still renewed below.
    if (!FileHandler::isCopyOf(to, from) && !FileHandler::copy(from, to, log))
        return false;
    // One that lies there has lost its file.
    (void)FileHandler::remove(companionOf(to));
    const QString companion = getDotUnderScore(from);
    if (companion.isEmpty() || FileHandler::copy(companion, companionOf(to), log))
        return true;
    (void)FileHandler::remove(to);
    // A copy without its companion may lack all its data, so it doesn't stay.
    return false;
}

void AppleDouble::removeBoth(const QString &path)
{
    (void)FileHandler::remove(companionOf(path));
    (void)FileHandler::remove(path);
}

bool AppleDouble::assemble__MACOSXFolder(const QString &job, const QString &folder)
{
    const QString name = QFileInfo(job).fileName();
    const QString placed = folder + u'/' + name;
    const QString target = folder + u'/' + macFolder;
    if (!QDir().mkpath(target) || !FileHandler::copy(job, placed))
        return false;
    // For a job "J", its own companion goes to "__MACOSX/._J", and one inside it, "J/sub/._a", to
    // "__MACOSX/J/sub/._a". The inner ones are moved out of the copy; the job itself stays
    // untouched.
    if (const QString own = getDotUnderScore(job); !own.isEmpty() && !FileHandler::copy(own, target + u"/._"_s + name))
        return false;
    for (const QString &file : FileHandler::getFileList(placed)) {
        const QString to = target + u'/' + name + u'/' + file;
        if (isDotUnderScore(QFileInfo(file).fileName()) &&
            (!QDir().mkpath(QFileInfo(to).path()) || !FileHandler::rename(placed + u'/' + file, to)))
            return false;
    }
    return true;
}

bool AppleDouble::dismantle__MACOSXFolder(const QString &folder)
{
    const QString source = folder + u'/' + macFolder;
    for (const QString &file : FileHandler::getFileList(source)) {
        const QString to = folder + u'/' + file;
        // A companion whose folder doesn't exist is passed over, and goes when "__MACOSX" is
        // removed below.
        if (QFileInfo(QFileInfo(to).path()).isDir() && !FileHandler::replace(source + u'/' + file, to))
            return false;
    }
    // A folder that never had a "__MACOSX" counts as done.
    return !QFileInfo::exists(source) || FileHandler::remove(source);
}

} // namespace ZECore
