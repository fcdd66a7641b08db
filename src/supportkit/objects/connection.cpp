/*
 * Answers a script's questions about one connection by passing them on to the wrapped flow object,
 * the property helpers and the file helpers. The constructor takes the id, ticket and environment
 * of the root element; the id later tells which end of the connection is the far one. otherEnd()
 * looks that element up on each call, and the element id, folder name, file count and size all
 * rest on it. No answer is kept between calls.
 */
#include "supportkit/objects/connection.h"

#include "corekit/element/delivery.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/flow/flow.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/objects/property_values.h"
#include "supportkit/objects/tidewell.h"

using namespace Qt::StringLiterals;

Connection::Connection(const ZECore::FlowObject &connection, const TidewellBasic &root)
    : FrameworkObject(root.environment(), u"connection"_s), m_connection(connection), m_rootId(root.getFlowObject().getId()),
      m_ticket(root.ticket())
{
}

// With root A, a connection from A to B gives B, and one from B to A gives B as well. Without a
// flow the result is a default FlowObject, which the callers must be ready for.
ZECore::FlowObject Connection::otherEnd() const
{
    const ZECore::FlowPtr flow = m_connection.getFlow();
    const QString source = m_connection.sourceId();
    const QString otherId = source == m_rootId ? m_connection.destinationId() : source;
    return flow ? flow->getFlowObject(otherId) : ZECore::FlowObject();
}

QString Connection::getName() const
{
    return m_connection.getName();
}

QString Connection::getElementID() const
{
    return otherEnd().getId();
}

QString Connection::getFolderName() const
{
    return otherEnd().getName();
}

QString Connection::getConnectionType() const
{
    return m_connection.getType();
}

QString Connection::getPropertyValue(const QString &tag, JobBasic *job) const
{
    // The ticket of a job passed in goes before the one kept from the root, so one connection
    // object can be asked about several jobs.
    return propertyValue(m_connection, tag, job ? job->ticket() : m_ticket, *environment());
}

QStringList Connection::getPropertyValueList(const QString &tag, JobBasic *job) const
{
    return propertyValueList(m_connection, tag, job ? job->ticket() : m_ticket, *environment());
}

QString Connection::getPropertyEditor(const QString &tag) const
{
    return m_connection.getField(tag).getSubType();
}

bool Connection::isPropertyValueStatic(const QString &tag) const
{
    return !m_connection.getField(tag).isDynamic();
}

bool Connection::isPropertyValueActual(const QString &tag) const
{
    // The order matters: applies() is asked only about a field that exists, so an unknown tag
    // gives false.
    return m_connection.hasField(tag) && m_connection.applies(m_connection.getField(tag));
}

bool Connection::isOnHold() const
{
    return !m_connection.acceptFile();
}

int Connection::getFileCount(bool nested) const
{
    const QString folder = otherEnd().getFolderPath();
    if (folder.isEmpty())
        return 0;
    // The two ways count different things: for three visible files and one subfolder the plain
    // count is 4, while the nested one leaves the folder itself out and adds the files inside it.
    return nested ? ZECore::FileHandler::getFileCount(folder) : int(ZECore::namesIn(folder, ZECore::Names::OfVisible).size());
}

double Connection::getByteCount() const
{
    const QString folder = otherEnd().getFolderPath();
    return folder.isEmpty() ? 0 : double(ZECore::FileHandler::getByteCount(folder));
}

bool Connection::allowsSuccess() const
{
    // This and the next two methods put the same question for different levels, and their answers
    // don't depend on each other.
    return ZECore::takesLevel(m_connection, ZECore::ResultLevel::Success);
}

bool Connection::allowsWarning() const
{
    return ZECore::takesLevel(m_connection, ZECore::ResultLevel::Warning);
}

bool Connection::allowsError() const
{
    return ZECore::takesLevel(m_connection, ZECore::ResultLevel::Error);
}
