#pragma once

#include "corekit/flow/flow.h"
#include "corekit/tickets/ijt.h"

#include <QDateTime>
#include <QString>
#include <QStringList>

namespace ZECore {

// What an element that sends jobs away tells about one of them.
struct NetworkToolsTrafficLightLogInfo
{
    // The root element of the summary: "FtpSend" or "MailSend".
    QString kind;
    QString fileName;
    QString baseName;
    QString prefix;
    QString activeFileName;
    // The last step in the job's history.
    QString occurrence;
    qint64 bytes = 0;
    qint64 files = 0;
    QString suffix;
    bool isFile = true;
    int priority = 0;
    quint64 arrivalStamp = 0;
    QString flow;
    QString element;
    QString user;
    QString server;
    uint port = 0;
    QDateTime started;
    QDateTime finished;
    // The remote path, or the recipients.
    QString target;
    QString submitter;
    QStringList fileList;
};

// Which connections leave an element that sends jobs away, and the summary that travels over them.
struct NetworkToolsTrafficLightHelper
{
    static bool hasOutgoingConnections(const Flow &flow, const QString &elementId);

    // True when a connection takes the data of a job that has failed.
    static bool hasDataErrorConnection(const Flow &flow, const QString &elementId);

    // True when a connection takes the log of a job that was sent.
    static bool hasLogSuccessConnection(const Flow &flow, const QString &elementId);

    // True when a connection takes a job that was sent, with its log attached.
    static bool hasDataWithLogSuccessConnection(const Flow &flow, const QString &elementId);

    // The type and the time of the last step in the job's history.
    static QString getMostRecentOccurrence(const IJT &ticket);

    // Writes the summary into the folder and returns its path. Empty when it can't be written.
    static QString generateXmlResult(const NetworkToolsTrafficLightLogInfo &info, const QString &folder);
};

} // namespace ZECore
