#pragma once

#include "corekit/flow/flow.h"
#include "corekit/tickets/ijt.h"

#include <QDateTime>
#include <QString>
#include <QStringList>

namespace ZECore {

struct NetworkToolsTrafficLightLogInfo // what an element that sends jobs away tells about one of them
{
    QString kind, fileName, baseName, prefix, activeFileName, occurrence;
    qint64 bytes = 0, files = 0;
    QString suffix;
    bool isFile = true;
    int priority = 0;
    quint64 arrivalStamp = 0;
    QString flow, element, user, server;
    uint port = 0;
    QDateTime started, finished;
    QString target, submitter; // target: the remote path, or the recipients
    QStringList fileList;
};

// Which connections leave an element that sends jobs away, and the summary that travels over them.
struct NetworkToolsTrafficLightHelper
{
    static bool hasOutgoingConnections(const Flow &, const QString &elementId);
    static bool hasDataErrorConnection(const Flow &, const QString &elementId);
    static bool hasLogSuccessConnection(const Flow &, const QString &elementId);
    static bool hasDataWithLogSuccessConnection(const Flow &, const QString &elementId);
    static QString getMostRecentOccurrence(const IJT &);                                              // its type and time
    static QString generateXmlResult(const NetworkToolsTrafficLightLogInfo &, const QString &folder); // path, or empty
};

} // namespace ZECore
