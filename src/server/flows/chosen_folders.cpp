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

// Empty when the server has chosen the element's folder, and when the element has none.
QString chosenFolder(const FlowObject &element)
{
    const QString path = element.getFieldAsString(XMLKey::PATH);
    return !element.keepsJobs() || path == automanagedValue ? QString() : path;
}

// Empty when there is no such folder now. A relative path would begin at the folder in which somebody has started the server.
std::optional<QFileInfo> findFolder(const QString &path)
{
    const std::optional<QFileInfo> folder = QDir::isAbsolutePath(path) ? FileHandler::infoOf(path) : std::nullopt;
    return folder && folder->isDir() ? folder : std::nullopt;
}

// An element that takes its files would take our folders from above, too, and a hierarchy searches them also where it leaves the
// originals: each job would bring new tickets, and each ticket a job. The root of the machine is refused to all.
bool holdsOurData(const QString &folder, const FlowObject &element, const SettingsValues &settings)
{
    const bool takesWhatIsBelow = takesItsFiles(element) || element.is(ElementType::SubmitHierarchy);
    const QString machine = platform::specialFolderPath(platform::SpecialFolder::MachineData);
    const QString company = machine + '/' + EnvManager::storageCompany();
    const auto canonical = [](const QString &path) { return QFileInfo(path).canonicalFilePath(); }; // empty while it is missing
    const auto isThere = [&](const QString &ours) {
        const QString place = canonical(ours);
        return place == folder || (takesWhatIsBelow && platform::isWithin(place, folder));
    };
    const auto isThereOrAbove = [&](const QString &ours) { return platform::isWithin(folder, canonical(ours)); };
    return std::ranges::any_of(
               QStringList{QDir::rootPath(), machine, company, settings.root, settings.backing, settings.problemFiles},
               isThere) ||
           std::ranges::any_of(QStringList{settings.flows, settings.settings, settings.tickets, settings.datasets,
                                           settings.propertySets, settings.logs, settings.temp, settings.taken},
                               isThereOrAbove);
}

// An application knows only the folder's present place.
bool feedsApplication(const FlowObject &element)
{
    const FlowPtr flow = element.getFlow();
    return std::ranges::any_of(flow->getOutgoingConnections(element.getId()), [&](const FlowObject &connection) {
        return flow->getFlowObject(connection.destinationId()).is(ElementType::Application);
    });
}

// As Macs, PCs and English desktops name them.
const QStringList personalNames{u"Desktop"_s, u"Documents"_s, u"Downloads"_s, u"Movies"_s,
                                u"Music"_s,   u"Pictures"_s,  u"Videos"_s};

// The names that a desktop in another language has given to its user's own folders. Its list is somebody else's file.
QStringList namesInList(const QString &list)
{
    static const QRegularExpression entry(uR"-(^XDG_(?:DESKTOP|DOCUMENTS|DOWNLOAD|PICTURES|MUSIC|VIDEOS)_DIR="\$HOME/(.+)"$)-"_s,
                                          QRegularExpression::MultilineOption);
    constexpr qint64 longestList = 64 << 10;
    platform::RegularFile file(list);
    const QByteArray known = file.open(QIODevice::ReadOnly) ? file.read(longestList) : QByteArray();
    QStringList names;
    for (const QRegularExpressionMatch &match : entry.globalMatch(QString::fromUtf8(known)))
        names << match.captured(1);
    return names;
}

// What shows that somebody works in this home folder: the list of a desktop, or "Desktop" beside another folder as a Mac or PC
// has it. Else empty. An account that only receives files, by FTP for example, may have a home folder, too, and a shop may sort
// its jobs into Documents and Pictures. Those are fine hot folders.
QString signOfHome(const QString &folder)
{
    // Desktops close the folder with their list to other users. What customers send is open to the server.
    if (const QFileInfo settings(folder + "/.config"_L1); settings.isDir() && !settings.isExecutable())
        return settings.filePath();
    if (const QString list = folder + "/.config/user-dirs.dirs"_L1; QFileInfo::exists(list))
        return list;
    const auto has = [&folder](const QString &name) { return QFileInfo(folder + '/' + name).isDir(); };
    const bool isFilled = has(u"Desktop"_s) && std::ranges::count_if(personalNames, has) > 1;
    return isFilled ? folder + "/Desktop"_L1 : QString();
}

// The same for a folder in which somebody's own files lie: a home folder, or one of the personal folders in it.
QString signOfPeople(const QString &folder)
{
    const QFileInfo info(folder);
    const QString home = info.path();
    const bool isPersonal = (personalNames + namesInList(home + "/.config/user-dirs.dirs"_L1)).contains(info.fileName());
    const QString sign = isPersonal ? signOfHome(home) : QString();
    return sign.isEmpty() ? signOfHome(folder) : sign;
}

} // namespace

bool takesItsFiles(const FlowObject &element)
{
    return element.isWatchedFolder() && !element.isEndFolder() && !element.leavesOriginals();
}

QString formerFolderOf(const FlowObject &element)
{
    const QString former = element.getField(XMLKey::PATH).getProperty(automanagedPathAttribute);
    const bool isFormer = !chosenFolder(element).isEmpty() && findFolder(former);
    return isFormer && takesItsFiles(element) && !feedsApplication(element) ? former : QString();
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
        if (folder && holdsOurData(folder->canonicalFilePath(), element, settings))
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
        const QString sign = folder ? FileHandler::ask(signOfPeople, folder->canonicalFilePath()).value_or(QString()) : QString();
        if (!sign.isEmpty())
            findings.append({.text = u"Choose a folder for jobs only; '%1' shows that somebody keeps their own files here"_s,
                             .arguments = {sign},
                             .objectId = element.getId(),
                             .fieldName = u"Path"_s});
    }
    return findings;
}
