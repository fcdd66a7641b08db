/*
 * Gives a flow and its elements their folders, in stages that must keep their order. plan() only
 * reads the disk: it picks the names, writes the paths into the flow, remembers them in m_used and
 * collects steps. carryOut() performs the steps and takes them back when one fails; while it
 * renames, the flow's stored file holds a note from which undoRenames() can restore the former
 * places after a kill. removeUnused() then clears away empty folders that the plan didn't use and
 * reports jobs left behind. The functions at the end remove whole folders, or mark those that
 * can't be removed.
 */
#include "server/flows/flow_folders.h"

#include "corekit/files/folder_listing.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/log/log_interface.h"
#include "corekit/log/log_message.h"
#include "corekit/text/name_text.h"
#include "corekit/values/value_document.h"
#include "corekit/xml/xml_node.h"
#include "env/xml_key.h"
#include "platform/files.h"
#include "platform/mounts.h"
#include "platform/paths.h"
#include "server/flows/chosen_folders.h"
#include "server/flows/hidden_fields.h"
#include "server/settings/settings_values.h"

#include <QDir>
#include <QRegularExpression>

#include <ranges>
#include <unistd.h>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

const QString marker = u"this_folder_is_marked_for_deletion.txt"_s; // It marks a removed flow's leftover.
constexpr int longestName = 245;                                    // In bytes. This leaves room for a number such as "#2".

bool isTaken(const QString &folder)
{
    // A marked folder counts as free, because carryOut() removes it before a new flow moves in.
    return QFileInfo::exists(folder) && !isMarkedForDeletion(folder);
}

QString parentOf(const QString &path)
{
    return QFileInfo(path).path();
}

// An element keeps its folder while that has its name, or its name and the number that tells it from a namesake.
bool belongsTo(const QString &folder, const QString &name)
{
    static const QRegularExpression number(u"^#\\d+$"_s);
    const QString file = QFileInfo(folder).fileName();
    // For the name "Print", the folders "Print" and "Print#2" belong to the element, but "Printer"
    // and "Print#2b" don't.
    return file == name || (file.startsWith(name) && number.match(file.mid(name.size())).hasMatch());
}

bool receives(const FlowObject &element)
{
    return element.is(ElementType::MailReceive) || element.is(ElementType::FTPReceive);
}

bool needsList(const FlowObject &element)
{
    return receives(element) || element.leavesOriginals();
}

FlowObjectField hiddenField(FlowObject element, const QString &name)
{
    // The element is passed by value, yet it works as a handle: callers fill the returned field
    // and expect the flow itself to change.
    if (element.hasField(name))
        return element.getField(name);
    FlowObjectField field = element.createField(name);
    field.setProperty(XMLKey::TYPE, u"string"_s);
    field.setProperty(XMLKey::EDITOR, u"hide"_s);
    field.setProperty(XMLKey::DEFAULT, {});
    return field;
}

// An empty folder can be a job, too.
bool isJobOrFile(const FolderEntry &entry)
{
    // A subfolder without a job's prefix is neither, so removeEmptyTree() looks into it instead of
    // stopping there.
    return !entry.isFolder() || !JobName::getPrefix(entry.name).isEmpty();
}

void markForDeletion(const QString &folder, const QByteArray &explanation)
{
    // A failure is just logged. Without the mark, isTaken() goes on treating the folder as
    // somebody's.
    QFile file(folder + '/' + marker);
    if (!file.open(QIODevice::WriteOnly) || file.write(explanation) != explanation.size())
        log_debug(u"Can't mark folder for deletion: "_s + folder, "markForDeletion");
}

bool createOrRename(const QString &from, const QString &to)
{
    if (from.isEmpty())
        return platform::makeClosedFolder(to);
    // The parent must exist before something can be renamed into it.
    return platform::makeClosedFolder(parentOf(to)) && FileManager::instance().renameFolder(from, to);
}

bool putBack(const QString &from, const QString &to)
{
    // When nothing lies at the new place, there is nothing to move back, and that counts as
    // success. So undoRenames() can go through a list of which only a part had been carried out.
    if (QFileInfo::exists(to))
        return FileManager::instance().renameFolder(to, from);
    // A server may have been killed when it had put the folder back, but not yet changed the tickets of the jobs in it.
    FileManager::instance().followRenamedFolder(to, from);
    return true;
}

} // namespace

// The two places in which elements have folders of their own.
struct FlowFolders::Kind
{
    // The subfolder of the flow's folder in which the element folders of this kind lie side by
    // side.
    const char *folder;
    bool (*isNeeded)(const FlowObject &);
    QString (*path)(const FlowObject &);
    // It writes to the flow although the element is const, as fields are handles, too.
    void (*setPath)(const FlowObject &, const QString &);
    const char *cannotCreateRoot;
    const char *cannotCreate;
    const char *cannotRename;

    // Debug texts for a recorded folder that is gone, when the element keeps its name and when it has a new one.
    const char *createdAgain;
    const char *oldOneMissing;
};

// The order matters: planElement() and removeUnused() recognise the first kind by its address in
// this array. Only that kind insists on a name for the element, unfolds hierarchies and has its
// leftover jobs reported.
const FlowFolders::Kind FlowFolders::kinds[2] = {
    {.folder = "automanaged",
     .isNeeded =
         [](const FlowObject &element) {
             // The field's value merely says that the server chooses the folder. The folder itself
             // is recorded in an attribute of the same field.
             return element.keepsJobs() && element.getFieldAsString(XMLKey::PATH) == automanagedValue;
         },
     .path = [](const FlowObject &element) { return element.getField(XMLKey::PATH).getProperty(automanagedPathAttribute); },
     .setPath = [](const FlowObject &element,
                   const QString &path) { element.getField(XMLKey::PATH).setProperty(automanagedPathAttribute, path); },
     .cannotCreateRoot = "Can't create flow automanaged folder",
     .cannotCreate = "Can't create automanaged backing folder",
     .cannotRename = "Can't rename automanaged backing folder",
     .createdAgain = "Automanaged folder does not exist. Creating it again: ",
     .oldOneMissing = "Old automanaged folder does not exist: "},
    {.folder = "internal",
     .isNeeded =
         [](const FlowObject &element) {
             return receives(element) || element.is(ElementType::JobDismantler) || element.is(ElementType::JobAssembler) ||
                    element.leavesOriginals();
         },
     .path = [](const FlowObject &element) { return element.getFieldAsString(internalFolderField); },
     .setPath = [](const FlowObject &element, const QString &path) { hiddenField(element, internalFolderField).setValue(path); },
     .cannotCreateRoot = "Can't create flow HiddenAutomanaged folder",
     .cannotCreate = "Can't create HiddenAutomanaged backing folder",
     .cannotRename = "Can't rename HiddenAutomanaged backing folder",
     .createdAgain = "HiddenAutomanaged folder does not exist. Creating it again: ",
     .oldOneMissing = "Old HiddenAutomanaged folder does not exist: "},
};

// For a new flow stored is null and m_oldBase empty, and much below depends on that. Both flows
// are kept by reference or pointer, so they must outlive this object.
FlowFolders::FlowFolders(Flow &flow, const Flow *stored, const SettingsValues &settings,
                         std::function<bool(const QString &)> isShared)
    : m_flow(flow), m_stored(stored), m_settings(settings), m_isShared(std::move(isShared)),
      m_oldBase(stored ? stored->getFlowBaseFolder(settings.backing) : QString())
{
}

QString FlowFolders::base() const
{
    // This follows the flow's folder name, which planBase() sets. Whatever is planned for elements
    // must therefore come after it.
    return m_flow.getFlowBaseFolder(m_settings.backing);
}

QList<Finding> FlowFolders::plan()
{
    // Without a folder for the flow no place can be planned in it, so the refusal is the whole
    // answer.
    if (!planBase())
        return m_found;
    QList<FlowObject> elements = m_flow.getFlowObjects();
    elements.removeIf([](const FlowObject &object) { return object.isConnection(); });
    // Of two elements with the same folder the older one keeps it.
    std::stable_sort(elements.begin(), elements.end(),
                     [](const FlowObject &a, const FlowObject &b) { return a.getId().toULongLong() < b.getId().toULongLong(); });
    for (const FlowObject &element : elements) {
        for (const Kind &kind : kinds)
            if (kind.isNeeded(element))
                planElement(kind, element);
        if (needsList(element))
            planList(element);
        if (element.keepsJobs() && element.getFieldAsString(XMLKey::PATH).isEmpty())
            m_found.append({.text = u"Folder path is empty"_s, .objectId = element.getId(), .fieldName = u"Path"_s});
    }
    // The list is fetched anew because connections can carry such paths as well. It must come
    // after the planning of all elements, since m_used tells which paths are in use.
    for (const FlowObject &object : m_flow.getFlowObjects())
        resetUnplannedPaths(object);
    return m_found;
}

// Why the flow's folder can't have this name.
std::optional<Finding> FlowFolders::faultOfBase(const QString &name) const
{
    if (name.isEmpty())
        return refusal(u"Flow name is empty; change flow name"_s);
    if (!QFileInfo(m_settings.backing).isDir())
        return refusal(u"Flow base folder does not exist; restart Tidewell to solve the problem"_s);
    if (!QFileInfo(m_settings.problemFiles).isDir())
        return refusal(u"Problem jobs base folder does not exist; restart Tidewell to solve the problem"_s);
    // The flow's own folder is no obstacle to keeping its name.
    const bool hasIt = m_stored && m_stored->getFolderName() == name;
    const QString folder = m_settings.backing + '/' + name;
    if (hasIt || !isTaken(folder))
        return std::nullopt;
    if (m_isShared(folder)) // Its own flow has been removed.
        return refusal(u"Another flow still uses the folder of this name; choose another name"_s);
    return refusal(u"Folder with the same name as flow already exists in Server application data root; remove this folder "
                   "manually or close all applications which may lock this folder"_s);
}

bool FlowFolders::planBase()
{
    const QString flowName = m_flow.getFlowName().trimmed();
    const QString oldName = m_stored ? m_stored->getFolderName() : QString();
    // The folder stays while the flow keeps its name, and also when another flow uses that folder,
    // because a rename would pull it away from under the other one.
    const bool stays = !m_oldBase.isEmpty() && (m_stored->getFlowName() == m_flow.getFlowName() || m_isShared(m_oldBase));
    const QString nameOfFolder = stays ? oldName : sanitizeNameKeepTail(flowName);
    // An empty flow name is passed on even if the old folder could stay, so that faultOfBase()
    // refuses it.
    const QString name = flowName.isEmpty() ? QString() : nameOfFolder;
    if (const auto fault = faultOfBase(name)) {
        m_found.append(*fault);
        return false;
    }
    const QString folder = m_settings.backing + '/' + name;
    const QString problems = m_settings.problemFiles + '/' + name;
    const Finding cannotCreate = refusal(u"Can not create flow base folder; restart Tidewell to solve the problem"_s);
    const Finding cannotRename = refusal(u"Can not rename flow base folder; close all applications which may lock this folder"_s);
    // From here on base() gives the new place, while m_oldBase still tells where the folders lie
    // on disk.
    m_flow.setFolderName(name);
    const QString oldProblems = m_stored ? m_stored->getFlowBaseFolder(m_settings.problemFiles) : QString();
    if (!oldName.isEmpty() && name != oldName) {
        m_flow.updatePath(m_oldBase, folder);
        if (QFileInfo::exists(m_oldBase))
            rename(m_oldBase, folder, cannotRename);
        if (!QFileInfo::exists(oldProblems))
            log_debug(u"Old folder for problem files does not exist: "_s + oldProblems, "FlowFolders::planBase");
        else if (!isTaken(problems))
            rename(oldProblems, problems, cannotRename);
    } else if (name == oldName && !QFileInfo::exists(folder)) {
        log_debug(u"Base folder does not exist. Creating it again: "_s + folder, "FlowFolders::planBase");
    }
    // These steps are added after a rename, too. carryOut() passes over a folder that exists by
    // then, so they take effect only where nothing was there to rename.
    create(folder, cannotCreate);
    create(problems, cannotCreate);
    return true;
}

void FlowFolders::planElement(const Kind &kind, const FlowObject &element)
{
    const QString id = element.getId();
    const QString name = element.getName().trimmed();
    // The other kind does without a name and uses "[EmptyName]" below.
    if (name.isEmpty() && &kind == &kinds[0]) {
        m_found.append({.text = u"Folder name is empty"_s, .objectId = id, .fieldName = u"Name"_s});
        return;
    }
    const QString root = base() + '/' + kind.folder;
    const QString wanted = name.isEmpty() ? u"[EmptyName]"_s : shortenName(sanitizeNameKeepTail(name), longestName);
    const QString recorded = recordedFolder(kind, element);
    const bool isRenamed = !m_stored || m_stored->getFlowObject(id).getName() != element.getName();
    // After a new name for the element, the folder stays only if its own name still fits or
    // another flow uses it. When "Out" becomes "Print", the folder "Out#1" gives way to "Print",
    // or to "Print#1" if that is taken.
    const bool stays = !recorded.isEmpty() && (!isRenamed || belongsTo(recorded, wanted) || m_isShared(recorded));
    const QString folder = stays ? recorded : freeFolder(root, wanted);
    create(root, {.text = kind.cannotCreateRoot});
    // The flow's own folder is renamed first, if at all.
    const bool isThere = !recorded.isEmpty() && QFileInfo::exists(m_oldBase + recorded.mid(base().size()));
    // The recorded path already has the flow's new folder in it, but the disk still has the old
    // one, so isThere was looked up below m_oldBase. With a flow folder renamed from F to G,
    // "G/internal/In" is looked for as "F/internal/In".
    if (!recorded.isEmpty() && !isThere)
        log_debug((stays ? kind.createdAgain : kind.oldOneMissing) + recorded, "FlowFolders::planElement");
    // The source is given below the new base, which is right by the time the step runs, as the
    // flow's folder is moved by an earlier step. A folder that stays gets a create step, which
    // does nothing unless the folder is gone.
    if (!stays && isThere)
        rename(recorded, folder, {.text = kind.cannotRename, .objectId = id, .fieldName = u"Path"_s});
    else
        create(folder, {.text = kind.cannotCreate, .objectId = id, .fieldName = u"Path"_s});
    // This must happen before the next element is planned: recordedFolder() and freeFolder() rely
    // on it to keep two elements from getting the same folder.
    m_used.insert(folder);
    kind.setPath(element, folder);
    if (&kind == &kinds[0] && element.is(ElementType::SubmitHierarchy))
        planHierarchy(element, folder);
}

// The folder that the element has, as it will be named when the flow's folder has its new name. Empty when there is none: it lies
// outside this flow, or is that of an older element, since copies and imports get folders of their own.
QString FlowFolders::recordedFolder(const Kind &kind, const FlowObject &element) const
{
    const FlowObject known = m_stored ? m_stored->getFlowObject(element.getId()) : FlowObject();
    // An id that now stands for another type of element is not the same element, so the stored
    // record doesn't count for it.
    const bool isKnown = !known.isNull() && known.getType() == element.getType();
    // For a known element the stored flow's record wins over whatever path the submitted flow
    // brings along.
    const QString path = QDir::cleanPath(isKnown ? kind.path(known) : kind.path(element));
    const QString place = isKnown ? m_oldBase : base();
    // Only a direct child of this kind's folder is accepted, so a path to anywhere else is
    // dropped. A flow that isn't stored yet has no folders of its own, whatever it claims.
    if (!m_stored || parentOf(path) != place + '/' + kind.folder)
        return {};
    const QString folder = base() + path.mid(place.size());
    return m_used.contains(folder) ? QString() : folder;
}

QString FlowFolders::freeFolder(const QString &root, const QString &name)
{
    // Folders below the old base will come along when the flow's folder is renamed, so their names
    // are taken in the new one as well.
    const QString oldRoot = m_oldBase + root.mid(base().size());
    const auto isTakenHere = [&](const QString &file) {
        return m_used.contains(root + file) || QFileInfo::exists(root + file) ||
               (!m_oldBase.isEmpty() && QFileInfo::exists(oldRoot + file));
    };
    // The reference keeps the count for the next namesake. Number 0 means no suffix: if "In" and
    // "In#1" are taken, the result is "In#2", and the next element called "In" starts its search
    // there.
    int &number = m_namesakes[root + '/' + name]; // Lower numbers are known to be taken.
    const auto file = [&] { return '/' + name + (number ? '#' + QString::number(number) : QString()); };
    while (isTakenHere(file()))
        ++number;
    return root + file();
}

// An imported submit hierarchy brings the tree of its subfolders along.
void FlowFolders::planHierarchy(const FlowObject &element, const QString &folder)
{
    FlowObjectField field = element.getField(XMLKey::SUBFOLDERSHIERARCHY);
    if (field.getValue().isEmpty())
        return;
    const auto tree = XmlNode::parse(field.getValue().toUtf8());
    // The tree is used up by one submit. The field is emptied before the document is checked, so a
    // bad one doesn't come back either.
    field.setValue({});
    if (!tree || tree->name != u"HierarchyDocument") {
        log_assert(u"The file is not valid"_s, "FlowFolders::planHierarchy");
        return;
    }
    const std::function<void(const XmlNode &, const QString &)> addFolders = [&](const XmlNode &node, const QString &parent) {
        for (const XmlNode &item : node.children)
            if (const QString child = FileHandler::childPath(parent, item.attribute(u"Name"_s)); !child.isEmpty()) {
                // A parent's step comes before those of its children. So carryOut() creates from
                // the top down, and takeBack(), which goes in reverse, finds the inner folders
                // first. An item for which childPath() gives nothing is left out with all that is
                // below it.
                create(child, {.text = kinds[0].cannotCreate, .objectId = element.getId(), .fieldName = u"Path"_s});
                addFolders(item, child);
            }
    };
    addFolders(*tree, folder);
}

// The list of originals already taken belongs to one element.
void FlowFolders::planList(const FlowObject &element)
{
    const FlowObject known = m_stored ? m_stored->getFlowObject(element.getId()) : FlowObject();
    FlowObjectField field = hiddenField(element, originalsListField);
    // A list in the stored flow goes before the one that the element brings along.
    const QString kept = originalsListOf(known.hasField(originalsListField) ? known : element, m_settings);
    QString folder = parentOf(kept);
    // A copied element brings the list of its original. The first of the two to be planned keeps
    // it, the other gets a new one.
    if (kept.isEmpty() || m_used.contains(folder)) {
        int n = 1;
        // Folders planned in this round aren't on disk yet, so m_used has to be asked as well.
        do
            folder = m_settings.propertySets + '/' + QString::number(n++);
        while (QFileInfo::exists(folder) || m_used.contains(folder));
    }
    create(folder, {.text = u"Can't create folder for the Property Set"_s});
    m_used.insert(folder);
    field.setOpaque();
    field.setValue(folder + u'/' + originalsListName);
}

// An object that needs no folder or list at present keeps what the server has given it earlier, and nothing else.
void FlowFolders::resetUnplannedPaths(const FlowObject &object)
{
    for (const Kind &kind : kinds) {
        // Being in m_used is not enough: a connection, or an element that needs no such folder,
        // may carry a path that belongs to another element.
        const bool isPlanned = m_used.contains(kind.path(object)) && !object.isConnection() && kind.isNeeded(object);
        if (!isPlanned && !kind.path(object).isEmpty())
            kind.setPath(object, recordedFolder(kind, object));
    }
    if (object.hasField(originalsListField) && (object.isConnection() || !needsList(object))) {
        const FlowObject known = m_stored ? m_stored->getFlowObject(object.getId()) : FlowObject();
        object.getField(originalsListField).setValue(originalsListOf(known, m_settings));
    }
}

void FlowFolders::create(const QString &folder, const Finding &failure)
{
    // An empty source is what tells a creation from a rename in carryOut(), createOrRename() and
    // takeBack().
    m_steps.append({.from = {}, .to = folder, .failure = failure});
}

void FlowFolders::rename(const QString &from, const QString &to, const Finding &failure)
{
    m_steps.append({.from = from, .to = to, .failure = failure});
}

bool FlowFolders::carryOut()
{
    QList<Step> renames = m_steps;
    renames.removeIf([](const Step &step) { return step.from.isEmpty(); });
    // The note must be on disk before the first folder moves. noteRenames() may rely on m_stored,
    // since a rename is planned only for a flow that is stored.
    m_isNoted = !renames.isEmpty() && noteRenames(renames);
    // Without the note a kill halfway couldn't be undone, so nothing is begun. There is nothing to
    // take back yet.
    if (!renames.isEmpty() && !m_isNoted) {
        m_failed = renames.first().failure;
        return false;
    }
    // Only in a new place can there be a leftover. In a folder of this flow the mark has come along with rescued jobs.
    if (base() != m_oldBase)
        for (const QString &folder : {base(), m_flow.getFlowBaseFolder(m_settings.problemFiles)})
            if (isMarkedForDeletion(folder))
                removeMarkedFolder(folder);
    for (const Step &step : m_steps) {
        // A folder that was there before doesn't get into m_done, so takeBack() won't remove it.
        if (step.from.isEmpty() && QFileInfo(step.to).isDir())
            continue;
        if (!createOrRename(step.from, step.to)) {
            m_failed = step.failure;
            takeBack();
            return false;
        }
        // The latest step goes to the front, which lets takeBack() undo them in reverse. The step
        // that failed is not among them.
        m_done.prepend(step);
    }
    return true;
}

Finding FlowFolders::failure() const
{
    return m_failed;
}

void FlowFolders::takeBack()
{
    bool isBack = true;
    for (const Step &step : std::as_const(m_done))
        if (step.from.isEmpty())
            QDir().rmdir(step.to); // This succeeds only while the folder is empty.
        else
            isBack &= putBack(step.from, step.to);
    // Saving the stored flow replaces the file that has the note. If some folder isn't back, the
    // note stays for undoRenames().
    if (m_isNoted && isBack && !m_stored->save(m_settings.flows + '/' + m_stored->getFileName()))
        log_assert(u"Failed save file: "_s + m_stored->getFileName(), "FlowFolders::takeBack");
    m_done.clear();
}

// The flow's present file says from where to where, so that a start after a kill finds all folders and jobs again.
bool FlowFolders::noteRenames(const QList<Step> &renames) const
{
    QStringList paths;
    // One flat list of pairs: from, to, from, to.
    for (const Step &step : renames)
        paths << step.from << step.to;
    // The note goes into a copy, so m_stored stays without it and takeBack() can save it as it
    // was.
    const auto noted = m_stored->clone();
    noted->getHeader().createField(renamesField).setValue(XMLValueProcessor::generateXMLValue(u"stringlist"_s, paths));
    return std::as_const(*noted).save(m_settings.flows + '/' + m_stored->getFileName());
}

// Jobs stay where they are when their element is removed, or when its user chooses another folder for it. The designer no longer
// shows that folder, so the log names it.
void FlowFolders::reportJobsIn(const QString &folder, const FlowObject &owner) const
{
    const bool areTaken = formerFolderOf(owner) == folder; // When the flow starts.
    if (areTaken)
        return;
    QString text = u"Folder '%1' still holds jobs of an element that has been removed"_s;
    if (!owner.isNull())
        text = u"Folder '%1' still holds jobs of this element, which has another folder now"_s;
    else if (m_isShared(folder))
        text = u"Another flow takes its jobs from folder '%1', but the element that filled it has been removed"_s;
    Logging::instance().log(
        {.type = LogType::Warning, .text = text, .argument = folder, .flow = m_flow.getFlowName(), .element = owner.getName()});
}

// A folder that its user had chosen is not emptied any more: it may have been the wrong one.
void FlowFolders::reportFilesLeftBy(const FlowObject &before) const
{
    const bool wasChosen = before.getFieldAsString(XMLKey::PATH) != automanagedValue;
    if (!wasChosen || !takesItsFiles(before))
        return;
    const QString folder = before.getFolderPath();
    // Files aren't left behind if another flow or any element of this one still uses the folder.
    const bool isUsed = m_isShared(folder) || std::ranges::count(m_flow.getFlowObjects(), folder, &FlowObject::getFolderPath) > 0;
    // Reachability is asked first, so that a folder that doesn't answer isn't listed.
    if (!isUsed && FileHandler::isReachable(folder) && !namesIn(folder, Names::OfVisible).isEmpty())
        reportJobsIn(folder, m_flow.getFlowObject(before.getId()));
}

void FlowFolders::reportAbandonedFiles() const
{
    // A new flow has no former elements and so nothing to report.
    for (const FlowObject &before : m_stored ? m_stored->getFlowObjects() : QList<FlowObject>())
        reportFilesLeftBy(before);
}

void FlowFolders::removeUnused()
{
    const QList<FlowObject> elements = m_flow.getFlowObjects();
    reportAbandonedFiles();
    for (const Kind &kind : kinds) {
        const QString root = base() + '/' + kind.folder;
        for (const QString &name : namesIn(root, Names::OfVisibleFolders)) {
            const QString folder = root + '/' + name;
            // This needs the results of plan(): with an empty m_used, each folder here would look
            // unused.
            if (m_used.contains(folder))
                continue;
            // This deletes nothing if a file or a job lies anywhere in the folder, so it can be
            // tried without a look inside.
            if (!m_isShared(folder))
                removeEmptyTree(folder);
            // An element that has a chosen folder now may still have this one on record, as
            // resetUnplannedPaths() keeps it. Then the message can name the element.
            const auto owner = std::ranges::find(elements, folder, kind.path);
            // What still exists after the attempt above holds something or is shared.
            if (&kind == &kinds[0] && QFileInfo::exists(folder))
                reportJobsIn(folder, owner == elements.end() ? FlowObject() : *owner);
        }
    }
}

bool undoRenames(Flow &flow)
{
    const FlowObjectField note = flow.getHeader().getField(renamesField);
    // False means that the flow object is unchanged, be it for lack of a note or because a folder
    // couldn't be put back. True means that the note has been taken out in memory.
    if (note.isNull())
        return false;
    const QStringList paths = XMLValueProcessor(note.getValue()).values();
    // The pairs are undone from the last to the first, since later renames happened inside the
    // flow's folder after it had moved. With four paths, i is 2 and then 0; with none it starts at
    // -2 and the loop is skipped.
    for (qsizetype i = paths.size() - 2; i >= 0; i -= 2) {
        if (putBack(paths[i], paths[i + 1]))
            continue;
        // The note stays, so the next start tries again.
        log_assert(u"Can't rename folder: "_s + paths[i + 1], "undoRenames");
        return false;
    }
    flow.getHeader().removeField(renamesField);
    return true;
}

// Each leaves its place in one step: a kill while files are deleted leaves nothing there that would hinder a new flow.
void removeFoldersOfFlow(const QStringList &folders, FileAutoCleaner &cleaner)
{
    const QString aside = FileHandler::createTempFolderForFile(u"Removed"_s);
    cleaner.add(aside);
    int number = 0;
    const auto putAside = [&](const QString &folder) {
        // Numbers keep apart folders that have the same name in different places.
        const QString target = aside + '/' + QString::number(++number);
        // What somebody has mounted there stays in its place.
        const bool holdsMounts = !platform::mountPointsBelow(FileHandler::canonicalPath(folder)).isEmpty();
        return !aside.isEmpty() && !holdsMounts && platform::moveWithoutReplacing(folder, target) == platform::MoveResult::Moved;
    };
    // The order is from best to last resort: move aside, delete on the spot, and mark what could
    // be neither moved nor deleted.
    for (const QString &folder : folders)
        if (!folder.isEmpty() && QFileInfo::exists(folder) && !putAside(folder) && !FileHandler::removeFolder(folder)) {
            log_debug(u"Failed to remove flow base folder"_s, "removeFoldersOfFlow");
            markForDeletion(folder,
                            "This folder is marked for deletion by Tidewell. You may manually delete it otherwise Tidewell "
                            "will remove it as soon as it is unlocked");
        }
}

void removeEmptyTree(const QString &folder)
{
    if (!entryAt(folder).isFolder())
        return;
    std::vector<std::filesystem::path> folders{diskPath(folder)};
    // The list grows while it is read, hence an index and not an iterator. Parents come before
    // their subfolders.
    for (size_t next = 0; next < folders.size(); ++next) {
        const auto entries = listFolder(folders[next]);
        // One file, job or unreadable folder anywhere ends it all before anything has been
        // deleted.
        if (!entries || std::ranges::any_of(*entries, isJobOrFile))
            return;
        std::ranges::transform(*entries, std::back_inserter(folders), &FolderEntry::path);
    }
    // Going backwards removes subfolders before their parents. If a file has arrived since the
    // listing, rmdir fails for its folder and for those above it, so the file is kept.
    for (const std::filesystem::path &emptied : folders | std::views::reverse)
        ::rmdir(emptied.c_str());
}

bool isMarkedForDeletion(const QString &folder)
{
    return QFileInfo::exists(folder + '/' + marker);
}

void removeMarkedFolder(const QString &folder)
{
    // A removal that fails halfway may have deleted the mark along with other files. It is then
    // written again, or the remains would count as a folder in use.
    if (!FileHandler::removeFolder(folder) && !isMarkedForDeletion(folder))
        markForDeletion(folder,
                        "This folder is marked for deletion by Tidewell. You may manually delete it otherwise Tidewell will "
                        "remove it as soon as folder is unlocked");
}
