#pragma once

#include "corekit/requests/basic_request.h"
#include "corekit/xml/xml_node.h"

#include <atomic>
#include <memory>
#include <mutex>

struct ServerParts;

// How the work of a request ended. Refused: done, but what waits for it must not go on. NotYet: ask again. Failed: cut short.
enum class Outcome { Done, Refused, NotYet, Failed };

// One request of a list: what to do, how far it is, what came out. Any thread may look at it while another one carries it out.
class ServerRequest
{
public:
    using State = ZECore::RequestState;

    // From <Request Type="51" Id="7"><Data>...</Data><Request .../></Request>. `remoteUser`: a remote client sent it.
    ServerRequest(const ZECore::XmlNode &, const QString &remoteUser);

    int id() const { return id_; }
    bool execute(ServerParts &); // false: failed or aborted
    void abort();                // what runs, finishes; a group stops before its next member
    bool hasEnded() const;       // with all of its members that began
    ZECore::XmlNode status();    // for the status list; results show once it has ended

    // For those who carry it out.
    QString data(const QString &name) const; // text of this element of "Data"
    const ZECore::XmlNode &data() const { return data_; }
    const QString &remoteUser() const { return remoteUser_; }
    bool hasMembers() const { return !members_.empty(); }
    Outcome executeMembers(ServerParts &); // Refused: aborted on the way
    void setStatus(const QString &);
    ZECore::XmlNode &result() { return result_; } // "Result"; only while it runs

private:
    struct Kind;
    static const Kind &kindOf(int type);
    bool work(ServerParts &);
    Outcome carryOut(ServerParts &);
    bool end(State, const char *text);
    bool isAtWork() const;

    const int type_, id_;
    const Kind &kind_;
    const QString remoteUser_;
    ServerParts *server_ = nullptr; // once it runs
    ZECore::XmlNode data_, result_{.name = "Result"};
    std::vector<std::unique_ptr<ServerRequest>> members_;
    std::atomic<State> state_ = State::Accepted;
    std::atomic<bool> isAborted_ = false, isWaiting_ = false; // waiting: the next look asks again
    std::mutex mutex_;                                        // for the text
    QString text_ = "Request accepted";
};
