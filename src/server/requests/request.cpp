/*
 * Turns a request element into a tree of ServerRequest objects, carries it out and reports it as
 * XML. The constructor picks a Kind for the type, which supplies the function to call and the
 * status texts. The state goes from Accepted through Running to an end state, and an atomic
 * exchange settles whether execute or abort gets there first. Since status and abort may be called
 * while another thread executes, the state and flags are atomic and the text has a mutex.
 */
#include "server/requests/request.h"

#include "corekit/log/log_message.h"
#include "server/requests/flow_requests.h"
#include "server/requests/job_requests.h"

using namespace ZECore;

// Of a request or a job.
constexpr int longestId = 64;

static bool isClientRequest(RequestType type)
{
    return type == RequestType::Group || type == RequestType::AdditionalData || type == RequestType::Metadata ||
           type == RequestType::HeavyInfo;
}

// What a request of a type does, and what its status says meanwhile.
struct ServerRequest::Kind
{
    RequestType type;
    const char *running;
    // Null only for the unknown kind, which execute ends as Unsupported before it would call this.
    Outcome (*work)(ServerRequest &, ServerParts &);
    const char *aborted = nullptr;

    // With this text the first member is carried out first, and the text is the status when that fails.
    const char *failed = nullptr;
    // Where this is null, the last status text stays: a finished validation still says "validating
    // flow", and only its state tells that it has ended.
    const char *done = nullptr;

    // What its result holds even when it has never run.
    QStringList results = {};
};

const ServerRequest::Kind &ServerRequest::kindOf(RequestType type, bool isRemote)
{
    // The table is static because each request keeps a reference to its row for its whole life.
    static const Kind kinds[] = {
        {.type = RequestType::Group,
         .running = "group task started",
         .work = [](ServerRequest &request, ServerParts &server) { return request.executeMembers(server); },
         .aborted = "group task was aborted",
         .done = "group task finished"},
        {RequestType::ValidateFlow, "validating flow", flowRequests::validate},
        {.type = RequestType::SubmitFlow,
         .running = "submitting flow",
         .work = flowRequests::submit,
         .aborted = "submitting flow was aborted",
         .failed = "submitting flow failed",
         .results = {"OutputFlowXml", "SubmitResultXml"}},
        {RequestType::StartFlow, "activating flow", flowRequests::start, "activating flow was aborted", "activating flow failed"},
        {.type = RequestType::ImportFlow,
         .running = "importing flow",
         .work = flowRequests::import,
         .aborted = "importing flow was aborted",
         .results = {"ImportedFlowXml", "ImportResultXml"}},
        {.type = RequestType::JobsInfo,
         .running = "getting jobs info",
         .work = jobRequests::jobsInfo,
         .aborted = "getting jobs info was aborted",
         .results = {"JobInfoList"}},
        {RequestType::SaveMessage, "add message", flowRequests::saveMessage, "adding message was aborted"},
        {.type = RequestType::AdditionalData,
         .running = "get additional data ",
         .work = jobRequests::details,
         .aborted = "get additional data was aborted",
         .results = {"AdditionalDataList"}},
        {.type = RequestType::Metadata,
         .running = "get metadata ",
         .work = jobRequests::details,
         .aborted = "get metadata was aborted",
         .results = {"MetadataInfoList"}},
        {.type = RequestType::HeavyInfo,
         .running = "get heavyinfo ",
         .work = jobRequests::details,
         .aborted = "get heavyinfo was aborted",
         .results = {"HeavyInfoList"}},
    };
    // Status reports m_type and not this type, so the caller gets back the number that it sent.
    static const Kind unknown{.type = {}, .running = "unknown task detected", .work = nullptr};
    const auto found = std::find_if(std::begin(kinds), std::end(kinds), [&](const Kind &kind) { return kind.type == type; });
    if (found == std::end(kinds) || (isRemote && !isClientRequest(type)))
        return unknown;
    return *found;
}

bool ServerRequest::isRequest(const XmlNode &element)
{
    return element.name == "Request" && !element.attribute("Type").isEmpty();
}

// m_type is declared before m_kind and so is already set when kindOf reads it. Members get the
// same remote user, which applies the limits for clients at every depth.
ServerRequest::ServerRequest(const XmlNode &request, const QString &remoteUser)
    : m_type(RequestType(request.attribute("Type").toInt())), m_id(request.attribute("Id").left(longestId)),
      m_kind(kindOf(m_type, !remoteUser.isEmpty())), m_remoteUser(remoteUser)
{
    const XmlNode *data = request.child("Data");
    if (data && remoteUser.isEmpty())
        m_data = *data;
    else if (const XmlNode *jobId = data ? data->child("JobPrefix") : nullptr) // nothing else of a client's data is kept
        m_data.add(jobId->name, jobId->text.left(longestId));
    for (const XmlNode &member : request.children)
        if (isRequest(member))
            m_members.push_back(std::make_unique<ServerRequest>(member, remoteUser));
}

size_t ServerRequest::size() const
{
    // A group of two members, one of which has a member of its own, counts 1 + 1 + 2 = 4.
    size_t count = 1;
    for (const auto &member : m_members)
        count += member->size();
    return count;
}

QString ServerRequest::data(const QString &name) const
{
    const XmlNode *element = m_data.child(name);
    return element ? element->text : QString();
}

void ServerRequest::setStatus(const QString &text)
{
    std::lock_guard lock(m_mutex);
    m_text = text;
}

bool ServerRequest::end(State state, const char *text)
{
    if (text)
        setStatus(text);
    // The state is set after the text and the result. A thread that sees an end state can
    // therefore rely on both being complete.
    m_state = state;
    // Unsupported counts as success, so an unknown first member does not make the request around
    // it fail.
    return state == State::Finished || state == State::Unsupported;
}

bool ServerRequest::execute(ServerParts &server)
{
    if (m_state == State::Aborted)
        return false;
    // A start request around a submit request runs the submission first and activates the flow
    // only if that succeeds. Meanwhile this request is still Accepted, so an abort can keep it
    // from beginning. Apart from groups, no kind runs more than its first member, and those
    // without this text run none.
    if (m_kind.failed && hasMembers() && !m_members.front()->execute(server))
        return end(State::Failed, m_kind.failed);
    // An abort at this moment either comes before the request begins, or too late for it.
    State accepted = State::Accepted;
    if (!m_state.compare_exchange_strong(accepted, State::Running))
        return end(State::Aborted, m_kind.aborted);
    setStatus(m_kind.running);
    if (!m_kind.work)
        return end(State::Unsupported, nullptr);
    // Set before the work, because after NotYet another thread may call work again through status.
    m_server = &server;
    return work(server);
}

// Called by execute, and again by status as long as the outcome is NotYet. In that case the state
// stays Running and the return value is true, so the queue goes on with other requests. Refused
// aborts a group but finishes any other kind; both return false.
bool ServerRequest::work(ServerParts &server)
{
    const Outcome outcome = carryOut(server);
    if (outcome == Outcome::NotYet)
        m_isWaiting = true;
    else if (outcome == Outcome::Failed)
        return end(State::Failed, m_kind.failed);
    else if (outcome == Outcome::Refused && m_kind.type == RequestType::Group)
        end(State::Aborted, m_kind.aborted);
    else
        end(State::Finished, m_kind.done);
    return outcome != Outcome::Refused;
}

Outcome ServerRequest::carryOut(ServerParts &server)
{
    try {
        return m_kind.work(*this, server);
    } catch (const std::exception &error) { // out of memory for example: this request fails, the server goes on
        log_assert(QString::fromLocal8Bit(error.what()), "ServerRequest::carryOut");
        return Outcome::Failed;
    }
}

// The result of a member is ignored, so one that fails does not stop the group. An abort during
// the last member comes too late, and the group ends as Done.
Outcome ServerRequest::executeMembers(ServerParts &server)
{
    for (const auto &member : m_members) {
        if (m_isAborted)
            return Outcome::Refused;
        member->execute(server);
    }
    return Outcome::Done;
}

void ServerRequest::abort()
{
    // The flag stops a group that already runs, for which the exchange below fails. The exchange
    // stops a request that has not begun.
    m_isAborted = true;
    State accepted = State::Accepted;
    m_state.compare_exchange_strong(accepted, State::Aborted);
    for (const auto &member : m_members)
        member->abort();
}

bool ServerRequest::hasEnded() const
{
    // This relies on the end states following Accepted and Running in the enumeration. A group may
    // be Finished while a member still waits for its answer; without the second test it could be
    // dropped from the list before that answer was fetched.
    return m_state >= State::Finished && !isAtWork();
}

bool ServerRequest::isAtWork() const
{
    return m_state == State::Running ||
           std::any_of(m_members.begin(), m_members.end(), [](const auto &member) { return member->isAtWork(); });
}

// Not a mere getter: it may run the work again on the caller's thread. Exchanging the flag lets
// only one of several threads that ask at the same time do so.
XmlNode ServerRequest::status()
{
    // A request that waits for its answer holds no thread: each look at it asks again.
    if (m_isWaiting.exchange(false))
        work(*m_server);
    XmlNode node{.name = "Request"};
    node.setAttribute("Type", QString::number(int(m_type))).setAttribute("Id", m_id);
    // Read once, so that the reported state and the decision about the result agree even if the
    // request ends in between.
    const State state = m_state;
    {
        std::lock_guard lock(m_mutex);
        node.add("Status", m_text).setAttribute("State", QString::number(int(state)));
    }
    if (state >= State::Finished && !m_result.children.empty()) {
        node.children.push_back(m_result);
    } else if (state >= State::Finished && !m_kind.results.isEmpty()) {
        // A submit request aborted before it ran still reports a result, with an empty
        // "OutputFlowXml" and an empty "SubmitResultXml".
        XmlNode &empty = node.add(m_result.name);
        for (const QString &name : m_kind.results)
            empty.add(name);
    }
    // This also reaches members that still wait for an answer inside a group that has finished.
    for (const auto &member : m_members)
        node.children.push_back(member->status());
    return node;
}
