/*
 * Packs a copy of a flow, together with the files that its fields name, into one archive.
 * exportFlow() clones the flow, so the changes made for the package don't touch the original, and
 * write() does the rest in a temporary folder. There the objects are adapted, property sets are
 * gathered by field value, private ones are taken out again, and the others are copied and entered
 * in the manifest. A property set that can't be copied only costs a log entry, while a failure
 * with the flow, the manifest or the archive ends the export.
 */
#include "server/exchange/flow_export.h"

#include "corekit/element/dawnlit_plugin.h"
#include "corekit/files/archive.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/flow/flow.h"
#include "corekit/flow/flow_package.h"
#include "corekit/flow/manifest.h"
#include "corekit/log/log_interface.h"
#include "corekit/xml/xml_node.h"
#include "env/env_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/paths.h"
#include "platform/regular_file.h"
#include "server/settings/settings_values.h"
#include "server/tools/tool_registry.h"

#include <QDir>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

// Stands for a failure of any step inside the temporary folder. Problems at the destination come
// from putPackage() instead.
const QString cannotPack = u"the server can't write to its folder for temporary files"_s;

using PropertySets = QMap<QString, PropertySet>; // The keys are the field values that name them.

// Older readers know only whether a connection is straight.
void describeBend(const FlowObject &connection)
{
    FlowObjectField straight = connection.getField(XMLKey::STRAIGHTLINE);
    connection.getField(XMLKey::CORNERINGFACTOR).setProperty(XMLKey::EDITOR, u"hide"_s);
    straight.setProperty(XMLKey::EDITOR, u"inline"_s);
    // The bend is read from the digits: "-90" and "90" both contain "90" and give "No", while "0"
    // gives "Yes".
    straight.setValue(connection.getFieldAsString(XMLKey::CORNERINGFACTOR).contains(u"90"_s) ? u"No"_s : u"Yes"_s);
}

// `levels` counts down with the depth. With 2, the tree gets the subfolders and their subfolders;
// with 0 or less it stays as it is.
void addSubfolders(const QString &folder, int levels, XmlNode &parent)
{
    if (levels <= 0)
        return;
    for (const QString &name : namesIn(folder, Names::OfVisibleFolders)) {
        XmlNode item{.name = u"HierarchyItem"_s};
        item.setAttribute(u"Name"_s, name);
        addSubfolders(folder + u'/' + name, levels - 1, item);
        parent.children.push_back(std::move(item));
    }
}

void storeHierarchy(const FlowObject &element)
{
    const QString folder = element.getFolderPath();
    // Without a folder on disk the field keeps what it had, rather than being overwritten with an
    // empty tree.
    if (element.getFieldAsString(XMLKey::PATH) != XMLValues::AUTOMANAGED || folder.isEmpty() || !QFileInfo::exists(folder))
        return;
    XmlNode tree{.name = u"HierarchyDocument"_s};
    addSubfolders(folder, element.getFieldAsInt(XMLKey::SUBFOLDERLEVELS), tree);
    element.getField(XMLKey::SUBFOLDERSHIERARCHY).setValue(tree.toXml());
}

// A flow that came from somebody else may name any file, and its package may go back to him: with our passwords, the jobs of
// others, or the keys that people keep in hidden folders.
bool isPrivate(const QString &path, const SettingsValues &settings)
{
    // The canonical path has links resolved, so a harmless name that links to a hidden file is
    // judged by its target. It is empty for a missing file, which then counts as not private; the
    // caller asks only about existing ones.
    const QString file = QFileInfo(path).canonicalFilePath();
    const auto isIn = [&](const QString &folder) {
        // The slash below keeps neighbours apart: "/data/ab/x" is not in "/data/a". The test for
        // an empty place is needed too, since a missing folder would otherwise match each absolute
        // path.
        const QString place = QFileInfo(folder).canonicalFilePath(); // empty while it is missing
        return !place.isEmpty() && file.startsWith(place + '/');
    };
    // Property sets are exempt before anything else is tested, so they can be packed even if their
    // folder lies within one of the private places. "/." finds a hidden folder at any depth as
    // well as a hidden file.
    return !isIn(settings.propertySets) && (file.contains(u"/."_s) || file.startsWith(u"/proc/"_s) || isIn(settings.root) ||
                                            isIn(platform::specialFolderPath(platform::SpecialFolder::MachineData)) ||
                                            isIn(platform::configFolder() + '/' + EnvManager::storageCompany()));
}

// A file that a field names, or an entry in the library of an outside application, written to a file by its plug-in.
void collect(const FlowObject &object, FlowObjectField field, IDawnlitPlugin *plugin, const QString &folder, PropertySets &sets)
{
    // A copy, because exportProperty() can change it. The set is then stored under the changed
    // value and the field is given the same one, so that an import can find the set by the value
    // of the field.
    QString value = field.getValue();
    QString file;
    bool isPlainFile = false;
    const bool isPath = QDir::isAbsolutePath(value);
    // The order matters. A regular file is taken as it is, without asking the plug-in. An absolute
    // path that gets no answer ends with a warning. Everything else, even a path that is not a
    // file, may still be an entry that the plug-in knows.
    if (const auto info = isPath ? FileHandler::infoOf(value) : std::nullopt; info && info->isFile())
        sets.insert(value, {.path = value, .value = value});
    else if (isPath && !FileHandler::exists(value).has_value()) // Its share does not answer.
        Logging::instance().log(LogType::Warning, u"Export error: can't copy property set '%1'"_s, value);
    else if (!value.isEmpty() && plugin && plugin->hasProperty(value, {}) &&
             plugin->exportProperty(value, folder, file, isPlainFile)) {
        sets.insert(
            value,
            {.path = file, .kind = isPlainFile ? u"file"_s : u"plugin"_s, .elementType = object.getType(), .value = value});
        if (value != field.getValue())
            field.setValue(value);
    }
}

void copyPropertySets(const PropertySets &sets, const QDir &folder, Manifest &manifest)
{
    int n = 0;
    for (const PropertySet &set : sets) {
        // A folder for each set lets files of the same name stand side by side. The number also
        // rises on failure: if the second of three can't be copied, the package has 1 and 3. The
        // manifest records the real places, so gaps do no harm.
        const QString place = u"Property Sets/"_s + QString::number(++n);
        const QString inside = place + '/' + QFileInfo(set.path).fileName();
        if (!folder.mkpath(place))
            Logging::instance().log(LogType::Error, u"Export error: can't create folder '%1' for property set"_s, place);
        else if (platform::RegularFile(set.path).copy(folder.filePath(inside)))
            manifest.addPropertySet(set, inside);
        else
            Logging::instance().log(LogType::Warning, u"Export error: can't copy property set '%1'"_s, set.value);
    }
}

// Returns the reason when that fails.
QString write(Flow &flow, const QString &package, const ToolRegistry &tools, const SettingsValues &settings)
{
    const QString work = FileHandler::createTempFolderForFile(u"Export"_s);
    const QDir folder(work + u"/package"_s);
    // Plug-ins write here, beside the package folder, so that only what copyPropertySets() picks
    // gets into the archive.
    const QDir exported(work + u"/exported"_s);
    const FileAutoCleaner cleaner(work);
    if (work.isEmpty() || !QDir().mkdir(folder.path()) || !QDir().mkdir(exported.path()))
        return cannotPack;

    // The header is added by hand, which lets its pictures be collected like the files of the
    // elements.
    QList<FlowObject> objects = flow.getFlowObjects();
    objects.append(flow.getHeader());
    PropertySets sets;
    for (const FlowObject &object : objects) {
        if (object.isConnection())
            describeBend(object);
        if (object.is(ElementType::SubmitHierarchy))
            storeHierarchy(object);
        // Stays null for elements without an outside application. collect() then considers only
        // files.
        IDawnlitPlugin *plugin = object.uses3rdPartyApplication() ? tools.findPlugin(object.getType()) : nullptr;
        for (FlowObjectField field : object.getFields()) {
            if (field.getValue().startsWith(settings.propertySets + '/')) // An import drops such a path without its file.
                field.setOpaque();
            if (field.isOpaque())
                collect(object, field, plugin, exported.path(), sets);
        }
    }

    // Judges the key, which is what the field names, and not the path in the set, which for a
    // plug-in's entry is a file just written to the temporary folder. Entries whose key is not a
    // file pass.
    sets.removeIf([&](const auto &set) {
        const bool staysHere = QFileInfo(set.key()).isFile() && isPrivate(set.key(), settings);
        if (staysHere)
            Logging::instance().log(LogType::Warning, u"Export error: can't copy property set '%1'"_s, set.key());
        return staysHere;
    });
    // Filled by copyPropertySets() and saved after it. The other way round, the package would
    // contain files that its manifest doesn't mention.
    Manifest manifest = Manifest::ofThisRelease();
    copyPropertySets(sets, folder, manifest);

    // Lies outside the folder that is compressed, so the archive doesn't try to include itself.
    const QString archive = work + u"/package.zip"_s;
    const bool isPacked = flow.save(folder.filePath(u"flow.xml"_s), true) && manifest.save(folder.filePath(u"manifest.xml"_s)) &&
                          ZipHelper::compressFolderContents(folder.path(), archive);
    return isPacked ? putPackage(archive, package) : cannotPack;
}

} // namespace

bool FlowExport::exportFlow(FlowPtr flow, const QString &package, const ToolRegistry &tools, const SettingsValues &settings)
{
    // write() rewrites fields and marks them opaque, all on this clone. The messages below take
    // the name from the original.
    const auto copy = flow->clone();
    // Only opaque fields are collected, so the pictures in the header must be marked as such
    // before write() runs.
    for (const char *picture : {"ImagePath", "HeaderImagePath"})
        if (copy->getHeader().hasField(picture))
            copy->getHeader().getField(picture).setOpaque();
    const QString problem = write(*copy, package, tools, settings);
    if (!problem.isEmpty()) {
        Logging::instance().log({.type = LogType::Error,
                                 .text = u"Failed to export flow to %1"_s,
                                 .argument = u"'%1': %2"_s.arg(package, problem),
                                 .flow = flow->getFlowName()});
        return false;
    }
    Logging::instance().log({.type = LogType::Info, .text = u"Flow was successfully exported"_s, .flow = flow->getFlowName()});
    log_debug(u"Flow was exported to file: "_s + package, "FlowExport::exportFlow");
    return true;
}
