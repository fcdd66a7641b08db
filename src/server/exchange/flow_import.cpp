/*
 * Turns a package into a flow of this server, or into the reasons why that is impossible.
 * importFlow() unpacks it into a temporary folder, opens its flow.xml, lets PropertySetImport copy
 * the files it brings and redirect the fields to them, repairs the flow and hands it to
 * FlowSubmission. These later steps add to one list of findings, which goes along with the flow
 * and then into the log. Before the property sets are installed, problems end in fail() with
 * nothing to undo; if the submission doesn't take the flow, takeBack() removes the folders made
 * for it.
 */
#include "server/exchange/flow_import.h"

#include "corekit/element/dawnlit_plugin.h"
#include "corekit/files/archive.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/known_mounts.h"
#include "corekit/flow/manifest.h"
#include "corekit/jobs/leave_originals_list.h"
#include "corekit/log/log_interface.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "server/exchange/flow_repair.h"
#include "server/flows/hidden_fields.h"
#include "server/settings/ostrel_settings.h"
#include "server/tools/tool_registry.h"

#include <QDir>
#include <QRegularExpression>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

// 4 GiB, or 4,294,967,296 bytes. The suffix matters, as the same shift would overflow a 32-bit
// int.
const ArchiveLimits largestFlowPackage{.bytes = 4ll << 30, .entries = 100'000};

// In memory it takes six times as much. A flow of 3,000 elements has 20 MB.
constexpr qint64 largestDefinition = 128 << 20;

// The log translates the text, so it takes the arguments separately: one as %1, several as %11, %12 and so on.
LogMessage recordOf(const Finding &finding, const QString &flowName)
{
    static const QMap<QString, LogType> types{{u"Info"_s, LogType::Info}, {u"Alert"_s, LogType::Warning}};
    // The lookahead leaves the digit in place, so replacing the percent sign with "%1" turns '%1'
    // into '%11' and '%2' into '%12'. A percent sign that no digit from 1 to 9 follows is left
    // alone.
    static const QRegularExpression placeholder(u"%(?=[1-9])"_s);
    LogMessage record{.type = types.value(finding.kind, LogType::Error),
                      .text = finding.text,
                      .argument = finding.arguments.value(0),
                      .flow = flowName};
    // With a single argument the text keeps its %1 and the argument goes in unchanged. Without
    // any, value(0) has already supplied an empty one.
    if (finding.arguments.size() > 1) {
        QStringList items = finding.arguments;
        std::ranges::transform(items, items.begin(), conv);
        record.text.replace(placeholder, u"%1"_s);
        record.argument = items.join(',');
    }
    return record;
}

void logImport(const QList<Finding> &findings, const QString &flowName, bool isDone)
{
    // The findings come first, so that the verdict on the import closes its entries in the log.
    for (const Finding &finding : findings)
        Logging::instance().log(recordOf(finding, flowName));
    Logging::instance().log({.type = isDone ? LogType::Info : LogType::Error,
                             .text = isDone ? u"Flow was successfully imported"_s : u"Failed to import flow"_s,
                             .flow = flowName});
}

// A file of the package. Empty when the path leads out of it.
QString insidePackage(const QString &folder, const QString &path)
{
    QFileInfo file(folder + '/' + path);
    // Earlier releases composed the accents of packed names, but not those in the manifest.
    if (!file.exists())
        file.setFile(folder + '/' + path.normalized(QString::NormalizationForm_C));
    // Resolves links and "..", so "../../x" or a link that points elsewhere shows its real place.
    // The folder is resolved too, because it may itself be reached through a link. A missing file
    // has an empty canonical path and fails the same test.
    const QString found = file.canonicalFilePath();
    return found.startsWith(QFileInfo(folder).canonicalFilePath() + '/') ? found : QString();
}

QByteArray bytesOf(const QString &file)
{
    // An unreadable file gives the same result as an empty one. isSame() therefore compares the
    // sizes before it compares contents.
    return FileHandler::readFile(file).value_or(QByteArray());
}

// The folder with the flow. People also pack a package again, together with the folder in which they have unpacked it. A Mac then
// adds a folder of its own.
QString contentOf(const QString &unpacked)
{
    QStringList entries = QDir(unpacked).entryList(QDir::AllEntries | QDir::NoDotAndDotDot);
    entries.removeOne(u"__MACOSX"_s);
    const QString inner = unpacked + '/' + entries.value(0);
    // Goes one level down only if a single entry is left and it has a flow.xml. A normal package
    // has its flow.xml at the top and is used as it is, as is a folder with several entries.
    const bool isPackedAgain = entries.size() == 1 && QFileInfo(inner + u"/flow.xml"_s).isFile();
    return isPackedAgain ? inner : unpacked;
}

// A new numbered folder: making it is what takes the number.
QString newPropertySet(const QDir &folder)
{
    // With 1, 2 and 4 present the new folder is 3: gaps are filled. mkdir() fails on an existing
    // folder, so two imports at once can't both get the same number.
    int n = 1;
    while (!folder.mkdir(QString::number(n))) {
        // Without this test the loop would never end in a folder that can't be written to.
        if (!folder.exists(QString::number(n))) // The number is free, so the folder is not writable.
            return {};
        ++n;
    }
    return folder.filePath(QString::number(n));
}

// Puts the files that a flow brings along where they stay, and hands what belongs to outside applications to their plug-ins.
class PropertySetImport
{
public:
    PropertySetImport(const QString &package, const Manifest &manifest, const QDir &target, const ToolRegistry &tools,
                      QList<Finding> &findings)
        : m_package(package), m_target(target), m_tools(tools), m_sets(manifest.getPropertySets()), m_findings(findings)
    {
    }

    void install(const FlowObject &object)
    {
        // A field that got nothing from the package but points into the property sets of this
        // server is emptied, for the file there may belong to another flow. The list of originals
        // is exempt from that. A field that has just been given a copy also points there, but
        // counts as brought.
        for (FlowObjectField field : object.getFields()) {
            const auto set = m_sets.find(field.getValue());
            const bool isBrought = set != m_sets.end() && field.isOpaque() && bring(object, field, *set);
            if (!isBrought && field.getName() != originalsListField && isInPropertySet(field.getValue()))
                dropForeignFile(object, field);
        }
    }
    void takeBack() const
    {
        // Holds only folders that this import has made. Files that were already here and entries
        // given to plug-ins are not touched.
        for (const QString &folder : m_created)
            FileHandler::removeFolder(folder);
    }

private:
    // False when the field does not name a file of the package afterwards.
    bool bring(const FlowObject &object, FlowObjectField &field, const PropertySet &set)
    {
        const QString file = insidePackage(m_package, set.path);
        if (file.isEmpty()) {
            Logging::instance().log(LogType::Warning, u"Can't import property set '%1'"_s, field.getValue());
            return false;
        }
        // Returns false even if the plug-in takes the file: the field goes on naming an entry in a
        // library, not a file of the package.
        if (set.kind == u"plugin") {
            giveToPlugin(object, field, set, file);
            return false;
        }
        // The list of originals is copied in any case. Other files are copied only if they are not
        // here yet. If the path already leads to a file with other contents, that file is kept,
        // and the user is told.
        if (field.getName() == originalsListField)
            copyOriginalsList(file, field);
        else if (!isHere(field.getValue(), file))
            return copy(file, field);
        else if (!isSame(field.getValue(), file))
            tellOfOtherVersion(object, field, field.getValue());
        return true;
    }
    // Servers number their property sets alike, so the file of that name may be another flow's.
    bool isHere(const QString &path, const QString &packed) const
    {
        // Outside the property sets, a reachable path is enough. Inside them, the contents must
        // match as well: if "3/logo.pdf" exists in both places with different contents, the packed
        // one is copied to a new number.
        return FileHandler::isReachable(path) && (!isInPropertySet(path) || isSame(path, packed));
    }
    // cleanPath() removes ".." first, so a path that starts in this folder but leads out of it
    // again doesn't count as inside.
    bool isInPropertySet(const QString &path) const { return QDir::cleanPath(path).startsWith(m_target.path() + '/'); }
    void dropForeignFile(const FlowObject &object, FlowObjectField &field)
    {
        m_findings.append({.text = u"The package lacks the file '%1'; choose another one"_s,
                           .arguments = {field.getValue()},
                           .objectId = object.getId(),
                           .fieldName = field.getName(),
                           .kind = XMLKey::ALERT});
        // Comes after the finding, which still quotes the old value.
        field.setValue({});
    }
    // The package decides which path is read here, and it may name a device without end, or a share that falls silent.
    static bool isSame(const QString &path, const QString &packed)
    {
        const std::optional<QFileInfo> present = FileHandler::infoOf(path);
        // Goes from cheap to expensive: type and size are compared first, and contents are read
        // only if the sizes agree. Two empty files are equal without any reading.
        return present && present->isFile() && present->size() == QFileInfo(packed).size() &&
               (present->size() == 0 || FileHandler::ask(bytesOf, path) == bytesOf(packed));
    }
    void tellOfOtherVersion(const FlowObject &object, const FlowObjectField &field, const QString &file)
    {
        m_findings.append({.text = u"The package has another version of the file '%1'; the flow uses the one of this machine"_s,
                           .arguments = {file},
                           .objectId = object.getId(),
                           .fieldName = field.getName(),
                           .kind = XMLKey::ALERT});
    }
    void giveToPlugin(const FlowObject &object, const FlowObjectField &field, const PropertySet &set, const QString &file)
    {
        // The set must be meant for the type of this very object. Otherwise no plug-in is asked,
        // and the set is passed over in silence.
        IDawnlitPlugin *plugin = object.getType() == set.elementType ? m_tools.findPlugin(set.elementType) : nullptr;
        if (!plugin)
            return;
        // An entry that the plug-in already has is never overwritten, as other flows may use it.
        // It is compared, and a difference becomes a finding.
        if (plugin->hasProperty(set.value, {})) {
            if (!isSameSettings(*plugin, set.value, file))
                tellOfOtherVersion(object, field, QFileInfo(file).fileName());
        } else if (!plugin->importProperty(set.value, file)) {
            Logging::instance().log(LogType::Warning, u"Can't import property set '%1'"_s, set.value);
        }
    }
    // `value` is taken by copy because exportProperty() can change it. If the present settings
    // can't be exported, they count as different, so the user hears of it rather than not.
    static bool isSameSettings(IDawnlitPlugin &plugin, QString value, const QString &packed)
    {
        const QString folder = FileHandler::createTempFolderForFile(u"Settings"_s);
        const FileAutoCleaner cleaner(folder);
        QString present;
        bool isPlainFile = false;
        return !folder.isEmpty() && plugin.exportProperty(value, folder, present, isPlainFile) && isSame(present, packed);
    }
    // The list of the flow that is restored may still be here, with what has been taken since the export.
    void copyOriginalsList(const QString &file, FlowObjectField &field)
    {
        // Has to be read before copy(), which points the field to the new file.
        const QString former = QDir::cleanPath(field.getValue());
        copy(file, field);
        // The former list is opened only if it lies in the property sets of this server. A path to
        // somewhere else says nothing about a flow that was here before.
        const auto present = former.startsWith(m_target.path() + '/') ? LeaveOriginalsList::open(former) : nullptr;
        const auto copied = present ? LeaveOriginalsList::open(field.getValue()) : nullptr;
        // Only lists with the same backing folder are merged; a list for another place would bring
        // in entries that don't concern this one. If copy() failed, the field still names the
        // former list, and comparing the pointers below avoids adding a list to itself.
        const bool isSamePlace = copied && copied->getBackingFolderPath() == present->getBackingFolderPath();
        if (isSamePlace && present != copied && !copied->addAll(*present))
            Logging::instance().log(LogType::Error, "Failed save file: %1", field.getValue());
    }
    bool copy(const QString &file, FlowObjectField &field)
    {
        const QString folder = newPropertySet(m_target);
        const QString copied = folder + '/' + QFileInfo(file).fileName();
        // Noted before the file is copied, so takeBack() also finds a folder whose copy has
        // failed.
        if (!folder.isEmpty())
            m_created.append(folder);
        if (folder.isEmpty() || !FileHandler::copy(file, copied)) {
            Logging::instance().log(LogType::Warning, u"Can't import property set '%1'"_s, field.getValue());
            return false;
        }
        field.setValue(copied);
        // The value is a file path now, so choosing it is no longer a matter for the plug-in.
        if (field.getSubType() == XMLValues::EDITOR_ASKPLUGIN)
            field.setProperty(XMLKey::SUBTYPE, u"choosefile"_s);
        return true;
    }

    const QString m_package;
    const QDir m_target;
    const ToolRegistry &m_tools;
    const QMap<QString, PropertySet> m_sets;
    // Belongs to the caller, who goes on adding to it after the installation. It must outlive this
    // object.
    QList<Finding> &m_findings;
    QStringList m_created;
};

// Before release 8.4 a window from a day to the same day was open all week.
void keepWeeksOpen(const Flow &flow, const Manifest &manifest)
{
    constexpr std::pair firstWithOneDayWindows(8, 4);
    // Pairs compare the first number and then the second: 8.3 is older than 8.4, and 9.0 is newer.
    // Text that is not a number becomes 0, so a package without a usable version is treated as an
    // old one.
    if (std::pair(manifest.getReleaseVersionNumber().toInt(), manifest.getUpdateVersionNumber().toInt()) >=
        firstWithOneDayWindows)
        return;
    // A window from Monday to Monday is switched off altogether, which leaves the element open all
    // week as before.
    for (const FlowObject &element : flow.getFlowObjects())
        if (element.hasField(XMLKey::DAYOFWEEKWINDOW) &&
            element.getFieldAsString(XMLKey::ALLOWFROMDAY) == element.getFieldAsString(XMLKey::ALLOWTODAY))
            element.getField(XMLKey::DAYOFWEEKWINDOW).setValue(u"No"_s);
}

SubmitAnswer fail(const QString &text)
{
    // The flow has no name to log yet, so both the log and the answer get an empty one.
    const QList<Finding> findings{refusal(text)};
    logImport(findings, {}, false);
    return {.resultXml = findingsXml(findings, {})};
}

} // namespace

FlowImport::FlowImport(FlowSubmission &submission, const ToolRegistry &tools, const OstrelSettings &settings)
    : m_submission(submission), m_tools(tools), m_settings(settings)
{
}

SubmitAnswer FlowImport::importFlow(const QString &package)
{
    const QString unpacked = FileHandler::createTempFolderForFile(u"Import"_s);
    const FileAutoCleaner cleaner(unpacked);
    if (unpacked.isEmpty())
        return fail(u"Can't create a temporary folder"_s);
    // Has three outcomes: no value when the share is silent, false when the file is missing, and
    // true. The first must be ruled out before the value is read.
    const std::optional<bool> isThere = FileHandler::exists(package);
    if (!isThere)
        return fail(u"The share that holds the file does not answer"_s);
    if (!*isThere)
        return fail(u"Invalid flow syntax"_s);
    // Unpacked from there, it would keep all designers waiting when the share falls silent.
    const bool isOnShare = !KnownMounts::mountOf(package).isLocal;
    // A local package is unpacked where it lies. The cleaner below then gets an empty path,
    // because otherwise it would be given the user's own file to remove.
    const QString archive = isOnShare ? FileHandler::getTempFilePath(u"Import.sflow"_s) : package;
    const FileAutoCleaner copyCleaner(isOnShare ? archive : QString());
    if (isOnShare && !FileHandler::fetch(package, archive))
        return fail(u"The file can't be read from its share, or there is no room for a copy"_s);
    if (const ArchiveResult result = ZipHelper::extractFiles(archive, unpacked, {}, largestFlowPackage); !result)
        return fail(result.lacksSpace ? u"There is not enough free disk space"_s : u"Input file is not a valid archive"_s);
    const QString folder = contentOf(unpacked);
    const QFileInfo definition(folder + u"/flow.xml"_s);
    // Packages inside the archive mean that several exports were zipped together, which deserves
    // its own message.
    if (!definition.isFile())
        return fail(QDir(folder).entryList({u"*.sflow"_s}).isEmpty()
                        ? u"Invalid flow syntax"_s
                        : u"The archive holds several flows; unpack it and import them"_s);
    // Checked before Flow::open(), since it is the parsed form that takes up the memory.
    if (definition.size() > largestDefinition)
        return fail(u"The flow definition is too large"_s);
    const auto flow = Flow::open(folder + u"/flow.xml"_s);
    if (!flow)
        return fail(u"Flow definition is not valid XML or doesn't conform to the schema"_s);

    resetHiddenFields(*flow);
    QList<Finding> findings;
    const Manifest manifest = Manifest::read(folder + u"/manifest.xml"_s);
    // From here on files may be left in the property sets, so there must be no return between this
    // line and the check of the answer that calls takeBack().
    PropertySetImport propertySets(folder, manifest, m_settings.values()->propertySets, m_tools, findings);
    propertySets.install(flow->getHeader());
    for (const FlowObject &object : flow->getFlowObjects())
        propertySets.install(object);
    // Repairs come after the installation, when the fields already name their final files.
    // keepWeeksOpen() follows, so it works on the elements as the repair leaves them.
    FlowRepair(*flow, m_tools, findings).run();
    keepWeeksOpen(*flow, manifest);
    const SubmitAnswer answer = m_submission.addImported(flow, findings);
    // Once the flow is taken, its fields name the copied files, so the folders stay. Otherwise
    // nothing uses them, and they would only take up numbers and space.
    if (answer.done)
        log_debug(u"Flow was imported from file: "_s + package, "FlowImport::importFlow");
    else
        propertySets.takeBack();
    logImport(findings, flow->getFlowName(), answer.done);
    return answer;
}
