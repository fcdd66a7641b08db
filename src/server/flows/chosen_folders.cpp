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
#include <QDirIterator>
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

// Something that only a home folder has in which somebody works: settings of a desktop, or what comes with the files of a Mac or
// PC. Empty when there is nothing like it. An account that only receives files, by FTP for example, may have such a home folder.
// That is a fine hot folder.
QString signOfHome(const QString &folder)
{
    const auto has = [&folder](const char *name) { return QFileInfo::exists(folder + '/' + QLatin1String(name)); };
    if (has(".config"))
        return folder + "/.config"_L1;
    return has("Desktop") && has("Documents") ? folder + "/Desktop"_L1 : QString();
}

// Where a home folder has its user's own files. Their names depend on the language.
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

// This folder, those in it, and the one above when this one has the name of a personal folder.
QStringList possibleHomes(const QString &folder)
{
    const QFileInfo info(folder);
    QStringList homes{folder};
    if (personalFolders(info.path()).contains(info.fileName()))
        homes << info.path();
    constexpr int enough = 100; // Where one is somebody's, most are.
    QDirIterator inside(folder, QDir::Dirs | QDir::NoDotAndDotDot);
    while (inside.hasNext() && homes.size() < enough)
        homes << inside.next();
    return homes;
}

// The sign of a home folder that is this one, lies in it, or has its user's own files in this one. Each home is a question of its
// own: a slow share would need too long for all at once, and then count as silent for its jobs, too.
QString signOfPeople(const QString &folder)
{
    for (const QString &home : FileHandler::ask(possibleHomes, folder).value_or(QStringList())) {
        if (const QString sign = FileHandler::ask(signOfHome, home).value_or(QString()); !sign.isEmpty())
            return sign;
    }
    return {};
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

QList<Finding> findFoldersWithOurData(const Flow &flow, const SettingsValues &settings)
{
    QList<Finding> findings;
    for (const FlowObject &element : flow.getFlowObjects()) {
        const std::optional<QFileInfo> folder = findFolder(chosenFolder(element));
        if (folder && holdsOurData(folder->canonicalFilePath(), takesItsFiles(element), settings))
            findings.append(
                {.text = u"The server keeps its own data in this folder"_s, .objectId = element.getId(), .fieldName = u"Path"_s});
    }
    return findings;
}

QList<Finding> findFoldersOfPeople(const Flow &flow)
{
    QList<Finding> findings;
    for (const FlowObject &element : flow.getFlowObjects()) {
        const std::optional<QFileInfo> folder = takesItsFiles(element) ? findFolder(chosenFolder(element)) : std::nullopt;
        const QString sign = folder ? signOfPeople(folder->canonicalFilePath()) : QString();
        if (!sign.isEmpty())
            findings.append({.text = u"Choose a folder for jobs only; '%1' shows that somebody keeps their own files here"_s,
                             .arguments = {sign},
                             .objectId = element.getId(),
                             .fieldName = u"Path"_s});
    }
    return findings;
}
