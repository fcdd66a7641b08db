#pragma once

#include "corekit/tickets/ijt.h"

#include <QSharedData>

namespace ZECore {

// What a ticket holds. Only the two source files of IJT see it.
struct IJTData : QSharedData
{
    QString id;
    QString familyId;
    QString makerId;
    QString flowId;
    QString flowName;
    QString activeFileName;
    QString activeFileNameTime;

    // The folder in which the job's users see it, while its file lies elsewhere. Else empty.
    QString homeFolder;
    QString fileIdentity;
    QString fileOwner;
    QString owner;
    QString copiedForConnection;
    QString deletionCheckTime;
    QString hiddenMark = QStringLiteral("No");
    QString locationPath;
    QString originalPath;
    QString originalName;
    QString checkpointEnterTime;
    QString checkpointLock;
    IJTState state = IJTState::New;
    int priority = 0;
    quint64 arrivalStamp = 0;
    quint32 part = 0;
    int resultCount = 0;
    bool failedOnce = false;
    bool leftFlow = false;
    bool needsFlush = false;
    bool hasSiblings = false;
    IJTAction action;
    QString jobState;
    QString jobStateTime;
    QString stamp;
    QString stampFolder;
    std::optional<IJFSubmitInfo> submitInfo;
    QList<EmailInfo> emails;
    QList<std::pair<QString, QString>> privateData;
    QList<DatasetEntry> datasets;
    QList<OccurrenceFullInfo> occurrences;
    ProblemJobInfo problem;
    OpenStep step;
};

} // namespace ZECore
