#pragma once

#include <QDateTime>
#include <QString>

namespace ZECore {

// Both forms hold local time: T and Z are mere letters, and nobody converts to UTC. A text that is no time reads as an invalid
// one.

// "02.05.2024 10:15:30.123"
QString ticketTime(const QDateTime & = QDateTime::currentDateTime());
QDateTime fromTicketTime(const QString &text);

// "2024-05-02T10:15:30.123Z"
QString stampTime(const QDateTime & = QDateTime::currentDateTime());
QDateTime fromStampTime(const QString &text);

} // namespace ZECore
