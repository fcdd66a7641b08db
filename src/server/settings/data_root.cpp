#include "server/settings/data_root.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/tree_copy.h"
#include "corekit/log/log_message.h"
#include "env/env_manager.h"
#include "platform/installation.h"
#include "platform/paths.h"
#include "server/settings/settings_values.h"

#include <QDir>

#include <fcntl.h>
#include <map>
#include <mutex>
#include <sys/file.h>
#include <unistd.h>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

const QString exported = "XML logs";

const std::pair<QString, QString SettingsValues::*> dataFolders[] = {
    {"temp", &SettingsValues::temp},
    {"backing", &SettingsValues::backing},
    {"tickets", &SettingsValues::tickets},
    {"datasets", &SettingsValues::datasets},
    {"PropertySets", &SettingsValues::propertySets},
    {"flows", &SettingsValues::flows},
    {"settings", &SettingsValues::settings},
    {"logs", &SettingsValues::logs},
    {"ProblemFiles", &SettingsValues::problemFiles},
    {"taken", &SettingsValues::taken},
};

// What other parts of the server keep in the root.
const QString furtherFolders[] = {exported, "scripted-plugins", "third-party-plugins", "running scripts", "files of timers"};

bool isTemporary(const QString &name)
{
    return name == "temp"_L1 || name.startsWith("temp.old-"_L1);
}

bool holds(const QDir &root, const QString &name)
{
    return entryAt(root.filePath(name)).type != std::filesystem::file_type::not_found;
}

// The root may hold folders of others as well, such as hot folders; they stay. Temporary files are not worth copying.
QStringList entriesToMove(const QString &root)
{
    QStringList names(std::begin(furtherFolders), std::end(furtherFolders));
    for (const auto &[name, member] : dataFolders)
        names << name;
    names.removeIf([&](const QString &name) { return isTemporary(name) || !holds(root, name); });
    return names;
}

// Goes on where a killed start has stopped. A copy gets the time of its original last, so the time tells a complete one.
bool copyRest(const QFileInfo &from, const QString &to)
{
    const QFileInfo present(to);
    if (!present.exists() && !present.isSymLink())
        return TreeCopy().copy(from.filePath(), to);
    if (from.isSymLink() || !from.isDir())
        return (present.size() == from.size() && present.lastModified() == from.lastModified()) ||
               (FileHandler::remove(to) && TreeCopy().copy(from.filePath(), to));
    const QFileInfoList entries =
        QDir(from.filePath()).entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot);
    return std::all_of(entries.begin(), entries.end(),
                       [&](const QFileInfo &entry) { return copyRest(entry, to + '/' + entry.fileName()); });
}

bool copyAndVerify(const QString &from, const QString &to)
{
    const bool isFolder = entryAt(from).isFolder();
    if ((isFolder && !platform::makeClosedFolder(to)) || !copyRest(QFileInfo(from), to))
        return false;
    return !isFolder || (FileHandler::getFileCount(from) == FileHandler::getFileCount(to) &&
                         FileHandler::getByteCount(from) == FileHandler::getByteCount(to));
}

void removeEntries(const QDir &root, const QStringList &names)
{
    for (const QString &name : names) {
        if (!FileHandler::remove(root.filePath(name)))
            log_debug("Can't remove subfolder: " + root.filePath(name), "dataRoot::remove");
    }
}

// This file lies in the new root until the move is finished. What stands beside it is our copy, not somebody else's files.
QString moveMarkIn(const QString &root)
{
    return root + "/.nevaro-move";
}

bool putMoveMark(const QString &from, const QString &to)
{
    QFile file(moveMarkIn(to));
    return file.open(QIODevice::WriteOnly) && file.write(from.toUtf8()) >= 0 && file.flush() && ::fsync(file.handle()) == 0;
}

} // namespace

bool dataRoot::isMoving(const QString &from, const QString &to)
{
    return FileHandler::readFile(moveMarkIn(to)) == from.toUtf8();
}

QString dataRoot::resolve(const QString &setting)
{
    if (setting == "systemdata")
        return platform::programDataFolder(platform::SpecialFolder::MachineData, EnvManager::serverId());
    if (setting == "userdata")
        return platform::programDataFolder(platform::SpecialFolder::UserData, EnvManager::serverId());
    const QString folder = QDir(setting).canonicalPath(); // empty when there is none
    const bool isFit = QDir::isAbsolutePath(setting) && !folder.isEmpty() && folder != QDir::rootPath();
    return isFit ? QDir::cleanPath(setting) : QString();
}

bool dataRoot::claim(const QString &root)
{
    static std::mutex mutex;
    static std::map<QString, int> claimed;
    const std::lock_guard lock(mutex);
    if (claimed.contains(root))
        return true;
    const int folder = ::open(QFile::encodeName(root), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    // Not every file system has locks.
    if (::flock(folder, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
        ::close(folder);
        return false;
    }
    if (folder >= 0)
        claimed.emplace(root, folder);
    return true;
}

bool dataRoot::makeFolders(const QString &root, SettingsValues &values)
{
    for (const auto &[name, member] : dataFolders) {
        values.*member = QDir(root).absoluteFilePath(name);
        if (!platform::makeClosedFolder(values.*member))
            return false;
        platform::shareWithMembers(values.*member);
    }
    values.root = root;
    return true;
}

QString dataRoot::exportFolder(const QString &root)
{
    const QString path = QDir(root).absoluteFilePath(exported);
    if (!platform::makeClosedFolder(path))
        return {};
    platform::shareWithMembers(path);
    return path;
}

bool dataRoot::mayMove(const QString &from, const QString &to)
{
    const QString source = QDir(from).canonicalPath() + '/';
    const QString target = QDir(to).canonicalPath() + '/';
    const auto isTaken = [&](const QString &name) { return holds(to, name); };
    return !source.startsWith(target) && !target.startsWith(source) && std::ranges::none_of(entriesToMove(from), isTaken) &&
           std::ranges::none_of(QDir(to).entryList(QDir::Dirs), isTemporary); // The server would empty them.
}

bool dataRoot::copy(const QString &from, const QString &to)
{
    if (!isMoving(from, to) && (!mayMove(from, to) || !putMoveMark(from, to)))
        return false;
    const QStringList names = entriesToMove(from);
    // Jobs may arrive in the first folders while the last ones are copied, so a second round takes what is new.
    for (qsizetype i = 0; i < 2 * names.size(); ++i) {
        const QString &name = names[i % names.size()];
        const QString source = QDir(from).filePath(name);
        if (copyAndVerify(source, QDir(to).filePath(name)))
            continue;
        log_assert((QFileInfo(source).isDir() ? "Can't copy dir: " : "Can't copy file: ") + source, "dataRoot::copy");
        removeEntries(to, names.first(std::min(i + 1, names.size())));
        QFile::remove(moveMarkIn(to));
        return false;
    }
    return true;
}

void dataRoot::remove(const QString &oldRoot, const QString &newRoot)
{
    // This was done already. What lies there now is not what was moved.
    if (!isMoving(oldRoot, newRoot))
        return;
    QStringList moved = entriesToMove(oldRoot);
    moved.removeIf([&](const QString &name) { return !holds(newRoot, name); });
    removeEntries(oldRoot, moved);
    QStringList temporary = QDir(oldRoot).entryList(QDir::Dirs);
    temporary.removeIf(std::not_fn(isTemporary));
    removeEntries(oldRoot, temporary);
    QFile::remove(moveMarkIn(newRoot));
    QDir().rmdir(oldRoot); // This fails when hidden entries are left, which is as it should be.
}
