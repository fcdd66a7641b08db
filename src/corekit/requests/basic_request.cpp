/*
 * Turns a tree of requests into nested XML and hands the server's reports and answer back down the
 * same tree. toXml writes an id into each request's element, and readStatus and takeAnswer use it
 * to find a child's element directly below its parent's. The tree is held twice, as QObject
 * parents for ownership and in m_children for order and traversal, so both must be kept in step.
 */
#include "corekit/requests/basic_request.h"

#include "corekit/text/name_text.h"

#include <QRandomGenerator>

#include <atomic>
#include <limits>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

const QString requestName = u"Request"_s;
const QString idName = u"Id"_s;
const QString typeName = u"Type"_s;

// The ids begin at a random number, so that the requests of an earlier designer are not mistaken for ours.
int nextId()
{
    static std::atomic<quint32> last{QRandomGenerator::global()->generate()};
    // The mask clears the sign bit, so ids stay within int and survive toInt(): 2147483647 is
    // followed by 0.
    return int(++last & quint32(std::numeric_limits<int>::max()));
}

const XmlNode *elementOf(const XmlNode &parent, int id)
{
    for (const XmlNode &child : parent.children)
        if (child.name == requestName && child.attribute(idName).toInt() == id)
            return &child;
    return nullptr;
}

} // namespace

QString formatSendResult(SendResult result, const QString &text)
{
    // Indexed by the enum's value, so the order must match SendResult.
    static const QString names[] = {u"Success"_s, u"Warning"_s, u"Error"_s};
    return u"<SendResult><%1>%2</%1></SendResult>"_s.arg(names[int(result)], toSanitizedUtf8(text).toHtmlEscaped());
}

BasicRequest::BasicRequest(RequestType type, BasicRequest *parent) : QObject(parent), m_type(type), m_id(nextId())
{
    if (parent)
        parent->m_children << this;
}

void BasicRequest::addChild(BasicRequest *child)
{
    child->setParent(this);
    // A child constructed with this parent is already listed; a second entry would send it twice.
    if (!m_children.contains(child))
        m_children << child;
}

XmlNode BasicRequest::toXml() const
{
    XmlNode request{requestName};
    request.setAttribute(typeName, QString::number(int(m_type))).setAttribute(idName, QString::number(m_id));
    fillRequestData(request);
    for (const BasicRequest *child : m_children)
        request.children.push_back(child->toXml());
    return request;
}

void BasicRequest::readStatus(const XmlNode &answer)
{
    if (const XmlNode *status = answer.child(u"Status"_s)) {
        m_state = RequestState(status->attribute(u"State"_s).toInt());
        m_status = status->text;
    }
    // A child that the report leaves out keeps its state and text.
    for (BasicRequest *child : m_children)
        if (const XmlNode *own = elementOf(answer, child->m_id))
            child->readStatus(*own);
}

void BasicRequest::end(RequestState state)
{
    m_state = state;
    // Children that are complete keep their own result, and nothing below them is visited.
    for (BasicRequest *child : m_children)
        if (!child->isComplete())
            child->end(state);
}

void BasicRequest::takeAnswer(const XmlNode &answer)
{
    static const XmlNode none{requestName};
    // A child without an element gets an empty one, so its processRelults still runs and a group
    // still emits its signal.
    for (BasicRequest *child : m_children) {
        const XmlNode *own = elementOf(answer, child->m_id);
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
