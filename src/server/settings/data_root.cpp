#include "server/settings/data_root.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/moved_data.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/log/log_message.h"
#include "env/env_manager.h"
#include "platform/files.h"
#include "platform/installation.h"
#include "platform/paths.h"
#include "server/settings/folder_mirror.h"
#include "server/settings/settings_values.h"

#include <QDir>
#include <QUuid>

#include <fcntl.h>
#include <map>
#include <mutex>
#include <sys/file.h>
#include <unistd.h>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

const QString exported = u"XML logs"_s;
const QString hotFolders = u"backing"_s;

const std::pair<QString, QString SettingsValues::*> dataFolders[] = {
    {u"temp"_s, &SettingsValues::temp},
    {hotFolders, &SettingsValues::backing},
    {u"tickets"_s, &SettingsValues::tickets},
    {u"datasets"_s, &SettingsValues::datasets},
    {u"PropertySets"_s, &SettingsValues::propertySets},
    {u"flows"_s, &SettingsValues::flows},
    {u"settings"_s, &SettingsValues::settings},
    {u"logs"_s, &SettingsValues::logs},
    {u"ProblemFiles"_s, &SettingsValues::problemFiles},
    {u"taken"_s, &SettingsValues::taken},
};

bool isTemporary(const QString &name)
{
    return name == "temp"_L1 || name.startsWith("temp.old-"_L1);
}

QStringList temporaryFolders(const QString &root)
{
    QStringList names = namesIn(root, Names::OfFolders);
    names.removeIf(std::not_fn(isTemporary));
    return names;
}

bool holds(const QDir &root, const QString &name)
{
    return entryAt(root.filePath(name)).type != std::filesystem::file_type::not_found;
}

// Folders without any file are in nobody's way.
bool holdsFiles(const QDir &root, const QString &name)
{
    const QString path = root.filePath(name);
    return entryAt(path).isFolder() ? FileHandler::getFileCount(path) > 0 : holds(root, name);
}

// Only an attempt tells: permissions mean little to root, and on many a share. Others may write there, too, so nothing is removed
// but an empty folder.
bool takesFolders(const QString &root)
{
    const QString trial = ".nevaro-"_L1 + QUuid::createUuid().toString(QUuid::Id128);
    return QDir(root).mkdir(trial) && QDir(root).rmdir(trial);
}

bool isTakenByFlow(const QString &folder)
{
    const IFlowManager *const flows = IFlowManager::instance();
    for (QString path = QDir::cleanPath(folder); path != QDir::rootPath(); path = QFileInfo(path).path()) {
        if (flows->takesJobsFrom(path))
            return true;
    }
    return false;
}

// The root may hold folders of others as well, such as hot folders; they stay. Temporary files are not worth copying.
QStringList movedNames()
{
    QStringList names = dataFolderNames;
    names.removeIf(isTemporary);
    return names;
}

std::filesystem::path entryOf(const QString &root, const QString &name)
{
    return diskPath(QDir(root).filePath(name));
}

bool copyEntry(FolderMirror &mirror, const QString &from, const QString &to, const QString &name)
{
    if (!holds(from, name)) // It can be left from a copy that was given up.
        return FileHandler::remove(QDir(to).filePath(name));
    const bool isFolder = entryAt(QDir(from).filePath(name)).isFolder();
    return (!isFolder || platform::makeClosedFolder(QDir(to).filePath(name))) &&
           mirror.update(entryOf(from, name), entryOf(to, name));
}

// Jobs may arrive while the data are copied, so it goes on until nothing has changed any more. What comes after the last round is
// taken along by finishMove().
bool copyEntries(const QString &from, const QString &to, QString &problem)
{
    constexpr int mostRounds = 10;
    int changesBefore = -1;
    FolderMirror mirror(FolderMirror::Others::Remove);
    for (int round = 0; round < mostRounds && mirror.changes() != changesBefore; ++round) {
        changesBefore = mirror.changes();
        for (const QString &name : movedNames()) {
            if (copyEntry(mirror, from, to, name))
                continue;
            log_assert(u"Can't copy: "_s + QDir(from).filePath(name), "dataRoot::copy");
            problem = mirror.problem();
            return false;
        }
    }
    return true;
}

void removeEntries(const QDir &root, const QStringList &names)
{
    for (const QString &name : names) {
        if (!FileHandler::remove(root.filePath(name)))
            log_debug(u"Can't remove subfolder: "_s + root.filePath(name), "dataRoot::remove");
    }
}

// This file lies in the new root until the move is finished, and names both roots. What stands beside it is our copy, not
// somebody else's files. In a copy of the new root it means nothing.
QString moveMarkIn(const QString &root)
{
    return root + u"/.nevaro-move"_s;
}

QByteArray moveMark(const QString &from, const QString &to)
{
    return from.toUtf8() + '\n' + to.toUtf8();
}

// The old root. Empty when no data are being moved to this one.
QString movedFrom(const QString &root)
{
    const QByteArray mark = FileHandler::readFile(moveMarkIn(root)).value_or(QByteArray());
    const QString from = QString::fromUtf8(mark.left(mark.indexOf('\n')));
    return mark == moveMark(from, root) ? from : QString();
}

bool putMoveMark(const QString &from, const QString &to)
{
    if (movedFrom(to) == from)
        return true;
    QFile file(moveMarkIn(to));
    return file.open(QIODevice::WriteOnly) && file.write(moveMark(from, to)) >= 0 && file.flush() &&
           platform::flushFile(file.handle());
}

bool removeMoveMark(const QString &root)
{
    return FileHandler::remove(moveMarkIn(root)) && platform::flushFolder(root);
}

} // namespace

QString dataRoot::resolve(const QString &setting)
{
    if (setting == u"systemdata")
        return platform::programDataFolder(platform::SpecialFolder::MachineData, EnvManager::serverId());
    if (setting == u"userdata")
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
    if (source.startsWith(target) || target.startsWith(source) || !takesFolders(to) || isTakenByFlow(to))
        return false;
    const auto isInTheWay = [&](const QString &name) {
        return holdsFiles(to, name) || IFlowManager::instance()->isFolderOfElement(QDir(to).filePath(name));
    };
    // A copy of ours that was given up may be overwritten. The server would empty the temporary folders.
    return isMoving(to) || std::ranges::none_of(movedNames() + temporaryFolders(to), isInTheWay);
}

bool dataRoot::copy(const QString &from, const QString &to, QString &problem)
{
    if (!mayMove(from, to) || !putMoveMark(from, to))
        return false;
    if (copyEntries(from, to, problem))
        return true;
    removeEntries(to, movedNames());
    (void)removeMoveMark(to);
    return false;
}

bool dataRoot::isMoving(const QString &root)
{
    return !movedFrom(root).isEmpty();
}

bool dataRoot::finishMove(const QString &root)
{
    const QString old = movedFrom(root);
    if (old.isEmpty())
        return true;
    // Only people put files into the server's folders, and only into those of flows.
    if (FolderMirror(FolderMirror::Others::Keep).update(entryOf(old, hotFolders), entryOf(root, hotFolders))) {
        // The settings go first, so that nobody takes the rest for a whole installation.
        removeEntries(old, QStringList(u"settings"_s) + movedNames() + temporaryFolders(old));
        QDir().rmdir(old); // This fails when something else lies there, which is as it should be.
    } else {
        log_assert(u"Can't copy what has arrived in "_s + old, "dataRoot::finishMove");
    }
    return removeMoveMark(root);
}
