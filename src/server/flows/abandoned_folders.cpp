/*
 * Clears away folders that no flow uses any more, by comparing the names on disk with those that
 * the loaded flows mention. One pass over all flows collects their folder names and the property
 * sets they name, and cleans inside each flow's base folder on the way. Only then are the shared
 * folders looked through, because with an incomplete list the folder of a living flow would seem
 * abandoned.
 */
#include "server/flows/abandoned_folders.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/flow/flow.h"
#include "corekit/log/log_message.h"
#include "server/flows/flow_folders.h"
#include "server/flows/flow_registry.h"
#include "server/flows/hidden_fields.h"
#include "server/settings/settings_values.h"

#include <QFileInfo>
#include <QRegularExpression>
#include <QSet>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

// Another flow may take its jobs from a folder whose own flow or element has been removed.
void removeFoldersOfNobody(const FlowRegistry &flows, const QString &root, const QSet<QString> &inUse)
{
    for (const QString &name : namesIn(root, Names::OfVisibleFolders)) {
        const QString folder = root + '/' + name;
        // A link is left alone, so nothing is removed in the place it leads to.
        if (inUse.contains(name) || flows.isFolderOfElement(folder) || QFileInfo(folder).isSymLink())
            continue;
        // Only the mark allows files to be deleted. An unmarked folder that still has some stays.
        if (isMarkedForDeletion(folder))
            removeMarkedFolder(folder);
        else
            removeEmptyTree(folder);
    }
}

QSet<QString> elementFolders(const Flow &flow)
{
    // Holds only the last part of each path, such as "12" for "/data/automanaged/12". Both kinds
    // of folder share the set, so a name used in one place also protects its namesake in the
    // other.
    QSet<QString> names;
    for (const FlowObject &element : flow.getFlowObjects())
        for (const QString &path : {element.getFolderPath(), element.getFieldAsString(internalFolderField)})
            names.insert(QFileInfo(path).fileName());
    return names;
}

// Wherever the data lay when the path was written: what a flow may mean stays.
void noteNamedSets(const Flow &flow, QSet<QString> &named)
{
    static const QString place = u"/PropertySets/"_s;
    QList<FlowObject> objects = flow.getFlowObjects();
    objects.append(flow.getHeader());
    for (const FlowObject &object : objects)
        for (const FlowObjectField &field : object.getFields()) {
            const QString value = field.getValue();
            // A value may name several sets: "/a/PropertySets/12/x;/b/PropertySets/7" gives "12"
            // and "7".
            for (qsizetype at = value.indexOf(place); at >= 0; at = value.indexOf(place, at + 1))
                named.insert(value.mid(at + place.size()).section('/', 0, 0));
        }
}

// A tick that was killed has left what it had fetched, and only the same element's next tick would make jobs of that.
void reportFilesOfRemovedTimers(const FlowRegistry &flows, const QString &root)
{
    const QString timers = root + u"/files of timers"_s;
    for (const QString &name : namesIn(timers, Names::OfVisibleFolders)) {
        const QString folder = timers + '/' + name;
        const QStringList parts = name.split(u'-'); // Such as "timer-<flow>-<element>".
        // With "timer-3-15" this asks for flow 3, and below for element 15. Missing parts come out
        // as empty strings.
        const FlowPtr flow = flows.getFlow(parts.value(1));
        if (flow && !flow->getFlowObject(parts.value(2)).isNull())
            continue;
        removeEmptyTree(folder);
        // What is still there after the removal of empty trees has files in it, and is reported
        // again on each run until somebody clears it.
        if (QFileInfo::exists(folder))
            Logging::instance().log(LogType::Error, u"Files that the script has left behind stay in folder '%1'"_s, folder);
    }
}

} // namespace

void removeAbandonedFolders(const FlowRegistry &flows, const SettingsValues &settings)
{
    QSet<QString> flowFolders;
    QSet<QString> propertySets;
    for (const QString &id : flows.getFlowIdList()) {
        const FlowPtr flow = flows.getFlow(id);
        flowFolders.insert(flow->getFolderName());
        noteNamedSets(*flow, propertySets);
        if (const QString base = flow->getFlowBaseFolder(settings.backing); !base.isEmpty())
            for (const char *place : {"/automanaged", "/internal"})
                removeFoldersOfNobody(flows, base + place, elementFolders(*flow));
    }
    removeFoldersOfNobody(flows, settings.backing, flowFolders);
    removeFoldersOfNobody(flows, settings.problemFiles, flowFolders);
    reportFilesOfRemovedTimers(flows, settings.root);
    if (flowFolders.isEmpty()) // The flow files may have been moved away for a while.
        return;
    // Folders with other names, such as "12-old", are never touched, while an unnamed "12" goes
    // with all it contains.
    static const QRegularExpression ours(u"^[0-9]+$"_s);
    for (const QString &set : namesIn(settings.propertySets, Names::OfVisibleFolders).filter(ours))
        if (!propertySets.contains(set) && !FileHandler::removeFolder(settings.propertySets + '/' + set))
            log_debug(u"Can't remove subfolder: "_s + set, "removeAbandonedFolders");
}
