#include "platform/paths.h"

#include "platform/folder_handle.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QStandardPaths>

#include <sys/stat.h>
#include <unistd.h>

namespace platform {

namespace {

const QString packageMachineFolder = QLatin1StringView(serviceMachineFolder);

constexpr mode_t closed = 0700;
constexpr mode_t sharedWithGroup = 02770;

QString rootFolder(const char *name)
{
    const QString root = qEnvironmentVariable("NEVARO_ROOT");
    return root.isEmpty() ? QString() : QDir(QDir(root).absoluteFilePath(name)).absolutePath();
}

QString existing(const QString &folder)
{
    return !folder.isEmpty() && QDir().mkpath(folder) ? QDir(folder).absolutePath() : QString();
}

QString homeFolder(const char *variable, const char *standard)
{
    const QString folder = qEnvironmentVariable(variable);
    return QDir::isAbsolutePath(folder) ? folder : QDir::home().filePath(standard);
}

QString userDataFolder()
{
    const QString root = rootFolder("data");
    return root.isEmpty() ? homeFolder("XDG_DATA_HOME", ".local/share") : root;
}

QString documentsFolder()
{
    const QString root = rootFolder("data");
    return root.isEmpty() ? QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation) : root + "/Documents";
}

bool isOwnFolder(const QString &path)
{
    struct stat state;
    return ::lstat(QFile::encodeName(path), &state) == 0 && S_ISDIR(state.st_mode) && state.st_uid == ::geteuid();
}

bool closeFolder(const QByteArray &path)
{
    struct stat state;
    if (::stat(path, &state) != 0 || !S_ISDIR(state.st_mode))
        return false;
    if ((state.st_mode & S_IRWXO) == 0 || FolderHandle(path).setRights(state.st_mode & ALLPERMS & ~S_IRWXO))
        return true;
    // Only its owner may change the folder, and that may be another member of the group. A closed parent keeps others out as
    // well.
    struct stat parent;
    return ::stat(path + "/..", &parent) == 0 && (parent.st_mode & S_IRWXO) == 0;
}

// A disk with errors may have become read-only. That makes no other installation of this one.
bool mayChange(const QByteArray &folder)
{
    return ::access(folder, W_OK | X_OK) == 0 || (errno == EROFS && ::access(folder, X_OK) == 0);
}

// A folder below one that is open to the service's group is open to it, too.
mode_t modeBelow(const QString &parent)
{
    constexpr mode_t openToGroup = S_ISGID | S_IRWXG;
    struct stat machine;
    struct stat folder;
    const bool isShared = ::stat(QFile::encodeName(parent), &folder) == 0 && (folder.st_mode & openToGroup) == openToGroup &&
                          ::stat(QFile::encodeName(machineFolder()), &machine) == 0 && (machine.st_mode & S_IWGRP) &&
                          folder.st_gid == machine.st_gid;
    return isShared || (parent + '/').startsWith(packageMachineFolder + '/') ? sharedWithGroup : closed;
}

// Under the usual umask the mode is right at once. A confined service may not set the bit for the group by itself.
bool makeFolder(const QByteArray &path, mode_t mode)
{
    struct stat state;
    if (::mkdir(path, mode & ACCESSPERMS) != 0)
        return errno == EEXIST && closeFolder(path);
    return mode == closed || (::stat(path, &state) == 0 && (state.st_mode & ALLPERMS) == mode) ||
           FolderHandle(path).setRights(mode);
}

// The volume of a container may belong to root, who decides who can enter it.
bool belongsToRoot(const QString &folder)
{
    return QFileInfo(folder).isDir() && QFileInfo(folder).ownerId() == 0;
}

} // namespace

QString machineFolder()
{
    if (const QString root = rootFolder("machine"); !root.isEmpty())
        return root;
    if (mayChange(QFile::encodeName(packageMachineFolder)))
        return packageMachineFolder;
    return homeFolder("XDG_STATE_HOME", ".local/state") + "/nevaro";
}

QString specialFolderPath(SpecialFolder folder)
{
    switch (folder) {
    case SpecialFolder::Documents:
        return existing(documentsFolder());
    case SpecialFolder::UserData:
        return existing(userDataFolder());
    case SpecialFolder::MachineData:
        return makeClosedFolder(machineFolder()) || belongsToRoot(machineFolder()) ? machineFolder() : QString();
    case SpecialFolder::Programs:
        return QFileInfo("/opt").isDir() ? "/opt" : QString();
    }
    return {};
}

QString applicationFilePath()
{
    QString path = QFile::symLinkTarget("/proc/self/exe");
    // An update has replaced the file of the running program.
    if (constexpr QLatin1StringView mark(" (deleted)"); path.endsWith(mark))
        path.chop(mark.size());
    return path;
}

QString configFolder()
{
    const QString root = rootFolder("config");
    return root.isEmpty() ? homeFolder("XDG_CONFIG_HOME", ".config") : root;
}

QString runtimeFolder()
{
    QString folder = rootFolder("run");
    // Whoever becomes another user by "su" may keep the variable of the first one, or lack it.
    for (const QString &session : {qEnvironmentVariable("XDG_RUNTIME_DIR"), QString("/run/user/%1").arg(::getuid())}) {
        if (folder.isEmpty() && isOwnFolder(session))
            folder = session + "/nevaro";
    }
    if (folder.isEmpty())
        folder = QString("/tmp/nevaro-%1").arg(::getuid());
    if (!existing(QFileInfo(folder).path()).isEmpty())
        ::mkdir(QFile::encodeName(folder), 0700);
    // In /tmp another user may have created the folder first.
    return isOwnFolder(folder) && makeClosedFolder(folder) ? folder : QString();
}

QString temporaryFolder()
{
    const QString root = rootFolder("tmp");
    return root.isEmpty() ? QDir::tempPath() : existing(root);
}

bool makeClosedFolder(const QString &path)
{
    const QString folder = QDir::cleanPath(QDir(path).absolutePath());
    if (QFileInfo(folder).isDir())
        return closeFolder(QFile::encodeName(folder));
    const QString parent = QFileInfo(folder).path();
    return (QFileInfo(parent).isDir() || makeClosedFolder(parent)) && makeFolder(QFile::encodeName(folder), modeBelow(parent));
}

QString programDataFolder(SpecialFolder base, const ProgramId &program)
{
    const QString root = specialFolderPath(base);
    if (root.isEmpty())
        return {};
    const QString folder = QDir::cleanPath(root + '/' + program.company + '/' + program.program);
    return makeClosedFolder(folder) ? folder : QString();
}

} // namespace platform
