#include "server/flows/flow_submission.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/moved_data.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/ijt_queue.h"
#include "corekit/jobs/leave_originals_list.h"
#include "corekit/jobs/ticket_store.h"
#include "corekit/log/log_interface.h"
#include "corekit/problems/element_problems.h"
#include "corekit/text/name_text.h"
#include "corekit/tickets/count_manager.h"
#include "corekit/users/user_db.h"
#include "corekit/xml/xml_node.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "server/elements/flow_element_adaptor.h"
#include "server/flows/chosen_folders.h"
#include "server/flows/endless_loops.h"
#include "server/flows/flow_folders.h"
#include "server/flows/flow_registry.h"
#include "server/flows/hidden_fields.h"
#include "server/settings/ostrel_settings.h"
#include "server/tools/tool_registry.h"

#include <QDir>

using namespace Qt::StringLiterals;
using namespace ZECore;

constexpr int longestNameInBytes = 255;

// One definition on its way into the registry.
struct FlowSubmission::Call
{
    std::shared_ptr<Flow> flow;

    // The present definition, or null for a new flow.
    FlowPtr stored;

    QList<Finding> findings;

    // When set, any finding refuses the flow, not only one about the whole flow.
    bool isStrict = true;

    // The flow is a copy of the stored one. It is only written when one of its paths had to be changed.
    bool isRestoring = false;

    Progress progress = {};
    QString errorText = u"Flow validation error: %1"_s;

    // The text as it was submitted, if the flow came as text.
    QString before = {};

    // The version with which the designer has compared its own. Programs of others name none, and replace any.
    QByteArray replaced = {};

    bool hasNewName() const { return !stored || stored->getFlowName() != flow->getFlowName(); }

    void tell(const char *step) const
    {
        if (progress)
            progress(step);
    }
};

namespace {

SubmitAnswer refuse(const QString &flowXml, const QString &text)
{
    return {.outputFlowXml = flowXml, .resultXml = findingsXml({refusal(text)}, {})};
}

void logFindings(const QString &text, const Flow &flow, const QList<Finding> &findings)
{
    for (const Finding &finding : findings)
        Logging::instance().log({.type = LogType::Error,
                                 .text = text,
                                 .argument = filledIn(finding),
                                 .flow = flow.getFlowName(),
                                 .element = flow.getFlowObject(finding.objectId).getName()});
}

bool isAbort(const Finding &finding)
{
    return finding.kind == XMLKey::ABORT;
}

std::shared_ptr<Flow> parse(const QString &flowXml)
{
    const auto flow = Flow::openFromString(flowXml);
    if (!flow || flow->getId().toULongLong() == 0)
        return nullptr;
    resetHiddenFields(*flow);
    return flow;
}

// A flow that took the id of a deleted one would be open to the remote users of that flow, and would send on the jobs that it has
// left in folders of its user's choice, perhaps to another customer. Only a new version of it, which has its name, may do so.
QStringList takenFlowIds(const FlowRegistry &flows, const QString &name = {})
{
    QSet<QString> idsOfJobs;
    for (const IJT &ticket : TicketStore::instance().all())
        if (ticket.getFlowName() != name)
            idsOfJobs.insert(ticket.getFlowId());
    return flows.getFlowIdList() + UserDBManager::instance().getFlowIdsWithRights() + idsOfJobs.values();
}

QString newFileName(const QDir &folder)
{
    int n = 1;
    while (folder.exists(u"Flow_"_s + QString::number(n) + u".xml"_s))
        ++n;
    return u"Flow_"_s + QString::number(n) + u".xml"_s;
}

QString folderNameOf(const QString &flowName)
{
    return sanitizeNameKeepTail(flowName.trimmed());
}

// The place in which the server keeps jobs for the element.
QString keptFolder(const FlowObject &element)
{
    const QString folder = element.getField(XMLKey::PATH).getProperty(automanagedPathAttribute);
    return folder.isEmpty() ? element.getFieldAsString(internalFolderField) : folder;
}

// True when the object has the id of another one, or of an element that is gone.
bool hasForeignId(const FlowObject &object, const Flow &stored)
{
    const FlowObject known = stored.getFlowObject(object.getId());
    if (!known.isNull())
        return !object.isVersionOf(known) || (!object.isConnection() && object.getType() != known.getType());
    // An element that was removed and has come back names its folder.
    return !object.isConnection() && keptFolder(object).isEmpty() && object.getFieldAsString(XMLKey::PATH) == automanagedValue &&
           object.getId().toULongLong() <= stored.getHeader().getFieldAsString(XMLKey::LASTOBJID).toULongLong();
}

// Two designers who change a flow at the same time give the same ids to what they add. The jobs of the stored element or
// connection, and the rights of its remote users, must not pass to the other one.
void separateNewObjects(Flow &flow, const Flow &stored)
{
    QList<FlowObject> newcomers = flow.getFlowObjects();
    newcomers.removeIf([&](const FlowObject &object) { return !hasForeignId(object, stored); });
    if (newcomers.isEmpty())
        return;
    quint64 last = 0;
    for (const Flow *each : {static_cast<const Flow *>(&flow), &stored}) {
        last = std::max(last, each->getHeader().getFieldAsString(XMLKey::LASTOBJID).toULongLong());
        for (const FlowObject &object : each->getFlowObjects())
            last = std::max(last, object.getId().toULongLong());
    }
    for (FlowObject &object : newcomers) {
        const QString id = object.getId();
        const QString ownId = QString::number(++last);
        for (FlowObject connection : flow.getOutgoingConnections(id))
            connection.setSourceId(ownId);
        for (FlowObject connection : flow.getIncomingConnections(id))
            connection.setDestinationId(ownId);
        object.setProperty(XMLKey::ID_, ownId);
    }
    flow.getHeader().createField(XMLKey::LASTOBJID).setValue(QString::number(last));
}

// An element whose list names another place than its own begins a new one, and takes all originals again.
bool moveOriginalsLists(const Flow &before, const Flow &moved, const SettingsValues &settings)
{
    bool areMoved = true;
    for (const FlowObject &element : moved.getFlowObjects()) {
        const QString from = before.getFlowObject(element.getId()).getFolderPath();
        const QString to = element.getFolderPath();
        const QString file = originalsListOf(element, settings);
        const auto list = from == to || file.isEmpty() ? nullptr : LeaveOriginalsList::open(file);
        if (list && QDir::cleanPath(list->getBackingFolderPath()) == QDir::cleanPath(from))
            areMoved &= list->moveTo(to);
    }
    return areMoved;
}

} // namespace

FlowSubmission::FlowSubmission(FlowRegistry &flows, const ToolRegistry &tools, const ElementQuestions &questions,
                               const OstrelSettings &settings, IJTQueue &queue)
    : m_flows(flows), m_tools(tools), m_questions(questions), m_settings(settings), m_queue(queue)
{
}

SubmitAnswer FlowSubmission::submitFlow(const QString &flowXml, bool validate, const Progress &progress)
{
    Call call{.flow = parse(flowXml), .isStrict = validate, .progress = progress, .before = flowXml};
    if (!call.flow)
        return refuse(flowXml, u"Invalid flow syntax"_s);
    call.replaced = call.flow->takeReplacedVersion();
    call.tell("checking flow state");
    const QString id = call.flow->getId();
    const Lease reservation = m_flows.reserve(id);
    call.stored = m_flows.getFlow(id);
    if (call.stored && !reservation)
        return refuse(flowXml, u"Flow is running; stop the flow before submitting"_s);
    if (validate) {
        call.tell("validating flow id");
        call.findings = check(*call.flow, progress);
    }
    std::lock_guard lock(m_changes);
    return answer(call, store(call));
}

SubmitAnswer FlowSubmission::renameFlow(const QString &flowXml)
{
    Call call{.flow = parse(flowXml), .errorText = u"Error while renaming flow: %1"_s, .before = flowXml};
    if (!call.flow)
        return refuse(flowXml, u"Invalid flow syntax"_s);
    call.replaced = call.flow->takeReplacedVersion();
    const Lease reservation = m_flows.reserve(call.flow->getId());
    call.stored = m_flows.getFlow(call.flow->getId());
    if (!call.stored && call.replaced.isEmpty()) // It has only been drawn so far.
        return {.done = true, .outputFlowXml = flowXml};
    if (call.stored && !reservation)
        return refuse(flowXml, u"Flow is running; stop the flow before renaming"_s);
    std::lock_guard lock(m_changes);
    return answer(call, store(call));
}

SubmitAnswer FlowSubmission::addImported(std::shared_ptr<Flow> flow, QList<Finding> &findings)
{
    std::lock_guard lock(m_changes);
    chooseIdAndName(*flow, findings);
    flow->removeFolderName();
    Call call{.flow = std::move(flow), .isStrict = false};
    const bool isDone = store(call);
    findings = call.findings + findings;
    SubmitAnswer result = answer(call, isDone);
    result.resultXml = findingsXml(findings, call.flow->getId());
    return result;
}

QList<Finding> FlowSubmission::check(const Flow &submitted, const Progress &progress) const
{
    const auto values = m_settings.values();
    // A script that hangs may outlive this call.
    const FlowPtr snapshot = submitted.clone()->freeze();
    const Flow &flow = *snapshot;
    FlowValidator validator(flow, m_tools, m_questions, values->mail, progress);
    if (validator.hasDuplicateIds())
        return {{.text = u"Flow definition is corrupt: several flow objects have the same internal ID"_s}};
    if (progress)
        progress(u"validating flow"_s);
    if (validator.validate())
        Logging::instance().log({.type = LogType::Info,
                                 .text = u"Flow '%1' was successfully validated"_s,
                                 .argument = flow.getFlowName(),
                                 .flow = flow.getFlowName()});
    return validator.findings() + findUnreachableFolders(flow) + findFoldersWithOurData(flow, *values) +
           findFoldersOfPeople(flow) + findEndlessLoops(flow);
}

bool FlowSubmission::restoreFolders(const QString &id)
{
    const Lease reservation = m_flows.reserve(id);
    const std::lock_guard lock(m_changes);
    const FlowPtr stored = m_flows.getFlow(id);
    if (!stored || !reservation)
        return stored != nullptr;
    Call call{.flow = stored->clone(), .stored = stored, .isRestoring = true};
    return store(call);
}

SubmitAnswer FlowSubmission::answer(const Call &call, bool isDone)
{
    return {.done = isDone,
            .outputFlowXml = isDone || call.before.isEmpty() ? call.flow->toXmlString() : call.before,
            .resultXml = isDone ? QString() : findingsXml(call.findings, call.flow->getId())};
}

// What is in the way of the flow, whatever its elements are like: the server, another designer, or another flow.
std::optional<Finding> FlowSubmission::findObstacle(const Call &call) const
{
    const QString id = call.flow->getId();
    if (!call.stored && m_flows.getFlow(id))
        return refusal(u"Failed to add flow; internal server error"_s);
    if (!TicketStore::instance().isOpen())
        return refusal(u"The server is being stopped"_s);
    if (!call.replaced.isEmpty() && !call.stored)
        return refusal(u"Another designer has deleted this flow"_s);
    if (!call.replaced.isEmpty() && call.replaced != call.stored->version())
        return refusal(u"Another designer has just changed this flow, too; try again to choose a version"_s);
    // Different names can give the same folder, and the other flow's jobs lie there.
    const QString name = call.flow->getFlowName();
    const FlowPtr other = call.hasNewName() ? findNamesake(id, name) : nullptr;
    if (!other)
        return std::nullopt;
    const bool hasItsName = folderNameOf(other->getFlowName()) == folderNameOf(name);
    return refusal(hasItsName ? u"Flow with name '%1' already exists"_s : u"Flow '%1' still uses the folder of this name"_s,
                   {other->getFlowName()});
}

// The lock is held. After a refusal the call's findings say why.
bool FlowSubmission::store(Call &call)
{
    Flow &flow = *call.flow;
    const auto refuse = [&](const QList<Finding> &reasons) {
        call.findings = reasons;
        logFindings(call.errorText, flow, reasons);
        return false;
    };
    if (call.stored) // A connection may have been held or released while the flow was checked.
        call.stored = m_flows.getFlow(flow.getId());
    if (const auto obstacle = findObstacle(call))
        return refuse({*obstacle});
    if (call.hasNewName())
        (void)makeRoomFor(flow.getFlowName()); // FlowFolders refuses the name when its folder is still in the way.
    if (call.stored)
        separateNewObjects(flow, *call.stored);
    separateLists(flow);
    addMissingProperties(flow); // A designer may have drawn it before the package was updated.
    const auto isShared = [&](const QString &folder) { return m_flows.isFolderOfOtherFlow(folder, flow.getId()); };
    // The folders are planned and made with the preferences as they are now, whoever saves others meanwhile.
    const auto settings = m_settings.values();
    FlowFolders folders(flow, call.stored.get(), *settings, isShared);
    const QList<Finding> findings = folders.plan() + call.findings;
    if (call.isStrict ? !findings.isEmpty() : std::any_of(findings.begin(), findings.end(), isAbort))
        return refuse(findings);
    call.tell("create flow base folder");
    call.tell("creating automanaged folders");
    if (!folders.carryOut())
        return refuse({folders.failure()});
    call.tell("saving flow to file");
    const bool isUnchanged = call.isRestoring && flow.toXmlString() == call.stored->toXmlString();
    if (!isUnchanged && !save(flow, call.stored.get())) {
        folders.takeBack();
        return refuse({refusal(u"Failed to add flow; internal server error"_s)});
    }
    folders.removeUnused();
    m_promisedIds.remove(flow.getId());
    return true;
}

bool FlowSubmission::save(const Flow &flow, const Flow *stored)
{
    const QDir folder(m_settings.values()->flows);
    const QString path = folder.filePath(stored ? stored->getFileName() : newFileName(folder));
    const auto saved = flow.save(path) ? Flow::open(path) : nullptr;
    if (saved)
        m_flows.put(saved->freeze());
    else
        Logging::instance().log(LogType::Error, u"Flow file '%1' can't be written"_s, path);
    return saved != nullptr;
}

static bool addMissingFields(FlowObject object, const FlowObject &definition)
{
    bool isChanged = false;
    for (const FlowObjectField &field : definition.getFields()) {
        if (object.hasField(field.getName()))
            continue;
        object.addField(field);
        isChanged = true;
    }
    return isChanged;
}

bool FlowSubmission::addMissingProperties(Flow &flow) const
{
    const FlowStaticInfoManager &definitions = FlowStaticInfoManager::instance();
    bool isChanged = false;
    for (const FlowObject &element : flow.getFlowObjects()) {
        if (!dynamic_cast<const FlowElementAdaptor *>(m_tools.findPlugin(element.getType())))
            continue;
        isChanged = addMissingFields(element, definitions.getStaticObject(element.getType())) || isChanged;
        for (const FlowObject &connection : flow.getOutgoingConnections(element.getId())) {
            const FlowObject definition = definitions.getStaticConnection(element.getType(), connection.getType());
            isChanged = addMissingFields(connection, definition) || isChanged;
        }
    }
    return isChanged;
}

void FlowSubmission::addDeclaredProperties()
{
    const std::lock_guard lock(m_changes);
    for (const QString &id : m_flows.getFlowIdList()) {
        const FlowPtr present = m_flows.getFlow(id);
        const auto updated = present->clone();
        if (addMissingProperties(*updated) && !save(*updated, present.get()))
            m_flows.put(updated->freeze());
    }
}

// Copies made outside the designer still name the lists of the flow that they were copied from.
void FlowSubmission::separateLists(Flow &flow) const
{
    QSet<QString> taken;
    for (const QString &id : m_flows.getFlowIdList())
        if (const FlowPtr other = m_flows.getFlow(id); other && id != flow.getId())
            for (const FlowObject &object : other->getFlowObjects())
                taken.insert(QDir::cleanPath(object.getFieldAsString(originalsListField)));
    for (const FlowObject &object : flow.getFlowObjects())
        if (const QString list = object.getFieldAsString(originalsListField);
            !list.isEmpty() && taken.contains(QDir::cleanPath(list)))
            object.getField(originalsListField).setValue({});
}

// Another flow that has this name, or whose folder has it still.
FlowPtr FlowSubmission::findNamesake(const QString &id, const QString &name) const
{
    const QString folder = folderNameOf(name);
    for (const QString &otherId : m_flows.getFlowIdList())
        if (const FlowPtr other = m_flows.getFlow(otherId);
            other && otherId != id && !folder.isEmpty() &&
            (other->getFolderName() == folder || folderNameOf(other->getFlowName()) == folder))
            return other;
    return nullptr;
}

// A removed flow has left its folder when another one took jobs from there. An empty one that nobody uses any more goes now;
// false when it has to stay, perhaps for a flow whose file has not been read yet.
bool FlowSubmission::makeRoomFor(const QString &flowName) const
{
    const QString name = folderNameOf(flowName);
    const QString folder = m_settings.values()->backing + '/' + name;
    if (name.isEmpty())
        return true;
    if (!m_flows.isFolderOfElement(folder) && m_flows.unreadFiles().isEmpty())
        removeEmptyTree(folder);
    return !QFileInfo::exists(folder) || isMarkedForDeletion(folder);
}

void FlowSubmission::chooseIdAndName(Flow &flow, QList<Finding> &findings) const
{
    quint64 id = std::max(flow.getId().toULongLong(), 1ull);
    QStringList takenIds = takenFlowIds(m_flows, flow.getFlowName());
    if (!m_flows.unreadFiles().isEmpty()) { // One of them may be this flow, and will come back with its id.
        takenIds << QString::number(id);
        id = CountManager::instance().getNextFlowId(takenIds);
    }
    while (takenIds.contains(QString::number(id)) || m_promisedIds.contains(QString::number(id)))
        ++id;
    flow.setId(QString::number(id));
    const QString name = flow.getFlowName();
    QString free = name;
    for (int n = 1; findNamesake(flow.getId(), free) || !makeRoomFor(free); ++n) {
        const QString number = u" ("_s + QString::number(n) + ')';
        // The name of its folder would lose a number that no longer fits.
        free = shortenName(name, longestNameInBytes - int(number.size())) + number;
    }
    if (free == name)
        return;
    flow.setFlowName(free);
    const bool hasNamesake = findNamesake(flow.getId(), name) != nullptr;
    findings.prepend(
        {.text = hasNamesake ? u"Flow with name '%1' already exists"_s
                             : u"A removed flow named '%1' has left its folder: it holds files, or another flow takes its jobs "
                               "from there"_s,
         .arguments = {name},
         .kind = XMLKey::ALERT});
}

bool FlowSubmission::removeFlow(const QString &id)
{
    // Deleting may take long, so it happens after the lock is released.
    FileAutoCleaner files;
    const Lease reservation = m_flows.reserve(id);
    std::unique_lock lock(m_changes);
    const FlowPtr flow = m_flows.getFlow(id);
    if (flow && !reservation)
        Logging::instance().log({.type = LogType::Error,
                                 .text = u"Flow '%1' is running; stop the flow before removing it"_s,
                                 .argument = flow->getFlowName(),
                                 .flow = flow->getFlowName()});
    if (!flow || !reservation)
        return false;
    const auto values = m_settings.values();
    if (!FileHandler::remove(FileHandler::childPath(values->flows, flow->getFileName()))) {
        Logging::instance().log(LogType::Error, u"Flow '%1' can't be removed"_s, flow->getFlowName());
        return false;
    }
    m_flows.forget(id);
    ElementProblems::instance().resetFlow(id);
    QStringList folders{flow->getFlowBaseFolder(values->backing), flow->getFlowBaseFolder(values->problemFiles)};
    // Another flow may take its jobs from a folder of this one.
    const auto isShared = [this](const QString &folder) { return m_flows.isFolderOfElement(folder); };
    folders.removeIf(isShared);
    removeFoldersOfFlow(folders, files);
    lock.unlock();
    // Those that users have chosen stay, with the jobs that wait there. To ask their shares may take a while.
    const auto nothing = Flow::createEmptyFlow(flow->getFlowName());
    FlowFolders(*nothing, flow.get(), *values, isShared).reportAbandonedFiles();
    return true;
}

bool FlowSubmission::removeFlowWithoutFiles(const QString &id)
{
    Lease reservation = m_flows.reserve(id);
    const FlowPtr flow = m_flows.getFlow(id);
    if (!flow || !reservation)
        return false;
    const auto values = m_settings.values();
    const QStringList folders{flow->getFlowBaseFolder(values->backing), flow->getFlowBaseFolder(values->problemFiles)};
    // Once they are gone, nobody can put a file there.
    std::ranges::for_each(folders, removeEmptyTree);
    reservation.release();
    if (std::ranges::none_of(folders, [](const QString &folder) { return QFileInfo::exists(folder); }))
        return removeFlow(id);
    (void)restoreFolders(id);
    return false;
}

bool FlowSubmission::setHoldProperty(const QString &holdXml)
{
    const auto fail = [](const QString &text, const QString &detail = {}) {
        log_assert(text + u". Can't set hold property"_s + (detail.isEmpty() ? QString() : u": "_s + detail),
                   "FlowSubmission::setHoldProperty");
        return false;
    };
    QString parserError;
    const auto request = XmlNode::parse(holdXml.toUtf8(), &parserError);
    if (!request)
        return fail(u"Parse error"_s, parserError);
    if (request->name != XMLKey::HOLDRELEASEDESCRIPTION)
        return fail(u"The file is not valid"_s);
    const QString flowId = request->attribute(XMLKey::FLOWID);
    const QString hold = request->attribute(XMLKey::HOLD);
    const QString connectionId = request->attribute(XMLKey::CONNECTIONID);
    if (flowId.isEmpty() || connectionId.isEmpty() || (hold != XMLValues::YES && hold != XMLValues::NO))
        return fail(u"Invalid data"_s);

    std::unique_lock lock(m_changes);
    const FlowPtr present = m_flows.getFlow(flowId);
    if (!present)
        return fail(u"Can't find the flow"_s, flowId);
    const auto changed = present->clone();
    FlowObject connection = changed->getFlowObject(connectionId);
    if (!connection.isConnection())
        return fail(u"Can't find the connection"_s, flowId);
    FlowObjectField field =
        connection.hasField(XMLKey::HOLD) ? connection.getField(XMLKey::HOLD) : connection.createField(XMLKey::HOLD);
    field.setValue(hold);
    if (!save(*changed, present.get()))
        return false;
    lock.unlock();
    if (hold == XMLValues::NO)
        m_queue.releaseFreed(flowId);
    return true;
}

void FlowSubmission::waitForChange() const
{
    const std::lock_guard lock(m_changes);
}

quint64 FlowSubmission::getUniqueId()
{
    const std::lock_guard lock(m_changes);
    const quint64 id = CountManager::instance().getNextFlowId(takenFlowIds(m_flows));
    m_promisedIds.insert(QString::number(id));
    return id;
}

bool FlowSubmission::repairPaths(const QString &oldRoot, const QString &newRoot)
{
    std::lock_guard lock(m_changes);
    const std::optional<MovedData> data = newRoot.isEmpty() ? std::nullopt : std::optional(MovedData(oldRoot, newRoot));
    for (const QString &id : m_flows.getFlowIdList()) {
        const FlowPtr present = m_flows.getFlow(id);
        const auto repaired = present->clone();
        const bool isMoved = data && data->follow(*repaired);
        const bool hasItsLists = !isMoved || moveOriginalsLists(*present, *repaired, *m_settings.values());
        const bool isUnchanged = !undoRenames(*repaired) && !isMoved;
        if (hasItsLists && (isUnchanged || save(*repaired, present.get())))
            continue;
        log_assert(u"Can't repair the paths of flow "_s + id, "FlowSubmission::repairPaths");
        // Otherwise this run would give the elements new folders, and nobody would look into those with the jobs.
        m_flows.put(repaired->freeze());
        m_areRepairsSaved = false;
    }
    return m_areRepairsSaved;
}

void FlowSubmission::closeTickets()
{
    const std::lock_guard lock(m_changes);
    FileManager::finalize();
}
