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

// Where no desktop runs, xdg-open stays until the program has ended that it started. On a busy computer it takes many seconds
// to find out that there is none.
constexpr std::chrono::seconds patience(30);

// In a session of its own, the program outlives both the shell and this process.
Opening askDesktop(const QString &what, const std::stop_token &stop)
{
    const QString script = "setsid xdg-open \"$0\" </dev/null >/dev/null 2>&1 & wait $!";
    const RunResult run = runProgram("sh", {"-c", script, what}, {.timeout = patience, .stop = stop});
    const bool isStillOpen = run.end == RunResult::TimedOut || run.end == RunResult::Stopped;
    return isStillOpen || (run.end == RunResult::Finished && run.exitCode == 0) ? Opening::Done : Opening::NoProgram;
}

} // namespace

Opening openDocument(const QString &path, const std::stop_token &stop)
{
    const QFileInfo file(path);
    if (!file.isFile())
        return Opening::NotThere;
    if (wouldRun(file.canonicalFilePath()) || wouldRun(path))
        return Opening::Refused;
    return askDesktop(file.absoluteFilePath(), stop);
}

Opening openFolder(const QString &path, const std::stop_token &stop)
{
    return QFileInfo(path).isDir() ? askDesktop(QFileInfo(path).absoluteFilePath(), stop) : Opening::NotThere;
}

Opening openUrl(const QUrl &url, const std::stop_token &stop)
{
    const bool isWebOrMail = QStringList{"http", "https", "mailto"}.contains(url.scheme());
    return isWebOrMail ? askDesktop(url.toString(QUrl::FullyEncoded), stop) : Opening::Refused;
}

} // namespace platform
