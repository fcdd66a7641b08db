#include "corekit/files/apple_double.h"

#include "corekit/files/file_handler.h"

#include <QDir>
#include <QFileInfo>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

const QString macFolder = u"__MACOSX"_s;

} // namespace

bool AppleDouble::isDotUnderScore(const QString &fileName)
{
    return fileName.startsWith(u"._"_s) && fileName.size() > 2;
}

QString AppleDouble::companionOf(const QString &path)
{
    return QString(path).insert(path.lastIndexOf(u'/') + 1, u"._");
}

QString AppleDouble::getDotUnderScore(const QString &path)
{
    const QString companion = companionOf(path);
    return QFileInfo::exists(companion) ? companion : QString();
}

bool AppleDouble::assemble__MACOSXFolder(const QString &job, const QString &folder)
{
    const QString name = QFileInfo(job).fileName();
    const QString placed = folder + u'/' + name;
    const QString target = folder + u'/' + macFolder;
    if (!QDir().mkpath(target) || !FileHandler::copy(job, placed))
        return false;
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
        if (QFileInfo(QFileInfo(to).path()).isDir() && !FileHandler::replace(source + u'/' + file, to))
            return false;
    }
    return !QFileInfo::exists(source) || FileHandler::remove(source);
}

} // namespace ZECore
