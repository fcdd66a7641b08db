#pragma once

#include <QByteArray>
#include <QList>
#include <QString>

namespace ZECore {

struct MailAddress
{
    QString name, address;
};

QList<MailAddress> parseMailAddresses(const QString &list); // parted by commas, semicolons or line ends
QByteArray encodeMailHeader(const QString &text);           // ASCII as it is, else encoded words; never a line break of its own
QByteArray formatMailAddresses(const QList<MailAddress> &); // for a header

} // namespace ZECore
