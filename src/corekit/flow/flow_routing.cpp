/*
 * Works out from an element's type, its connections and their hold marks where its jobs lie and
 * whether it takes more. acceptFile and hasNonHoldOutgoingConnection call each other, but this
 * ends after one step, because a connection answers from its own hold field.
 */
#include "corekit/flow/flow.h"
#include "corekit/flow/flow_data.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QDir>

// Which way jobs can take from an element.
using namespace Qt::StringLiterals;

namespace ZECore {

QString FlowObject::getFolderPath() const
{
    const FieldData *path = m_data ? m_data->find(u"Path"_s) : nullptr;
    if (!path || !keepsJobs())
        return {};
    // An ordinary path is normalized: "/jobs//in/../out" becomes "/jobs/out". The automanaged mark
    // is no path, so the attribute beside it is returned as stored.
    if (path->value != XMLValues::AUTOMANAGED)
        return QDir::cleanPath(path->value);
    const QString *managed = findAttribute(*path->attributes, u"AutomanagedPath"_s);
    return managed ? *managed : QString();
}

bool FlowObject::isEndFolder() const
{
    const FlowPtr owner = getFlow();
    const bool holdsJobs = is(ElementType::Folder) || is(ElementType::ArchiveHierarchy);
    // Outside a flow the connections are unknown, and the answer is false.
    return owner && holdsJobs && owner->getOutgoingConnections(getId()).isEmpty();
}

bool FlowObject::acceptFile() const
{
    if (isConnection())
        return !getFieldAsBool(XMLKey::HOLD);
    if (getFieldAsString(XMLKey::CATEGORY) == "folder"_L1 || is(ElementType::Checkpoint))
        return true; // Jobs wait there while its connections are on hold.
    const FlowPtr owner = getFlow();
    // The test for no connections is needed, since hasNonHoldOutgoingConnection is false for an
    // empty list. With two connections, one on hold still accepts, both on hold do not.
    return !owner || owner->getOutgoingConnections(getId()).isEmpty() || hasNonHoldOutgoingConnection();
}

bool FlowObject::hasNonHoldOutgoingConnection() const
{
    const FlowPtr owner = getFlow();
    const QList<FlowObject> connections = owner ? owner->getOutgoingConnections(getId()) : QList<FlowObject>();
    return std::ranges::any_of(connections, [](const FlowObject &connection) { return connection.acceptFile(); });
}

// The mark stands on the field Type of a plug-in's definition.
bool FlowObject::uses3rdPartyApplication() const
{
    const FieldData *type = m_data ? m_data->find(u"Type"_s) : nullptr;
    const QString *mark = type ? findAttribute(*type->attributes, u"Uses3rdPartyApplication"_s) : nullptr;
    return mark && mark->compare("true"_L1, Qt::CaseInsensitive) == 0;
}

bool FlowObject::canHaveLeaveOriginalsProperty() const
{
    return isWatchedFolder() || is(ElementType::FTPReceive) || is(ElementType::MailReceive);
}

} // namespace ZECore
