#pragma once

#include "corekit/xml/xml_node.h"

#include <QList>
#include <QObject>
#include <QString>

namespace ZECore {

// The wire form that designer and server share
enum class RequestType { Group = 30, ValidateFlow = 50, SubmitFlow = 51, StartFlow = 52, ImportFlow = 53, JobsInfo = 54, SaveMessage = 55,
                         AdditionalData = 100, Metadata = 101, HeavyInfo = 102 };
enum class RequestState { Accepted = 2, Running = 3, Finished = 4, Failed = 5, Aborted = 6, Unsupported = 7 };
bool isClientRequest(int type);  // 30, 100, 101, 102: all that remote clients may send, nested too
QString formatSendResult(int code, const QString &text);  // 0 Success, 1 Warning, 2 Error; the text is escaped
class BasicRequest : public QObject {
public:
    explicit BasicRequest(RequestType, BasicRequest *parent = nullptr);  // a child joins its parent's list
    RequestType getType() const;
    int getId() const;
    RequestState getState() const;
    QString getStatus() const;
    QList<BasicRequest *> childRequests() const;
    bool isComplete() const;
    virtual void fillRequestData(XmlNode &request) const = 0;  // appends "Data"
    virtual void processRelults(const XmlNode &answer) = 0;  // this request's own element; children's states are set
};
class RequestGroup : public BasicRequest {
    Q_OBJECT
public:
    explicit RequestGroup(BasicRequest *parent = nullptr);
    void appendRequest(BasicRequest *);
signals:
    void performGroupFinished();  // once, after the last child's answer
};

} // namespace ZECore
