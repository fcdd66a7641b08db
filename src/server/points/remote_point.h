#pragma once

#include "corekit/flow/flow.h"
#include "corekit/log/log_message.h"
#include "corekit/tickets/ijt.h"

#include <QList>
#include <QString>

#include <chrono>
#include <optional>

// True once in that time for each user and text. Ask it before you log what somebody can cause without a pause, or he fills the
// log.
bool isWorthARecord(const QString &user, const QString &text, std::chrono::seconds pause = std::chrono::seconds(1));

// Who has submitted the job, marked as a former user when somebody else may have that name by now.
QString submitterOf(const ZECore::IJFSubmitInfo &info);

// What submit points and checkpoints share: an element with a backing folder, which remote users may be allowed to use. An
// object is made for one request from a snapshot of the flow, and keeps no state. Any thread may use one.
class RemotePoint
{
public:
    QString getId() const { return m_element.getId(); }
    QString getName() const { return m_element.getName(); }

protected:
    RemotePoint(const ZECore::FlowObject &element, const QString &user);

    // The element of this id among `elements`, or a null object.
    static ZECore::FlowObject withId(const QList<ZECore::FlowObject> &elements, const QString &id);

    // True when the backing folder exists. Otherwise one of the two texts is reported as an error.
    bool hasBackingFolder(const QString &emptyPathText, const QString &missingFolderText) const;

    // A log record that names the flow and the element. What is about a job needs its id: a record without one is shown to all
    // remote users of the point.
    ZECore::LogMessage record(ZECore::LogType type, const QString &text, const QString &argument = {},
                              const QString &jobId = {}) const;

    // Logs it, but only once in that time for each user, point and text.
    void report(const ZECore::LogMessage &, std::chrono::seconds pause = std::chrono::seconds(1)) const;

    // The same for what everybody finds who only looks at the point. The server and its clients do so again and again.
    void reportSight(const ZECore::LogMessage &message) const { report(message, std::chrono::hours(1)); }

    // A history entry of this type at the element.
    ZECore::OccurrenceFullInfo occurrence(const QString &type) const;

    // Adds the user's first e-mail address to the ticket, if the element asks for it.
    void attachUserAddress(ZECore::IJT &ticket) const;

    // Stores the filled-in fields as the element's dataset and returns the path of its file, which the caller removes if the
    // ticket is not saved. The path is empty when there are no fields. Nothing is returned when the file can't be written: the
    // user must learn of it, since the job would go its way without what he has filled in.
    std::optional<QString> attachFields(ZECore::IJT &ticket, const QList<ZECore::MetadataToFill> &fields,
                                        const char *place) const;

    ZECore::FlowObject m_element;
    ZECore::FlowPtr m_flow;
    QString m_folder;

    // Empty when the server acts by itself.
    QString m_user;
};
