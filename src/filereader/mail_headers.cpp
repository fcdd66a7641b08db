/*
 * Turns the raw bytes of a mail's headers into text, addresses and file names. readHeaders fills
 * the mail's data from one message; subjectOf and fileNameOf answer for a single item. Apart from
 * the message id, values start at rawHeader, which unfolds them, and are then decoded by their
 * encoded words, by the character set of a parameter or, failing both, by decodeUnmarked or the
 * Encode helpers. GMime parses address lists only after their encoded names are decoded and
 * quoted. No message's data is kept between calls.
 */
#include "filereader/mail_headers.h"

#include "corekit/text/encode.h"
#include "corekit/text/name_text.h"

#include <QMap>
#include <QRegularExpression>

#include <algorithm>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

// ISO-2022-JP changes its character set so.
constexpr char startOfJapanese[] = "\x1b$";

// The header without its line breaks; empty when there is none.
QByteArray rawHeader(GMimeObject *object, const char *name)
{
    GMimeHeader *header = g_mime_header_list_get_header(g_mime_object_get_header_list(object), name);
    QByteArray raw = header ? g_mime_header_get_raw_value(header) : nullptr;
    // The order matters: with "\r" gone, "\r\n\t" is "\n\t" and becomes a blank. Where a line goes
    // on with a blank, that blank stays, so "a\r\n\tb" and "a\r\n b" both give "a b".
    return raw.replace('\r', "").replace("\n\t", " ").replace('\n', "").trimmed();
}

QByteArray rawHeader(GMimeMessage *message, const char *name)
{
    return rawHeader(GMIME_OBJECT(message), name);
}

QString decodeHeader(const QByteArray &raw)
{
    return raw.contains("=?") ? decodeMailHeaderText(raw) : decodeUnmarked(raw);
}

QString headerText(GMimeMessage *message, const char *name)
{
    return decodeHeader(rawHeader(message, name)).simplified();
}

// Addresses

// Decodes the names, so that GMime need not do it. A comma in a name must not part the list.
QByteArray withPlainNames(const QByteArray &header)
{
    // Encoded words with only blanks between them are one match, since a long name may be split
    // over several. Quotes around them are matched too, as new ones are set below.
    static const QRegularExpression names(
        u"\"?(=\\?[^?\\s]+\\?[QqBb]\\?[^?]*\\?=(?:\\s*=\\?[^?\\s]+\\?[QqBb]\\?[^?]*\\?=)*)\"?"_s);
    // Latin-1 makes one character of each byte, so the positions found in the text hold for the
    // header too.
    const QString text = QString::fromLatin1(header);
    QByteArray result;
    qsizetype done = 0;
    for (auto found = names.globalMatch(text); found.hasNext();) {
        const QRegularExpressionMatch match = found.next();
        QString name = decodeHeader(match.captured(1).toLatin1()).simplified();
        // Backslashes come first, or those put before quotes would be doubled.
        name.replace(u'\\', u"\\\\"_s).replace(u'"', u"\\\""_s);
        result += header.mid(done, match.capturedStart() - done) + '"' + name.toUtf8() + '"';
        done = match.capturedEnd();
    }
    return result + header.mid(done);
}

Owned<InternetAddressList> addressesIn(GMimeMessage *message, const char *name)
{
    QByteArray header = rawHeader(message, name);
    // The decoded names go in as UTF-8, so the rest of the header must be UTF-8 as well.
    if (!Helmfern::Encode::isValidUtf8(header))
        header = Helmfern::Encode::decodeName(header).toUtf8();
    return Owned<InternetAddressList>(internet_address_list_parse(nullptr, withPlainNames(header)));
}

QString addressText(GMimeMessage *message, const char *name)
{
    const Owned<InternetAddressList> list = addressesIn(message, name);
    // FALSE leaves the names unencoded. The string is ours to free; for a missing list it is null,
    // which gives an empty text.
    char *text = list ? internet_address_list_to_string(list.get(), nullptr, FALSE) : nullptr;
    const QString copy = QString::fromUtf8(text);
    g_free(text);
    return copy.simplified();
}

// The first one that is complete: "Müller, Anna <a@x>" without quotes are two for GMime.
QString firstAddress(InternetAddressList *list)
{
    for (int i = 0; list && i < internet_address_list_length(list); ++i) {
        InternetAddress *entry = internet_address_list_get_address(list, i);
        const QString address = INTERNET_ADDRESS_IS_MAILBOX(entry)
                                    ? QString::fromUtf8(internet_address_mailbox_get_addr(INTERNET_ADDRESS_MAILBOX(entry)))
                                    : firstAddress(internet_address_group_get_members(INTERNET_ADDRESS_GROUP(entry)));
        // "Müller" has no "@", so the search goes on to "a@x". A group is searched through its
        // members.
        if (address.contains(u'@'))
            return address.simplified().remove(u' ');
    }
    return {};
}

// Programs that answer by themselves, and reports about mails that could not be delivered, say so in one of these ways.
bool isWrittenByProgram(GMimeMessage *message)
{
    const QByteArray submitted = rawHeader(message, "Auto-Submitted").toLower();
    const bool hasNoReturnPath = rawHeader(message, "Return-Path") == "<>";
    const bool isAnswer = !rawHeader(message, "X-Autoreply").isEmpty() || !rawHeader(message, "X-Autorespond").isEmpty() ||
                          rawHeader(message, "Precedence").toLower() == "auto_reply";
    // "Auto-Submitted: no" marks a mail that a person sent; another value, such as "auto-replied",
    // tells of a program.
    return (!submitted.isEmpty() && !submitted.startsWith("no")) || hasNoReturnPath || isAnswer;
}

// File names

using Parameters = QMap<QByteArray, QByteArray>;

// Reads the text between two quotes. A backslash in front of another letter is one of a Windows path.
QByteArray takeQuoted(const QByteArray &header, qsizetype &at)
{
    QByteArray value;
    for (++at; at < header.size() && header[at] != '"'; ++at) {
        const char next = at + 1 < header.size() ? header[at + 1] : '\0';
        if (header[at] == '\\' && (next == '"' || next == '\\'))
            ++at;
        value += header[at];
    }
    // Goes on to the next semicolon after the closing quote, or to -1, which ends the loop in
    // parametersOf.
    at = header.indexOf(';', at);
    return value;
}

// `attachment; filename="a.pdf"`: the values by their names in small letters.
Parameters parametersOf(const QByteArray &header)
{
    Parameters parameters;
    for (qsizetype at = header.indexOf(';'); at >= 0 && at < header.size();) {
        const qsizetype equals = header.indexOf('=', ++at);
        if (equals < 0)
            break;
        // A piece without "=" is skipped: from "x; name=a" the split leaves "name".
        const QByteArray name = header.mid(at, equals - at).split(';').last().trimmed().toLower();
        at = equals + 1;
        while (at < header.size() && header[at] == ' ')
            ++at;
        if (at < header.size() && header[at] == '"') {
            parameters.insert(name, takeQuoted(header, at));
            continue;
        }
        const qsizetype end = header.indexOf(';', at);
        parameters.insert(name, header.mid(at, end < 0 ? -1 : end - at).trimmed());
        at = end;
    }
    return parameters;
}

// A long value comes in pieces, "name*0", "name*1*" and so on. Those that end with an asterisk are percent-encoded, and the first
// one then begins with the character set.
QString valueInPieces(const Parameters &parameters, const QByteArray &name)
{
    QByteArray bytes;
    bool isEncoded = false;
    const auto add = [&](const QByteArray &key) {
        const bool isPieceEncoded = parameters.contains(key + '*');
        if (!isPieceEncoded && !parameters.contains(key))
            return false;
        isEncoded = isEncoded || isPieceEncoded;
        bytes += isPieceEncoded ? QByteArray::fromPercentEncoding(parameters[key + '*']) : parameters[key];
        return true;
    };
    if (parameters.contains(name + '*')) {
        add(name);
    } else {
        // Pieces count from 0 and end at the first missing number. They are joined before
        // decoding, as a character may be split between two: "name*0*=utf-8''a%20" and
        // "name*1=b.pdf" become "utf-8''a b.pdf", then "a b.pdf".
        for (int piece = 0; add(name + '*' + QByteArray::number(piece)); ++piece) {
        }
    }
    // An apostrophe in a value that isn't encoded is part of the name, not the end of a character
    // set.
    const qsizetype endOfCharset = isEncoded ? bytes.indexOf('\'') : -1;
    const qsizetype endOfLanguage = endOfCharset < 0 ? -1 : bytes.indexOf('\'', endOfCharset + 1);
    if (endOfLanguage < 0)
        return Helmfern::Encode::decodeName(bytes);
    const QByteArray value = bytes.mid(endOfLanguage + 1);
    const QString text = Helmfern::Encode::decodeAsNamed(bytes.first(endOfCharset), value);
    return text.isEmpty() ? Helmfern::Encode::decodeName(value) : text;
}

QString parameterText(const QByteArray &header, const QByteArray &name)
{
    const Parameters parameters = parametersOf(header);
    // The encoded or split form wins over the plain parameter, which may stand beside it.
    const QString text = valueInPieces(parameters, name);
    if (!text.isEmpty())
        return text;
    const QByteArray value = parameters.value(name);
    return value.contains("=?") || value.contains(startOfJapanese) ? decodeHeader(value) : Helmfern::Encode::decodeName(value);
}

// Some programs send the whole path on the writer's disk.
QString withoutWindowsFolders(const QString &name)
{
    static const QRegularExpression start(u"^(?:[A-Za-z]:\\\\|\\\\)"_s);
    // "C:\docs\a.pdf" gives "a.pdf", but "docs\a.pdf" stays whole, as a backslash may belong to a
    // name.
    return name.contains(start) ? name.section(u'\\', -1) : name;
}

} // namespace

QString decodeUnmarked(const QByteArray &text)
{
    // ISO-2022-JP uses only bytes below 0x80, so it passes for ASCII; its escape sequence must be
    // looked for too.
    const bool isAscii = std::all_of(text.begin(), text.end(), [](char c) { return uchar(c) < 0x80; });
    if (isAscii && !text.contains(startOfJapanese))
        return QString::fromLatin1(text);
    return text.contains(startOfJapanese) ? Helmfern::Encode::decodeWith("ISO-2022-JP", text) : Helmfern::Encode::decode(text);
}

QString subjectOf(GMimeMessage *message)
{
    return headerText(message, "Subject");
}

QString fileNameOf(GMimeObject *part)
{
    const QString name = parameterText(rawHeader(part, "Content-Disposition"), "filename");
    return withoutWindowsFolders(name.isEmpty() ? parameterText(rawHeader(part, "Content-Type"), "name") : name);
}

void readHeaders(GMimeMessage *message, MailContent &mail)
{
    EmailData &data = mail.data;
    data.messageId = QString::fromUtf8(g_mime_message_get_message_id(message));
    data.subject = subjectOf(message);
    data.date = headerText(message, "Date");
    data.from = addressText(message, "From");
    data.sender = addressText(message, "Sender");
    if (data.sender.isEmpty())
        data.sender = headerText(message, "X-Sender");
    data.replyTo = addressText(message, "Reply-To");
    data.to = addressText(message, "To");
    data.cc = addressText(message, "Cc");
    // The temporary list lives until the end of this statement; firstAddress returns a text of its
    // own.
    mail.senderAddress = firstAddress(addressesIn(message, "From").get());
    mail.isAutomatic = isWrittenByProgram(message);
}
