#include "corekit/requests/basic_request.h"

#include <QRandomGenerator>

#include <atomic>

namespace ZECore {

namespace {

const QString requestName = QStringLiteral("Request"), idName = QStringLiteral("Id"), typeName = QStringLiteral("Type");

// Beginning at a random number: the ids of an earlier designer are not taken for ours.
int nextId()
{
    static std::atomic<quint32> last{QRandomGenerator::global()->generate()};
    return int(++last & 0x7fffffff);
}

const XmlNode *elementOf(const XmlNode &parent, int id)
{
    for (const XmlNode &child : parent.children)
        if (child.name == requestName && child.attribute(idName).toInt() == id)
            return &child;
    return nullptr;
}

} // namespace

bool isClientRequest(int type)
{
    return type == 30 || (type >= 100 && type <= 102);
}

QString formatSendResult(int code, const QString &text)
{
    XmlNode result{QStringLiteral("SendResult")};
    result.add(code == 1 ? QStringLiteral("Warning") : code == 2 ? QStringLiteral("Error") : QStringLiteral("Success"), text);
    return QString::fromUtf8(result.toXml(0));
}

BasicRequest::BasicRequest(RequestType type, BasicRequest *parent) : QObject(parent), type_(type), id_(nextId())
{
    if (parent)
        parent->children_ << this;
}

void BasicRequest::addChild(BasicRequest *child)
{
    child->setParent(this);
    if (!children_.contains(child))
        children_ << child;
}

XmlNode BasicRequest::toXml() const
{
    XmlNode request{requestName};
    request.setAttribute(typeName, QString::number(int(type_))).setAttribute(idName, QString::number(id_));
    fillRequestData(request);
    for (const BasicRequest *child : children_)
        request.children.push_back(child->toXml());
    return request;
}

void BasicRequest::readStatus(const XmlNode &answer)
{
    if (const XmlNode *status = answer.child(QStringLiteral("Status"))) {
        state_ = RequestState(status->attribute(QStringLiteral("State")).toInt());
        status_ = status->text;
    }
    for (BasicRequest *child : children_)
        if (const XmlNode *own = elementOf(answer, child->id_))
            child->readStatus(*own);
}

void BasicRequest::end(RequestState state)
{
    state_ = state;
    for (BasicRequest *child : children_)
        if (!child->isComplete())
            child->end(state);
}

void BasicRequest::takeAnswer(const XmlNode &answer)
{
    static const XmlNode none{requestName};
    for (BasicRequest *child : children_) {
        const XmlNode *own = elementOf(answer, child->id_);
        child->takeAnswer(own ? *own : none);
    }
    processRelults(answer);
}

void RequestGroup::appendRequest(BasicRequest *request)
{
    addChild(request);
}
void RequestGroup::processRelults(const XmlNode &)
{
    emit performGroupFinished();
}

} // namespace ZECore
