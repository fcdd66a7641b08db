#include "server/flows/chosen_folders.h"

#include "corekit/files/file_handler.h"
#include "env/env_manager.h"
#include "env/xml_key.h"
#include "platform/mounts.h"
#include "platform/paths.h"
#include "platform/regular_file.h"
#include "server/flows/hidden_fields.h"
#include "server/settings/settings_values.h"

#include <QDir>
#include <QFileInfo>
#include <QRegularExpression>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

// Empty when the server has chosen the element's folder, and for an application, whose path names a program.
QString chosenFolder(const FlowObject &element)
{
    const QString path = element.getFieldAsString(XMLKey::PATH);
    return element.is(ElementType::Application) || path == automanagedValue ? QString() : path;
}

// Empty when there is no such folder now. A relative path would begin at the folder in which somebody has started the server.
std::optional<QFileInfo> findFolder(const QString &path)
{
    const std::optional<QFileInfo> folder = QDir::isAbsolutePath(path) ? FileHandler::infoOf(path) : std::nullopt;
    return folder && folder->isDir() ? folder : std::nullopt;
}

// An element that takes its files would take our folders from above, too. The root of the machine is refused to all.
bool holdsOurData(const QString &folder, bool takesFiles, const SettingsValues &settings)
{
    const QString machine = platform::specialFolderPath(platform::SpecialFolder::MachineData);
    const QString company = machine + '/' + EnvManager::storageCompany();
    const auto canonical = [](const QString &path) { return QFileInfo(path).canonicalFilePath(); }; // empty while it is missing
    const auto isThere = [&](const QString &ours) {
        const QString place = canonical(ours);
        return place == folder || (takesFiles && platform::isWithin(place, folder));
    };
    const auto isThereOrAbove = [&](const QString &ours) {
        const QString place = canonical(ours);
        return !place.isEmpty() && platform::isWithin(folder, place);
    };
    return std::ranges::any_of(QStringList{QDir::rootPath(), machine, company, settings.root, settings.backing}, isThere) ||
           std::ranges::any_of(QStringList{settings.flows, settings.settings, settings.tickets, settings.datasets,
                                           settings.propertySets, settings.logs, settings.temp, settings.taken},
                               isThereOrAbove);
}

// Where the desktop keeps its user's own files. Their names depend on the language.
QStringList personalFolders(const QString &home)
{
    QStringList names{u"Desktop"_s, u"Documents"_s, u"Pictures"_s, u"Music"_s, u"Videos"_s};
    static const QRegularExpression entry(uR"-(^XDG_(?:DESKTOP|DOCUMENTS|PICTURES|MUSIC|VIDEOS)_DIR="\$HOME/(.+)"$)-"_s,
                                          QRegularExpression::MultilineOption);
    constexpr qint64 longestList = 64 << 10; // It is somebody else's file, and may have any size.
    platform::RegularFile file(home + u"/.config/user-dirs.dirs"_s);
    const QByteArray known = file.open(QIODevice::ReadOnly) ? file.read(longestList) : QByteArray();
    for (const QRegularExpressionMatch &match : entry.globalMatch(QString::fromUtf8(known)))
        names << match.captured(1);
    return names;
}

// An account that only receives files, by FTP for example, has a home folder in which no program keeps settings. That is a fine
// hot folder.
bool holdsSomebodysFiles(const QString &folder, uint owner)
{
    const auto isHisPlace = [&folder](const QString &path) {
        if (path.isEmpty() || FileHandler::exists(path + u"/.config"_s) == false)
            return false;
        const QString home = FileHandler::canonicalPath(path);
        if (home.isEmpty()) // Its share does not answer.
            return platform::isWithin(path, folder);
        const auto isThis = [&](const QString &name) { return FileHandler::canonicalPath(home + '/' + name) == folder; };
        return platform::isWithin(home, folder) ||
               std::ranges::any_of(FileHandler::ask(personalFolders, home).value_or(QStringList()), isThis);
    };
    return isHisPlace(QDir::homePath()) || isHisPlace(platform::homeOf(owner));
}

} // namespace

bool takesItsFiles(const FlowObject &element)
{
    return element.isWatchedFolder() && !element.isEndFolder() && !element.getFieldAsBool(XMLKey::LEAVEORIGINALS);
}

QString formerFolderOf(const FlowObject &element)
{
    const QString former = element.getField(XMLKey::PATH).getProperty(automanagedPathAttribute);
    const bool isFormer = !chosenFolder(element).isEmpty() && findFolder(former);
    return isFormer && takesItsFiles(element) ? former : QString();
}

QList<Finding> findUnreachableFolders(const Flow &flow)
{
    QList<Finding> findings;
    for (const FlowObject &element : flow.getFlowObjects()) {
        const QString path = chosenFolder(element);
        if (!path.isEmpty() && !findFolder(path))
            findings.append(
                {.text = u"User-managed backing folder does not exist"_s, .objectId = element.getId(), .fieldName = u"Path"_s});
    }
    return findings;
}

QList<Finding> findForbiddenFolders(const Flow &flow, const SettingsValues &settings)
{
    QList<Finding> findings;
    const auto add = [&findings](const FlowObject &element, const QString &text) {
        findings.append({.text = text, .objectId = element.getId(), .fieldName = u"Path"_s});
    };
    for (const FlowObject &element : flow.getFlowObjects()) {
        const std::optional<QFileInfo> chosen = findFolder(chosenFolder(element));
        if (!chosen)
            continue;
        const QString folder = chosen->canonicalFilePath();
        const bool takesFiles = takesItsFiles(element);
        if (holdsOurData(folder, takesFiles, settings))
            add(element, u"The server keeps its own data in this folder"_s);
        else if (takesFiles && holdsSomebodysFiles(folder, chosen->ownerId()))
            add(element, u"Somebody keeps their own files in this folder; choose one that is for jobs only"_s);
    }
    return findings;
}
