#include "platform/shell.h"

#include "platform/process.h"

#include <QFileInfo>
#include <QMimeDatabase>

#include <algorithm>

namespace platform {

namespace {

const QStringList runnableTypes = {
    "application/x-desktop",
    "application/x-executable",
    "application/x-sharedlib",
    "application/x-shellscript",
    "application/x-ms-dos-executable",
    "application/x-msdownload",
    "application/x-msi",
    "application/x-java-archive",
    "application/java-archive",
    "application/vnd.appimage",
    "application/x-iso9660-appimage",
    "application/vnd.flatpak.ref",
    "application/x-perl",
    "text/x-python",
    "application/x-ruby",
    "application/javascript",
    "application/x-bat",
    "application/x-ms-shortcut",
    "application/vnd.debian.binary-package",
};

bool isRunnable(const QMimeType &type)
{
    return std::ranges::any_of(runnableTypes, [&](const QString &name) { return type.inherits(name); });
}

// The desktop may go by the name or by the content.
bool wouldRun(const QString &path)
{
    const QMimeDatabase types;
    return isRunnable(types.mimeTypeForFile(path, QMimeDatabase::MatchContent)) ||
           std::ranges::any_of(types.mimeTypesForFileName(path), isRunnable);
}

bool askDesktop(const QString &what)
{
    return SystemProcess::startDetached("xdg-open", {what}).has_value();
}

} // namespace

bool openDocument(const QString &path)
{
    const QFileInfo file(path);
    return file.isFile() && !wouldRun(file.canonicalFilePath()) && !wouldRun(path) && askDesktop(file.absoluteFilePath());
}

bool openFolder(const QString &path)
{
    return QFileInfo(path).isDir() && askDesktop(QFileInfo(path).absoluteFilePath());
}

bool openUrl(const QUrl &url)
{
    return QStringList{"http", "https", "mailto"}.contains(url.scheme()) && askDesktop(url.toString(QUrl::FullyEncoded));
}

} // namespace platform
