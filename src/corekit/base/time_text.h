#pragma once

#include <QDateTime>
#include <QString>

namespace ZECore {

// Local time in both forms; T and Z are letters, nobody converts to UTC. What is no time reads as an invalid one.
QString ticketTime(const QDateTime & = QDateTime::currentDateTime()); // "02.05.2024 10:15:30.123"
QDateTime fromTicketTime(const QString &);
QString stampTime(const QDateTime & = QDateTime::currentDateTime()); // "2024-05-02T10:15:30.123Z"
QDateTime fromStampTime(const QString &);

} // namespace ZECore
