#include "server/requests/request.h"

#include "corekit/log/log_message.h"
#include "server/requests/flow_requests.h"
#include "server/requests/job_requests.h"

using namespace ZECore;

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
    Outcome (*work)(ServerRequest &, ServerParts &);
    const char *aborted = nullptr;
    const char *failed = nullptr; // its first member goes first, and this is said when that fails
    const char *done = nullptr;
};

const ServerRequest::Kind &ServerRequest::kindOf(int type)
{
    static const Kind kinds[] = {
        {.type = RequestType::Group,
         .running = "group task started",
         .work = [](ServerRequest &request, ServerParts &server) { return request.executeMembers(server); },
         .aborted = "group task was aborted",
         .done = "group task finished"},
        {RequestType::ValidateFlow, "validating flow", flowRequests::validate},
        {RequestType::SubmitFlow, "submitting flow", flowRequests::submit, "submitting flow was aborted",
         "submitting flow failed"},
        {RequestType::StartFlow, "activating flow", flowRequests::start, "activating flow was aborted", "activating flow failed"},
        {RequestType::ImportFlow, "importing flow", flowRequests::import, "importing flow was aborted"},
        {RequestType::JobsInfo, "getting jobs info", jobRequests::jobsInfo, "getting jobs info was aborted"},
        {RequestType::SaveMessage, "add message", flowRequests::saveMessage, "adding message was aborted"},
        {RequestType::AdditionalData, "get additional data ", jobRequests::additionalData, "get additional data was aborted"},
        {RequestType::Metadata, "get metadata ", jobRequests::metadata, "get metadata was aborted"},
        {RequestType::HeavyInfo, "get heavyinfo ", jobRequests::heavyInfo, "get heavyinfo was aborted"},
    };
    static const Kind unknown{.type = {}, .running = "unknown task detected", .work = nullptr};
    const auto found = std::find_if(std::begin(kinds), std::end(kinds), [&](const Kind &kind) { return int(kind.type) == type; });
    return found == std::end(kinds) ? unknown : *found;
}

ServerRequest::ServerRequest(const XmlNode &request, const QString &remoteUser)
    : type_(request.attribute("Type").toInt()), id_(request.attribute("Id").toInt()),
      kind_(kindOf(remoteUser.isEmpty() || isClientRequest(RequestType(type_)) ? type_ : 0)), remoteUser_(remoteUser)
{
    if (const XmlNode *data = request.child("Data"))
        data_ = *data;
    for (const XmlNode &member : request.children)
        if (member.name == "Request")
            members_.push_back(std::make_unique<ServerRequest>(member, remoteUser));
}

QString ServerRequest::data(const QString &name) const
{
    const XmlNode *element = data_.child(name);
    return element ? element->text : QString();
}

void ServerRequest::setStatus(const QString &text)
{
    std::lock_guard lock(mutex_);
    text_ = text;
}

bool ServerRequest::end(State state, const char *text)
{
    if (text)
        setStatus(text);
    state_ = state;
    return state == State::Finished || state == State::Unsupported;
}

bool ServerRequest::execute(ServerParts &server)
{
    if (state_ == State::Aborted)
        return false;
    if (kind_.failed && hasMembers() && !members_.front()->execute(server))
        return end(State::Failed, kind_.failed);
    if (isAborted_)
        return end(State::Aborted, kind_.aborted);
    setStatus(kind_.running);
    if (!kind_.work)
        return end(State::Unsupported, nullptr);
    server_ = &server;
    state_ = State::Running;
    return work(server);
}

bool ServerRequest::work(ServerParts &server)
{
    const Outcome outcome = carryOut(server);
    if (outcome == Outcome::NotYet)
        isWaiting_ = true;
    else if (outcome == Outcome::Failed)
        return end(State::Failed, kind_.failed);
    else if (outcome == Outcome::Refused && kind_.type == RequestType::Group)
        end(State::Aborted, kind_.aborted);
    else
        end(State::Finished, kind_.done);
    return outcome != Outcome::Refused;
}

Outcome ServerRequest::carryOut(ServerParts &server)
{
    try {
        return kind_.work(*this, server);
    } catch (const std::exception &error) { // out of memory for example: this request fails, the server goes on
        log_assert(QString::fromLocal8Bit(error.what()), "ServerRequest::carryOut");
        return Outcome::Failed;
    }
}

Outcome ServerRequest::executeMembers(ServerParts &server)
{
    for (const auto &member : members_) {
        if (isAborted_)
            return Outcome::Refused;
        member->execute(server);
    }
    return Outcome::Done;
}

void ServerRequest::abort()
{
    isAborted_ = true;
    State accepted = State::Accepted;
    state_.compare_exchange_strong(accepted, State::Aborted);
    for (const auto &member : members_)
        member->abort();
}

bool ServerRequest::hasEnded() const
{
    return state_ >= State::Finished && !isAtWork();
}

bool ServerRequest::isAtWork() const
{
    return state_ == State::Running ||
           std::any_of(members_.begin(), members_.end(), [](const auto &member) { return member->isAtWork(); });
}

XmlNode ServerRequest::status()
{
    if (isWaiting_.exchange(false)) // so that none holds a thread until its answer is there
        isAborted_ ? end(State::Aborted, kind_.aborted) : work(*server_);
    XmlNode node{.name = "Request"};
    node.setAttribute("Type", QString::number(type_)).setAttribute("Id", QString::number(id_));
    const State state = state_;
    {
        std::lock_guard lock(mutex_);
        node.add("Status", text_).setAttribute("State", QString::number(int(state)));
    }
    if (state >= State::Finished && !result_.children.empty())
        node.children.push_back(result_);
    for (const auto &member : members_)
        node.children.push_back(member->status());
    return node;
}
