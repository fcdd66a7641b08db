#pragma once

#include "corekit/xml/xml_node.h"

#include <QList>
#include <QObject>
#include <QString>

namespace ZECore {

// The numbers of types and states travel between the server and its callers.
enum class RequestType {
    Group = 30,
    ValidateFlow = 50,
    SubmitFlow = 51,
    StartFlow = 52,
    ImportFlow = 53,
    JobsInfo = 54,
    SaveMessage = 55,
    AdditionalData = 100,
    Metadata = 101,
    HeavyInfo = 102
};
enum class RequestState { Accepted = 2, Running = 3, Finished = 4, Failed = 5, Aborted = 6, Unsupported = 7 };

enum class SendResult { Success, Warning, Error };

// The server's answer to a list of requests, as XML. The text is escaped.
QString formatSendResult(SendResult result, const QString &text = {});

// Long work of the server, as the asking side sees it. It lives in the thread of its collector. Its children are sent inside it.
class BasicRequest : public QObject
{
public:
    // A request with a parent becomes the parent's last child.
    explicit BasicRequest(RequestType type, BasicRequest *parent = nullptr);

    RequestType getType() const { return m_type; }
    int getId() const { return m_id; }
    RequestState getState() const { return m_state; }
    QString getStatus() const { return m_status; }
    bool isComplete() const { return m_state != RequestState::Accepted && m_state != RequestState::Running; }

    // The request as it is sent, with its children.
    XmlNode toXml() const;

    // Takes state and status text from the server's report, for the children too.
    void readStatus(const XmlNode &report);

    // Ends the request without an answer from the server.
    void end(RequestState state);

    // Calls processRelults, first for the children.
    void takeAnswer(const XmlNode &answer);

    // Appends the element "Data".
    virtual void fillRequestData(XmlNode &request) const = 0;

    // Gets this request's own element of the answer. The states of the children are set by then.
    virtual void processRelults(const XmlNode &answer) = 0;

protected:
    void addChild(BasicRequest *child);

private:
    const RequestType m_type;
    const int m_id;
    RequestState m_state = RequestState::Accepted;
    QString m_status;
    QList<BasicRequest *> m_children;
};

// Requests that the server carries out one after the other.
class RequestGroup : public BasicRequest
{
    Q_OBJECT

public:
    explicit RequestGroup(BasicRequest *parent = nullptr) : BasicRequest(RequestType::Group, parent) {}

    // The group owns the request from now on.
    void appendRequest(BasicRequest *request);

    void fillRequestData(XmlNode &) const override {}
    void processRelults(const XmlNode &answer) override;

signals:
    // Emitted once, after the last child has got its answer.
    void performGroupFinished();
};

} // namespace ZECore
