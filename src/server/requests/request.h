#pragma once

#include "corekit/requests/basic_request.h"
#include "corekit/xml/xml_node.h"

#include <atomic>
#include <memory>
#include <mutex>

struct ServerParts;

// How the work of a request ended.
enum class Outcome {
    Done,

    // It was carried out, but the request that waits for it must not go on.
    Refused,

    // The answer is not known yet. The next look at the request's status runs the work again.
    NotYet,

    // It was cut short.
    Failed
};

// One request of a list: what to do, how far it is, what came out. Any thread may look at it while another one carries it out.
class ServerRequest
{
public:
    using State = ZECore::RequestState;

    // Elements without a type are skipped, at the top of a list and in other requests.
    static bool isRequest(const ZECore::XmlNode &element);

    // Reads <Request Type="51" Id="7"><Data>...</Data><Request .../></Request>. `remoteUser` is empty for the designer. For a
    // remote user only groups and the details of jobs are known types, however deep they are nested.
    ServerRequest(const ZECore::XmlNode &request, const QString &remoteUser);

    // The caller chooses it, and asks for it as a decimal number.
    const QString &id() const { return m_id; }
    ZECore::RequestType type() const { return m_type; }

    // The number of requests that it consists of, itself included.
    size_t size() const;

    // False when it failed or was aborted.
    bool execute(ServerParts &server);

    // What has begun is finished. A group stops before its next member.
    void abort();

    // True when it has ended, and all of its members that began have too.
    bool hasEnded() const;

    // Its element of the status list. The result is part of it once the request has ended.
    ZECore::XmlNode status();

    // The rest is for the functions that carry it out.

    // The text of this child of "Data".
    QString data(const QString &name) const;
    const ZECore::XmlNode &data() const { return m_data; }
    const QString &remoteUser() const { return m_remoteUser; }
    bool hasMembers() const { return !m_members.empty(); }

    // Returns Refused when the request is aborted on the way.
    Outcome executeMembers(ServerParts &server);
    void setStatus(const QString &text);

    // The element "Result", which may be changed only while the request runs.
    ZECore::XmlNode &result() { return m_result; }

private:
    struct Kind;

    static const Kind &kindOf(ZECore::RequestType type, bool isRemote);
    bool work(ServerParts &server);
    Outcome carryOut(ServerParts &server);
    bool end(State state, const char *text);
    bool isAtWork() const;

    const ZECore::RequestType m_type;
    const QString m_id;
    const Kind &m_kind;
    const QString m_remoteUser;

    // Set when the request begins to run.
    ServerParts *m_server = nullptr;
    ZECore::XmlNode m_data;
    ZECore::XmlNode m_result{.name = "Result"};
    std::vector<std::unique_ptr<ServerRequest>> m_members;
    std::atomic<State> m_state = State::Accepted;
    std::atomic<bool> m_isAborted = false;

    // True while the last outcome is NotYet.
    std::atomic<bool> m_isWaiting = false;

    // Guards the status text.
    std::mutex m_mutex;
    QString m_text = "Request accepted";
};
