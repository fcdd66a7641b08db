#include "platform/installation.h"

#include "platform/folder_handle.h"
#include "platform/paths.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QProcessEnvironment>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <grp.h>
#include <optional>
#include <pwd.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace Qt::StringLiterals;

namespace platform {

namespace {

constexpr uid_t rootUser = 0;

// The kernel follows no more links in one path.
constexpr int mostLinksInPath = 40;

// Who decides what lies behind a path.
struct Way
{
    // The first folder or link that does not belong to root. Its owner decides, whoever owns what lies behind it.
    std::optional<struct stat> firstOfOthers;

    // Others can put something else in the place of one of root's folders.
    bool isOpen = false;
};

// A group that has no name has no members, as in containers.
bool mayOthersRenameIn(const struct stat &folder)
{
    const bool isOpenToGroup = (folder.st_mode & S_IWGRP) && folder.st_gid != rootUser && ::getgrgid(folder.st_gid);
    return S_ISDIR(folder.st_mode) && !(folder.st_mode & S_ISVTX) && (isOpenToGroup || (folder.st_mode & S_IWOTH));
}

Way wayTo(const QString &path)
{
    QStringList names = path.split(u'/', Qt::SkipEmptyParts);
    QString place;
    Way way;
    for (int links = 0; !names.isEmpty();) {
        const QString next = place + u'/' + names.takeFirst();
        struct stat item;
        if (::lstat(QFile::encodeName(next), &item) != 0)
            break;
        if (item.st_uid != rootUser) {
            way.firstOfOthers = item;
            break;
        }
        way.isOpen |= mayOthersRenameIn(item);
        if (!S_ISLNK(item.st_mode)) {
            place = next;
            continue;
        }
        const QString target = QFile::decodeName(std::filesystem::read_symlink(next.toStdString()).c_str());
        if (++links > mostLinksInPath)
            break;
        if (target.startsWith(u'/'))
            place.clear();
        names = target.split(u'/', Qt::SkipEmptyParts) + names;
    }
    return way;
}

bool refuse(const char *sentence)
{
    std::fprintf(stderr, "%s\n", sentence);
    return false;
}

bool takeIdentity(const struct stat &folder, const passwd *account)
{
    const gid_t group = account ? account->pw_gid : folder.st_gid;
    const bool hasGroups = account ? ::initgroups(account->pw_name, group) == 0 : ::setgroups(0, nullptr) == 0;
    return hasGroups && ::setresgid(group, group, group) == 0 && ::setresuid(folder.st_uid, folder.st_uid, folder.st_uid) == 0;
}

// Root's folders are closed to the owner, and what root has there is not meant for him.
void forgetRootsFolders(const passwd *account)
{
    const QStringList variables = QProcessEnvironment::systemEnvironment().keys();
    for (const QString &name : variables) {
        if (name.startsWith("XDG_"_L1) || name == "TMPDIR"_L1)
            qunsetenv(name.toLatin1());
    }
    qputenv("HOME", account ? account->pw_dir : "/");
    if (account) {
        qputenv("USER", account->pw_name);
        qputenv("LOGNAME", account->pw_name);
    }
    if (::access(".", R_OK | X_OK) != 0 && ::chdir("/") != 0)
        std::perror("/");
}

bool hasServed(const QString &folder)
{
    const QStringList companies = QDir(folder).entryList(QDir::Dirs | QDir::NoDotAndDotDot);
    return std::ranges::any_of(companies, [&](const QString &company) {
        return !QDir(folder + u'/' + company).entryList({u"* Service.lock"_s}).isEmpty();
    });
}

// Its owner may start the programs.
QFileInfo decidingFolder()
{
    QFileInfo folder(isKeptOutOfService() ? QString::fromLatin1(serviceMachineFolder) : machineFolder());
    while (!folder.exists())
        folder.setFile(folder.path());
    return folder;
}

} // namespace

// The process stays closed to debuggers, as the kernel makes it when root becomes somebody else: it still holds root's terminal.
bool enterInstallation()
{
    if (::geteuid() != rootUser)
        return true;
    if (const QString root = qEnvironmentVariable("NEVARO_ROOT"); !root.isEmpty())
        qputenv("NEVARO_ROOT", QFile::encodeName(QDir(root).absolutePath()));
    const auto &[folder, isOpen] = wayTo(machineFolder());
    if (!folder && isOpen)
        return refuse("Others may write in a folder on the way to this installation, so root must not use it. Start the program "
                      "as the user who runs the server.");
    if (!folder) {
        const bool isByMistake = qEnvironmentVariableIntValue("SUDO_UID") != int(rootUser) &&
                                 !qEnvironmentVariableIsSet("NEVARO_ROOT") && !hasServed(machineFolder());
        return !isByMistake || refuse("No service is installed. Start the program without sudo.");
    }
    const passwd *const account = ::getpwuid(folder->st_uid);
    if (!takeIdentity(*folder, account))
        return refuse("Root can't become the user to whom this installation belongs. Start the program as that user.");
    forgetRootsFolders(account);
    return true;
}

bool doInInstallation(const std::function<bool()> &work)
{
    std::fflush(nullptr);
    const pid_t child = ::fork();
    if (child == 0) {
        const bool isDone = enterInstallation() && work();
        std::fflush(nullptr);
        ::_exit(isDone ? EXIT_SUCCESS : EXIT_FAILURE);
    }
    int status = -1;
    while (child > 0 && ::waitpid(child, &status, 0) < 0 && errno == EINTR) {
    }
    return status == 0;
}

// She must not get an empty server of her own unless she asks for it. One from earlier times goes on.
bool isKeptOutOfService()
{
    const QFileInfo service(QString::fromLatin1(serviceMachineFolder));
    const bool isInstalled = service.isDir() && service.ownerId() != rootUser;
    const QString folder = machineFolder();
    return isInstalled && !qEnvironmentVariableIsSet("NEVARO_ROOT") && folder != service.filePath() && !hasServed(folder);
}

// The volume of a container often belongs to root, and its user may write there.
bool isOurInstallation()
{
    const QFileInfo folder = decidingFolder();
    const uid_t owner = folder.ownerId();
    const QByteArray path = QFile::encodeName(folder.filePath());
    return !isKeptOutOfService() &&
           (owner == ::geteuid() || (owner == rootUser && ::faccessat(AT_FDCWD, path, W_OK | X_OK, AT_EACCESS) == 0));
}

QString whoseInstallation()
{
    const QFileInfo folder = decidingFolder();
    // The folder may come from another machine, and its owner has no name here.
    const QString owner = folder.owner().isEmpty() ? QString::number(folder.ownerId()) : folder.owner();
    return u"%1 belongs to the user %2, and only that user can start this installation"_s.arg(folder.filePath(), owner);
}

// A confined service does not see a process that root has started.
void reportInUse(const ProcessRef &process)
{
    const QString who =
        process.pid > 0 ? u"process %1: %2"_s.arg(process.pid).arg(SystemProcess::commandLine(process)) : u"another process"_s;
    std::fprintf(stderr, "The data in %s are in use by %s\n", qUtf8Printable(machineFolder()), qUtf8Printable(who));
}

std::string serviceSocket(const char *service)
{
    return QFile::encodeName(machineFolder()).toStdString() + "/sockets/" + service;
}

bool canHoldSockets()
{
    const QString folder = specialFolderPath(SpecialFolder::MachineData);
    const QByteArray trial = QFile::encodeName(folder) + "/.socket-" + QByteArray::number(::getpid());
    const bool isRefused = !folder.isEmpty() && ::mknod(trial, S_IFSOCK | S_IRUSR, 0) != 0 && errno == EPERM;
    ::unlink(trial);
    return !isRefused;
}

void shareWithMembers(const QString &folder)
{
    constexpr mode_t sharedWithGroup = 02770;
    const FolderHandle shared(QFile::encodeName(folder));
    struct stat machine;
    struct stat present;
    if (::stat(QFile::encodeName(machineFolder()), &machine) != 0 || !(machine.st_mode & S_IWGRP) ||
        ::fstat(shared.number(), &present) != 0)
        return;
    const bool isShared = (present.st_mode & S_IRWXG) == S_IRWXG && present.st_gid == machine.st_gid;
    if (isShared)
        return;
    if (::fchownat(shared.number(), "", uid_t(-1), machine.st_gid, AT_EMPTY_PATH) != 0 || !shared.setRights(sharedWithGroup))
        qWarning("%s can't be opened to the service's group: %s", qUtf8Printable(folder), std::strerror(errno));
}

void keepCapabilities()
{
    ::prctl(PR_CAP_AMBIENT, PR_CAP_AMBIENT_CLEAR_ALL, 0, 0, 0);
}

} // namespace platform
