/*
 * Plays the server for the designer's tests: it keeps flows, their states, prepared answers and
 * finished requests in memory and lets two listeners work on them. Tests can delay, hold back or
 * refuse an operation by name and later read which calls arrived. One mutex guards this shared
 * data; methods that build on other locking methods call them before taking it themselves. Stored
 * flows are frozen, so a change is made on a clone or a newly parsed flow, which then replaces the
 * stored one.
 */
#include "designer/stand_in/stand_in.h"

#include "corekit/base/time_text.h"
#include "corekit/requests/job_info_record.h"
#include "corekit/text/cdata_fixer.h"
#include "designer/stand_in/services.h"
#include "designer/wizard/flow_package.h"
#include "platform/paths.h"
#include "services/soap_listener.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>

using namespace Qt::StringLiterals;

using ZECore::CDATAFixer;
using ZECore::Flow;
using ZECore::FlowObject;
using ZECore::FlowPtr;
using ZECore::XmlNode;

namespace {

// carryOut() writes these numbers into the State attribute of a request, and a start compares the
// outcome of its nested request with them.
constexpr int finished = 4;
constexpr int failed = 5;

// Every job has waited since it was written, and the value of a custom column is its expression.
XmlNode jobInfoList(const XmlNode &data)
{
    XmlNode list{u"JobInfoList"_s};
    for (const XmlNode &job : data.child(u"JobPrefixList"_s)->children) {
        ZECore::JobInfoRecord record{.jobPath = job.text, .jobTicketIsValid = true};
        record.waitingSince = ZECore::ticketTime(QFileInfo(job.text).lastModified());
        // Values are matched by position: the first requested column fills the first custom slot
        // of the record.
        auto value = record.custom.begin();
        for (const XmlNode &column : data.child(u"CustomDataList"_s)->children)
            *value++ = column.child(u"Expression"_s)->text;
        list.children.push_back(record.toXml());
    }
    return list;
}

QString root()
{
    // Read anew at each call, while the default answers are made with the value found during
    // construction. The temporary folder serves only if the variable is not set.
    return qEnvironmentVariable("NEVARO_ROOT", QDir::tempPath() + u"/nevaro_stand_in"_s);
}

XmlNode textNode(const char *name, const QString &text)
{
    // Non-empty text is encoded and marked as CDATA; empty text stays a plain empty node.
    // carryOut() decodes the texts it receives in the opposite way.
    XmlNode node{QLatin1String(name), CDATAFixer::encodeCDATASection(text)};
    node.cdata = !text.isEmpty();
    return node;
}

QString childText(const XmlNode *parent, const char *name)
{
    // A missing parent counts like a missing child, so a request without Data simply gives empty
    // text.
    const XmlNode *child = parent ? parent->child(QLatin1String(name)) : nullptr;
    return child ? child->text : QString();
}

QString refusal(const QString &reason)
{
    XmlNode data{u"Data"_s};
    data.add(u"Abort"_s).setAttribute(u"Message"_s, reason);
    return QString::fromUtf8(data.toXml());
}

const char *doneText(int type)
{
    switch (type) {
    case 50:
        return "validating flow id";
    case 51:
        return "saving flow to file";
    case 52:
        return "flow started";
    case 53:
        return "flow imported";
    default:
        return "done";
    }
}

} // namespace

StandIn::StandIn(const QList<std::shared_ptr<Flow>> &flows)
{
    m_answers = defaultAnswers(root());
    for (const auto &flow : flows) {
        // A flow without an id gets the next number, and m_lastId follows the highest one seen:
        // after a flow with id 5, a nameless one becomes 6. The caller's flow object is itself
        // changed.
        if (flow->getId().isEmpty())
            flow->setId(QString::number(m_lastId + 1));
        m_lastId = std::max(m_lastId, flow->getId().toInt());
        // Must come before freeze(), because it writes the folder name and the managed paths into
        // the flow.
        makeFolders(*flow);
        m_flows[flow->getId()].flow = flow->freeze();
    }
    listenAgain();
}

StandIn::~StandIn()
{
    stopListening();
}

void StandIn::stopListening()
{
    {
        // Calls waiting in admit() are woken first. The lock is released before the listeners go,
        // because a woken call needs the mutex to return. Flows and states survive for
        // listenAgain().
        const std::lock_guard lock(m_mutex);
        m_ending = true;
        m_changed.notify_all();
    }
    m_designerService.reset();
    m_watchdogService.reset();
}

void StandIn::listenAgain()
{
    // Has to be cleared before the listeners start, since admit() turns every call away while it
    // is set.
    m_ending = false;
    // The sockets lie in it.
    (void)platform::specialFolderPath(platform::SpecialFolder::MachineData);
    m_designerService = designerService(*this);
    m_watchdogService = watchdogService(*this);
    m_designerService->start();
    m_watchdogService->start();
}

void StandIn::delay(const QString &operation, int milliseconds)
{
    const std::lock_guard lock(m_mutex);
    // The troubles of an operation share one entry and add up: admit() first waits out the delay,
    // then holds a swallowed call.
    m_trouble[operation].delay = milliseconds;
}

void StandIn::swallow(const QString &operation)
{
    const std::lock_guard lock(m_mutex);
    m_trouble[operation].swallowed = true;
}

void StandIn::refuse(const QString &operation, const QString &elementName, const QString &field, const QString &reason)
{
    const std::lock_guard lock(m_mutex);
    Trouble &trouble = m_trouble[operation];
    // Without an element name the whole submission is refused; with one, the refusal appears as a
    // remark on that element, and only when validating.
    trouble.refused = true;
    trouble.elementName = elementName;
    trouble.field = field;
    trouble.reason = reason;
}

void StandIn::heal()
{
    const std::lock_guard lock(m_mutex);
    // Swallowed calls go on once their entry is gone. A call already in its delay still waits that
    // out, as only the end of listening cuts it short.
    m_trouble.clear();
    m_changed.notify_all();
}

QStringList StandIn::asked() const
{
    const std::lock_guard lock(m_mutex);
    return m_asked;
}

int StandIn::timesAsked(const QString &operation) const
{
    const QStringList calls = asked();
    // Only the first word is compared, so "StartFlow 7" counts for "StartFlow" whatever the
    // arguments.
    return int(std::count_if(calls.begin(), calls.end(),
                             [&](const QString &call) { return call.section(QLatin1Char(' '), 0, 0) == operation; }));
}

bool StandIn::wasAsked(const QString &call) const
{
    // Here the whole entry must match: the operation and its shortened arguments, joined by
    // spaces.
    return asked().contains(call);
}

FlowPtr StandIn::flow(const QString &id) const
{
    const std::lock_guard lock(m_mutex);
    return m_flows.value(id).flow;
}

QString StandIn::state(const QString &id) const
{
    const std::lock_guard lock(m_mutex);
    const auto kept = m_flows.find(id);
    if (kept == m_flows.end())
        return {};
    // Asking is what moves time on. After start() sets the counter to 2, the first question still
    // gets "Starting" and the second "Running"; "Stopping" becomes "Ready" in the same way.
    if (kept->asksUntilSettled > 0 && --kept->asksUntilSettled == 0)
        kept->state = kept->state == QLatin1String("Starting") ? u"Running"_s : u"Ready"_s;
    return kept->state;
}

void StandIn::setState(const QString &id, const QString &state)
{
    const std::lock_guard lock(m_mutex);
    m_flows[id].state = state;
    // With the counter at 0, the given state stays until something sets another.
    m_flows[id].asksUntilSettled = 0;
}

void StandIn::setAnswer(const QString &operation, const QString &text)
{
    const std::lock_guard lock(m_mutex);
    m_answers[operation] = text;
}

bool StandIn::admit(const QString &operation, const QStringList &arguments)
{
    std::unique_lock lock(m_mutex);
    QStringList call{operation};
    for (const QString &argument : arguments)
        call << argument.left(80);
    // Noted before any waiting, so tests can see a call that is still held back. Each argument is
    // cut to 80 characters.
    m_asked << call.join(QLatin1Char(' '));
    // A copy, because the waits below release the lock and heal() may clear the entry meanwhile. A
    // refusal copied here still holds after healing.
    const Trouble trouble = m_trouble.value(operation);
    if (trouble.delay)
        m_changed.wait_for(lock, std::chrono::milliseconds(trouble.delay), [this] { return m_ending; });
    if (trouble.swallowed)
        m_changed.wait(lock, [&] { return m_ending || !m_trouble.contains(operation); });
    return !m_ending && !trouble.refused;
}

StandIn::Trouble StandIn::troubleOf(const QString &operation) const
{
    const std::lock_guard lock(m_mutex);
    return m_trouble.value(operation);
}

QString StandIn::answer(const QString &operation) const
{
    const std::lock_guard lock(m_mutex);
    return m_answers.value(operation);
}

QStringList StandIn::flowIds() const
{
    const std::lock_guard lock(m_mutex);
    return m_flows.keys();
}

QString StandIn::uniqueId()
{
    const std::lock_guard lock(m_mutex);
    return QString::number(++m_lastId);
}

void StandIn::start(const QString &id)
{
    const std::lock_guard lock(m_mutex);
    // Without this check, the access below would create an entry for an unknown id.
    if (!m_flows.contains(id))
        return;
    m_flows[id].state = u"Starting"_s;
    m_flows[id].asksUntilSettled = 2;
}

void StandIn::stop(const QString &id)
{
    const std::lock_guard lock(m_mutex);
    const QString state = m_flows.value(id).state;
    // A flow that is still "Starting" is not stopped; it first has to settle through state().
    if (state != QLatin1String("Running") && state != QLatin1String("Waiting"))
        return;
    m_flows[id].state = u"Stopping"_s;
    m_flows[id].asksUntilSettled = 2;
}

bool StandIn::remove(const QString &id)
{
    const std::lock_guard lock(m_mutex);
    const QString state = m_flows.value(id).state;
    // An unknown id has an empty state and so gives false, as does a flow that is running or
    // changing its state.
    return (state == QLatin1String("Ready") || state == QLatin1String("CheckedOut")) && m_flows.remove(id);
}

bool StandIn::hold(const QString &xml)
{
    const auto order = XmlNode::parse(xml.toUtf8());
    const FlowPtr now = order ? flow(order->attribute(u"FlowId"_s)) : nullptr;
    if (!now)
        return false;
    // The stored flow is frozen, so the field is changed in a clone. Whoever holds the old pointer
    // keeps the flow without the change.
    const auto changed = now->clone();
    changed->getFlowObject(order->attribute(u"ConnectionId"_s)).getField(u"Hold"_s).setValue(order->attribute(u"Hold"_s));
    const std::lock_guard lock(m_mutex);
    m_flows[now->getId()].flow = changed->freeze();
    return true;
}

// What concerns one element is found only when the flow is validated.
QString StandIn::reasonsAgainst(const QString &operation, const Flow &flow, bool validate) const
{
    // This question counts towards settling, too: of two submissions right after stop(), the first
    // meets "Stopping" and is refused, the second finds "Ready".
    const QString known = state(flow.getId());
    if (!known.isEmpty() && known != QLatin1String("Ready") && known != QLatin1String("CheckedOut"))
        return refusal(u"Flow is running; stop the flow before submitting"_s);
    const Trouble trouble = troubleOf(operation);
    // Empty text means no objection. A refusal tied to an element is passed over here unless the
    // flow is validated.
    if (!trouble.refused || (!trouble.elementName.isEmpty() && !validate))
        return {};
    if (trouble.elementName.isEmpty())
        return refusal(trouble.reason);
    XmlNode data{u"Data"_s};
    XmlNode &remark = data.add(u"SubmitResult"_s);
    remark.setAttribute(u"Success"_s, u"false"_s);
    // Translates the element's name into its id; if no object bears the name, the remark goes out
    // without ObjectId.
    for (const FlowObject &object : flow.getFlowObjects())
        if (object.getName() == trouble.elementName)
            remark.setAttribute(u"ObjectId"_s, object.getId());
    remark.setAttribute(u"FieldName"_s, trouble.field).setAttribute(u"Message"_s, trouble.reason);
    return QString::fromUtf8(data.toXml());
}

// A refused flow goes back as it came.
StandInAnswer StandIn::submit(const QString &operation, const QString &xml, bool validate)
{
    const auto flow = Flow::openFromString(xml);
    const QString reasons = flow ? reasonsAgainst(operation, *flow, validate) : refusal(u"Invalid flow syntax"_s);
    if (!reasons.isEmpty())
        return {xml, reasons};
    // The version the sender started from must equal the stored one, otherwise somebody else's
    // change would be overwritten. Without such a version the check is skipped; with one, a flow
    // that is no longer stored is refused as well.
    const QByteArray replaced = flow->takeReplacedVersion();
    const FlowPtr stored = this->flow(flow->getId());
    if (!replaced.isEmpty() && (!stored || replaced != ZECore::versionOf(stored->toXmlString())))
        return {xml, refusal(u"Another designer has just changed this flow, too"_s)};
    makeFolders(*flow);
    const std::lock_guard lock(m_mutex);
    // Only the flow is replaced; the state in the entry stays. The answer carries the XML after
    // makeFolders(), so the sender gets the managed paths.
    m_flows[flow->getId()].flow = flow->freeze();
    return {flow->toXmlString(), {}};
}

QString StandIn::exportFlow(const QString &id, const QString &path) const
{
    const FlowPtr exported = flow(id);
    return exported && Pictora::writePackage(*exported, path) ? QString() : u"<Data><Abort/></Data>"_s;
}

StandInAnswer StandIn::import(const QString &path)
{
    const auto flow = Pictora::flowInPackage(path);
    if (!flow)
        return {{}, refusal(u"Input file is not a valid archive"_s)};
    // A fresh id keeps the import from replacing the flow the package was made from. The id has to
    // be in the XML, since submit() parses it again.
    flow->setId(uniqueId());
    return submit(u"ImportFlow"_s, flow->toXmlString(), false);
}

// Auto-managed folders get a real place, as on the server.
void StandIn::makeFolders(Flow &flow) const
{
    if (flow.getFolderName().isEmpty())
        flow.setFolderName(flow.getFlowName());
    for (const FlowObject &object : flow.getFlowObjects()) {
        ZECore::FlowObjectField path = object.getField(u"Path"_s);
        // Only this exact marker is handled; folders with a path of their own stay untouched.
        if (path.isNull() || path.getValue() != QLatin1String("#automanaged#"))
            continue;
        const QString folder = u"%1/backing/%2/automanaged/%3"_s.arg(root(), flow.getFolderName(), object.getName());
        QDir().mkpath(folder);
        // The marker remains the field's value, and the real place goes into a property beside it.
        // Folder "Incoming" in "Proofing" ends in backing/Proofing/automanaged/Incoming.
        path.setProperty(u"AutomanagedPath"_s, folder);
    }
}

QString StandIn::takeRequests(const QString &xml)
{
    const auto list = XmlNode::parse(xml.toUtf8());
    if (!list)
        return u"<SendResult><Error>Parse error</Error></SendResult>"_s;
    for (const XmlNode &request : list->children) {
        // The work is done before the answer goes out, and without the lock, because carryOut()
        // takes it inside and may wait in admit(). Nested requests are kept only within their
        // parent, not under their own ids.
        const XmlNode done = carryOut(request);
        const std::lock_guard lock(m_mutex);
        m_requests[request.attribute(u"Id"_s)] = done;
    }
    return u"<SendResult><Success>Requests accepted</Success></SendResult>"_s;
}

QString StandIn::requestStates(const QStringList &ids) const
{
    XmlNode list{u"StatusList"_s};
    const std::lock_guard lock(m_mutex);
    for (const QString &id : ids)
        if (m_requests.contains(id))
            list.children.push_back(m_requests[id]);
    return list.children.empty() ? QString() : QString::fromUtf8(list.toXml());
}

// The request with its outcome, as the status list shows it. Those inside come first.
XmlNode StandIn::carryOut(const XmlNode &request)
{
    const int type = request.attribute(u"Type"_s).toInt();
    const XmlNode *data = request.child(u"Data"_s);
    XmlNode done{u"Request"_s};
    XmlNode result{u"Result"_s};
    // The attributes are taken over, so the outcome bears the Id by which it is later asked for.
    done.attributes = request.attributes;
    std::vector<XmlNode> inside;
    for (const XmlNode &child : request.children)
        if (child.name == QLatin1String("Request"))
            inside.push_back(carryOut(child));

    int state = finished;
    if (type == 51 || type == 53) {
        const bool isImport = type == 53;
        const QString source = CDATAFixer::decodeCDATASection(childText(data, isImport ? "FlowPath" : "FlowXml"));
        const QString operation = isImport ? u"ImportFlow"_s : u"SubmitFlow"_s;
        // Called to note the request and to wait; its result is not needed, as submit() finds a
        // refusal itself through reasonsAgainst().
        admit(operation, {});
        // Nested requests make this a validating submission, which is when remarks on single
        // elements can appear.
        const StandInAnswer answer = isImport ? import(source) : submit(operation, source, !inside.empty());
        result.children.push_back(textNode(isImport ? "ImportedFlowXml" : "OutputFlowXml", answer.flowXml));
        result.children.push_back(textNode(isImport ? "ImportResultXml" : "SubmitResultXml", answer.remarks));
        state = answer.remarks.isEmpty() ? finished : failed;
    } else if (type == 52) {
        // A start depends on the first nested request: if that ended with 5, this one ends with 5,
        // too, and admit() never notes a "StartFlow".
        const bool ready = inside.empty() || inside.front().child(u"Status"_s)->attribute(u"State"_s).toInt() == finished;
        const QString id = childText(data, "FlowId");
        if (ready && admit(u"StartFlow"_s, {id}))
            start(id);
        state = ready ? finished : failed; // a start that is refused shows only in the flow's state
    } else if (type == 54) {
        result.children.push_back(jobInfoList(*data));
    }
    done.add(u"Status"_s, QLatin1String(doneText(type))).setAttribute(u"State"_s, QString::number(state));
    if (!result.children.empty())
        done.children.push_back(result);
    done.children.insert(done.children.end(), inside.begin(), inside.end());
    return done;
}
