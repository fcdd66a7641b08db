/*
 * Holds what submit points and checkpoints have in common: the folder check, log records, history
 * entries and additions to a ticket. A log message starts in record, which fills in flow and
 * element, and goes through report, which asks isWorthARecord before anything reaches the log.
 * That throttle lives in the Capacity instance and not in the point, because a point lasts for one
 * request only.
 */
#include "server/points/remote_point.h"

#include "corekit/base/capacity.h"
#include "corekit/base/time_text.h"
#include "corekit/files/file_handler.h"
#include "corekit/metadata/metadata_manager.h"
#include "corekit/users/user_db.h"
#include "env/xml_key.h"

#include <QDir>

using namespace ZECore;
using namespace Qt::StringLiterals;

// The name is taken as a lease and laid to rest while the lease is still held, so of two threads
// that report the same at once only one gets true. With a pause of one second, a repetition after
// 0.5 seconds gets false.
bool isWorthARecord(const QString &user, const QString &text, std::chrono::seconds pause)
{
    const QString name = user + u": "_s + text;
    const Lease record = Capacity::instance().take({{name}});
    if (record)
        Capacity::instance().rest(name, pause);
    return bool(record);
}

QString submitterOf(const IJFSubmitInfo &info)
{
    // A job submitted in February under a name that its present bearer has had since March gets
    // the mark; one from April doesn't. Without a known date the name stays unmarked.
    const QString since = UserDBManager::instance().hasNameSince(info.userName);
    const bool isTheirs = since.isEmpty() || fromTicketTime(info.submitTime) >= fromStampTime(since);
    return isTheirs ? info.userName : info.userName + formerUserMark;
}

RemotePoint::RemotePoint(const FlowObject &element, const QString &user)
    : m_element(element), m_flow(element.getFlow()), m_folder(QDir::cleanPath(element.getFolderPath())), m_user(user)
{
}

FlowObject RemotePoint::withId(const QList<FlowObject> &elements, const QString &id)
{
    const auto found = std::ranges::find(elements, id, &FlowObject::getId);
    return found == elements.end() ? FlowObject() : *found;
}

bool RemotePoint::hasBackingFolder(const QString &emptyPathText, const QString &missingFolderText) const
{
    if (m_folder.isEmpty()) {
        reportSight(record(LogType::Error, emptyPathText));
        return false;
    }
    // Also asked when a flow starts, where a share that hangs would keep all others from starting.
    if (const auto folder = FileHandler::infoOf(m_folder); folder && folder->isDir())
        return true;
    LogMessage missing = record(LogType::Error, missingFolderText, m_folder);
    missing.folder = m_folder;
    reportSight(missing);
    return false;
}

LogMessage RemotePoint::record(LogType type, const QString &text, const QString &argument, const QString &jobId) const
{
    LogMessage message{type, text, argument};
    message.flow = m_flow->getFlowName();
    message.element = getName();
    message.ticket = jobId;
    return message;
}

void RemotePoint::report(const LogMessage &message, std::chrono::seconds pause) const
{
    // The text counts before its placeholders are filled in, so failures with two different files
    // within the pause make one record. The folder keeps points with equal texts apart.
    if (isWorthARecord(m_user, m_folder + u": "_s + message.text, pause))
        Logging::instance().log(message);
}

OccurrenceFullInfo RemotePoint::occurrence(const QString &type) const
{
    OccurrenceFullInfo entry;
    entry.type = type;
    entry.module = Logging::instance().moduleName();
    entry.flow = m_flow->getFlowName();
    entry.element = getName();
    entry.elementId = getId();
    return entry;
}

void RemotePoint::attachUserAddress(IJT &ticket) const
{
    if (!m_element.getFieldAsBool(XMLKey::USEREMAILINFO))
        return;
    const QStringList addresses = UserDBManager::instance().getUserEmail(m_user);
    if (!addresses.isEmpty())
        ticket.addEmailInfo({EmailInfo{.addresses = {addresses.first()}}});
}

std::optional<QString> RemotePoint::attachFields(IJT &ticket, const QList<MetadataToFill> &fields, const char *place) const
{
    if (fields.isEmpty())
        return QString();
    MetadataManager &datasets = MetadataManager::instance();
    const QString name = m_element.getFieldAsString(XMLKey::DATASETNAME);
    if (datasets.createDataset(ticket, name, u"XML"_s, MetadataManager::createQuillonMetadata(fields).toXml(1, true)))
        return datasets.getDatasetPath(ticket, name);
    log_assert(u"Failed to attach dataset"_s, place);
    return std::nullopt;
}
