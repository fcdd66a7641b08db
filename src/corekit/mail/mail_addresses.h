#pragma once

#include <QByteArray>
#include <QList>
#include <QString>

namespace ZECore {

struct MailAddress
{
    QString name;
    QString address;
};

// Entries are separated by commas, semicolons or line ends. An address that stands there again is left out: some servers deliver
// a mail as often as they are told its recipient.
QList<MailAddress> parseMailAddresses(const QString &list);

// The address as mail servers write it: the domain "müller.example" is "xn--mller-kva.example" for them.
QByteArray transportForm(const QString &address);

// Leaves ASCII as it is and writes other text as encoded words. A line break in the text never reaches the header.
QByteArray encodeMailHeader(const QString &text);

// The list as a header holds it.
QByteArray formatMailAddresses(const QList<MailAddress> &);

} // namespace ZECore
