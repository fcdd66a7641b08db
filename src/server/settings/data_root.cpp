#include "server/settings/data_root.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/tree_copy.h"
#include "corekit/log/log_message.h"
#include "env/env_manager.h"
#include "platform/paths.h"
#include "server/settings/settings_values.h"

#include <QDir>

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
};

QStringList foldersWithData(const QDir &root)
{
    QStringList names{exported, "scripted-plugins", "third-party-plugins"};
    for (const auto &[name, member] : dataFolders)
        names.append(name);
    names.removeIf([&](const QString &name) { return name == "temp" || !root.exists(name); });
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

bool copyFolder(const QString &from, const QString &to)
{
    return platform::makeClosedFolder(to) && copyRest(QFileInfo(from), to) &&
           FileHandler::getFileCount(from) == FileHandler::getFileCount(to) &&
           FileHandler::getByteCount(from) == FileHandler::getByteCount(to);
}

void removeData(const QString &root)
{
    for (const QString &name : foldersWithData(root) + QStringList{"temp"})
        if (!FileHandler::removeFolder(QDir(root).filePath(name)))
            log_debug("Can't remove subfolder: " + QDir(root).filePath(name), "dataRoot::remove");
}

} // namespace

QString dataRoot::resolve(const QString &setting)
{
    if (setting == "systemdata")
        return platform::programDataFolder(platform::SpecialFolder::MachineData, EnvManager::serverId());
    if (setting == "userdata")
        return platform::programDataFolder(platform::SpecialFolder::UserData, EnvManager::serverId());
    return QDir::isAbsolutePath(setting) && QDir(setting).exists() ? QDir::cleanPath(setting) : QString();
}

bool dataRoot::makeFolders(const QString &root, SettingsValues &values)
{
    for (const auto &[name, member] : dataFolders) {
        values.*member = QDir(root).absoluteFilePath(name);
        if (!platform::makeClosedFolder(values.*member))
            return false;
    }
    values.root = root;
    return true;
}

QString dataRoot::exportFolder(const QString &root)
{
    const QString path = QDir(root).absoluteFilePath(exported);
    return platform::makeClosedFolder(path) ? path : QString();
}

bool dataRoot::mayMove(const QString &from, const QString &to)
{
    const QString source = QDir(from).canonicalPath() + '/', target = QDir(to).canonicalPath() + '/';
    return !source.startsWith(target) && !target.startsWith(source) && foldersWithData(to).isEmpty();
}

bool dataRoot::copy(const QString &from, const QString &to)
{
    for (const QString &name : foldersWithData(from))
        if (!copyFolder(QDir(from).filePath(name), QDir(to).filePath(name))) {
            log_assert("Can't copy dir: " + QDir(from).filePath(name), "dataRoot::copy");
            removeData(to); // the folder itself stays: the next start tries again
            return false;
        }
    return true;
}

void dataRoot::remove(const QString &root)
{
    removeData(root);
    QDir().rmdir(root); // unless somebody else keeps something there
}
