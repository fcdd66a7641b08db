#include "corekit/mail/mail_addresses.h"

#include <QRegularExpression>
#include <QStringList>
#include <QUrl>

#include <algorithm>

using namespace Qt::StringLiterals;

namespace ZECore {

QList<MailAddress> parseMailAddresses(const QString &list)
{
    // A comma between quotes belongs to a name. A line break always ends an entry: in an address it would begin an SMTP command.
    static const QRegularExpression entryPattern(u"(?:\"[^\"\\r\\n]*\"|[^,;\\r\\n\"])+"_s);
    static const QRegularExpression named(u"^\"?(.*?)\"?\\s*<([^<>]*)>$"_s);
    QList<MailAddress> addresses;
    for (auto entries = entryPattern.globalMatch(list); entries.hasNext();) {
        const QString entry = entries.next().captured().trimmed();
        const auto parts = named.match(entry);
        MailAddress address =
            parts.hasMatch() ? MailAddress{parts.captured(1).trimmed(), parts.captured(2)} : MailAddress{{}, entry};
        address.address.removeIf([](QChar c) { return c.isSpace() || !c.isPrint(); });
        const bool isKnown = std::ranges::any_of(addresses, [&](const MailAddress &known) {
            return known.address.compare(address.address, Qt::CaseInsensitive) == 0;
        });
        if (!address.address.isEmpty() && !isKnown)
            addresses.append(address);
    }
    return addresses;
}

QByteArray transportForm(const QString &address)
{
    const qsizetype startOfDomain = address.lastIndexOf(u'@') + 1;
    const QString domain = address.mid(startOfDomain);
    const bool isAscii = std::all_of(domain.begin(), domain.end(), [](QChar c) { return c <= u'~'; });
    const QByteArray encoded = isAscii ? QByteArray() : QUrl::toAce(domain);
    return encoded.isEmpty() ? address.toUtf8() : address.left(startOfDomain).toUtf8() + encoded;
}

QByteArray encodeMailHeader(const QString &text)
{
    constexpr int longestPlainHeader = 900; // A line of a mail may have 998 characters, with the name of the header.
    constexpr int bytesOfEncodedWord = 45;
    const QString line = text.simplified();
    const bool isAscii = std::all_of(line.begin(), line.end(), [](QChar c) { return c >= u' ' && c <= u'~'; });
    if (isAscii && !line.contains(u"=?") && line.size() < longestPlainHeader)
        return line.toLatin1();
    QByteArrayList words; // An encoded word holds whole characters and is at most 75 long.
    QByteArray bytes;
    const auto endWord = [&] { words.append("=?UTF-8?B?" + std::exchange(bytes, {}).toBase64() + "?="); };
    for (const char32_t character : line.toUcs4()) {
        const QByteArray next = QString::fromUcs4(&character, 1).toUtf8();
        if (bytes.size() + next.size() > bytesOfEncodedWord)
            endWord();
        bytes += next;
    }
    endWord();
    return words.join("\r\n ");
}

QByteArray formatMailAddresses(const QList<MailAddress> &addresses)
{
    QByteArrayList entries;
    for (const MailAddress &entry : addresses) {
        const QByteArray address = transportForm(entry.address.simplified().remove(u' '));
        const QByteArray name = encodeMailHeader(QString(entry.name).remove(u'"').remove(u'\\'));
        const bool isPlain = !name.startsWith("=?");
        const QByteArray shownName = isPlain ? '"' + name + '"' : name;
        entries.append(name.isEmpty() ? address : shownName + " <" + address + '>');
    }
    return entries.join(",\r\n ");
}

} // namespace ZECore
