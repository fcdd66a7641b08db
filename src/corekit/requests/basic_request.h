#pragma once

#include "corekit/xml/xml_node.h"

#include <QList>
#include <QObject>
#include <QString>

namespace ZECore {

// The wire form that designer and server share.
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

bool isClientRequest(int type);                          // 30, 100, 101, 102: all that remote clients may send, nested too
QString formatSendResult(int code, const QString &text); // 0 Success, 1 Warning, 2 Error; the text is escaped

// Long work of the server, as the asking side sees it. Lives in the thread of its collector; children travel inside it.
class BasicRequest : public QObject
{
public:
    explicit BasicRequest(RequestType, BasicRequest *parent = nullptr); // a child joins its parent's list
    RequestType getType() const { return type_; }
    int getId() const { return id_; }
    RequestState getState() const { return state_; }
    QString getStatus() const { return status_; }
    QList<BasicRequest *> childRequests() const { return children_; }
    bool isComplete() const { return state_ != RequestState::Accepted && state_ != RequestState::Running; }

    XmlNode toXml() const;            // with its children
    void readStatus(const XmlNode &); // state and text, of the children too
    void end(RequestState);           // without an answer
    void takeAnswer(const XmlNode &); // children first

    virtual void fillRequestData(XmlNode &request) const = 0; // appends "Data"
    virtual void processRelults(const XmlNode &answer) = 0;   // this request's own element; children's states are set

protected:
    void addChild(BasicRequest *);

private:
    const RequestType type_;
    const int id_;
    RequestState state_ = RequestState::Accepted;
    QString status_;
    QList<BasicRequest *> children_;
};

class RequestGroup : public BasicRequest
{
    Q_OBJECT

public:
    explicit RequestGroup(BasicRequest *parent = nullptr) : BasicRequest(RequestType::Group, parent) {}
    void appendRequest(BasicRequest *);
    void fillRequestData(XmlNode &) const override {}
    void processRelults(const XmlNode &) override;

signals:
    void performGroupFinished(); // once, after the last child's answer
};

} // namespace ZECore
