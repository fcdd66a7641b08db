/*
 * Turns arbitrary text into names for files and folders, and the bytes of mail headers into text.
 * Where a name is cut, forbidden characters are replaced and the text is normalized first, because
 * normalizing changes the number of bytes. Header decoding collects the bytes of adjacent encoded
 * words and decodes them together once the charset changes or other text comes between.
 */
#include "corekit/text/name_text.h"

#include "corekit/text/encode.h"
#include "corekit/text/xml_characters.h"

#include <QRegularExpression>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// In bytes, on all usual file systems.
constexpr int longestName = 255;
// Counted in bytes with the dot. Anything longer after the last dot is treated as part of the
// name.
constexpr int longestSuffix = 32;

bool isForbiddenInNames(QStringView text, qsizetype at)
{
    const char16_t c = text[at].unicode();
    if (c < 0x20 || c == 0x7F || c == 0xFFFD || c == 0xFFFC)
        return true;
    return QStringView(u"*?\"<>|").contains(text[at]) || !isXmlCharacter(text, at);
}

// Slashes and colons are replaced only if the caller lists them. The checks read the untouched
// text, so one replacement cannot affect the check of its neighbour.
QString replaceForbidden(const QString &text, QStringView alsoForbidden = {})
{
    QString name = text;
    for (qsizetype i = 0; i < text.size(); ++i) {
        if (isForbiddenInNames(text, i) || alsoForbidden.contains(text[i]))
            name[i] = u'_';
    }
    return name;
}

int byteCount(QStringView text)
{
    return int(text.toUtf8().size());
}

// Whole characters only, with the accents that belong to them.
QString cutToBytes(QString text, int bytes)
{
    // Each character takes at least one byte.
    text.truncate(bytes);
    // Example: "a", "e" and a combining acute take 4 bytes. With a limit of 3, the accent goes
    // first and then its "e", which leaves "a".
    while (byteCount(text) > bytes) {
        while (!text.isEmpty() && text.back().isMark())
            text.chop(1);
        text.chop(text.size() > 1 && text.back().isLowSurrogate() ? 2 : 1);
    }
    // The truncation above may have split a surrogate pair.
    if (!text.isEmpty() && text.back().isHighSurrogate())
        text.chop(1);
    return text;
}

QString fitIntoName(const QString &name)
{
    return name == u"." || name == u".." ? QString(name.size(), u'_') : shortenName(name, longestName);
}

} // namespace

QString shortenName(const QString &name, int bytes)
{
    if (byteCount(name) <= bytes)
        return name;
    const qsizetype dot = name.lastIndexOf(u'.');
    // A dot at the start, as in ".profile", begins no suffix.
    const QString suffix = dot > 0 ? name.mid(dot) : QString();
    const int suffixBytes = byteCount(suffix);
    if (suffixBytes > std::min(longestSuffix, bytes / 2))
        return cutToBytes(name, bytes);
    // Example: "abcdefghij.pdf" with 10 bytes keeps the 4 of ".pdf" and cuts the rest to 6, giving
    // "abcdef.pdf".
    return cutToBytes(name.left(name.size() - suffix.size()), bytes - suffixBytes) + suffix;
}

QString sanitizeName(const QString &text)
{
    return replaceForbidden(text).normalized(QString::NormalizationForm_C);
}

QString sanitizeNameKeepTail(const QString &text)
{
    return fitIntoName(replaceForbidden(text, u":/\\").normalized(QString::NormalizationForm_C));
}

QString sanitizeFileName(const QString &text)
{
    const QString composed = sanitizeNameKeepTail(text);
    const QString decomposed = composed.normalized(QString::NormalizationForm_D);
    constexpr int roomForVersion = 3;
    // A Korean syllable of 3 bytes may decompose into 9. Then 28 of them fit into the 252 bytes,
    // while 29 stay composed.
    return byteCount(decomposed) <= longestName - roomForVersion ? decomposed : composed;
}

QString numberedName(const QString &name, int number)
{
    const QString tag = u'-' + QString::number(number);
    // The tag is plain ASCII, so its size is also its byte count. Room is made before it is
    // inserted, which keeps the total within the limit.
    QString numbered = shortenName(name, longestName - int(tag.size()));
    const qsizetype dot = numbered.lastIndexOf(u'.');
    return numbered.insert(dot > 0 ? dot : numbered.size(), tag);
}

QString toSanitizedUtf8(const QString &text)
{
    QString clean = text;
    for (qsizetype i = 0; i < text.size(); ++i) {
        // One unit replaces one unit, and a text without such characters comes back equal;
        // CDATAFixer::isNeededFor relies on that.
        if (!isXmlCharacter(text, i))
            clean[i] = QChar::ReplacementCharacter;
    }
    return clean;
}

namespace {

// Bytes of neighbouring encoded words: mailers part them in the middle of a character.
struct EncodedBytes
{
    QByteArray charset;
    QByteArray bytes;

    QString take()
    {
        // This empties the store, so a call with nothing pending adds no text.
        const QByteArray data = std::exchange(bytes, {});
        const bool tellsNothing = charset.toLower().contains("ascii");
        const QString text = tellsNothing ? QString() : Helmfern::Encode::decodeAsNamed(charset, data);
        // The text is empty for an unknown charset or a disproved "UTF-8"; the bytes themselves
        // then decide.
        return text.isEmpty() ? Helmfern::Encode::decodeName(data) : text;
    }
};

std::optional<QByteArray> decodeQuotedPrintable(const QByteArray &payload)
{
    QByteArray bytes;
    for (qsizetype i = 0; i < payload.size(); ++i) {
        const char c = payload[i];
        if (c == '=') {
            bool isHex = false;
            const int value = payload.mid(i + 1, 2).toInt(&isHex, 16);
            // toInt would also accept a sign, as in "=+F", hence the check of the first digit. An
            // escape cut off at the end makes the word malformed, too.
            if (!isHex || i + 2 >= payload.size() || !std::isxdigit(uchar(payload[i + 1])))
                return std::nullopt;
            bytes += char(value);
            i += 2;
        } else if (c != '\0') {
            bytes += c == '_' ? ' ' : c;
        }
    }
    return bytes;
}

std::optional<QByteArray> decodePayload(const QRegularExpressionMatch &word)
{
    const QByteArray payload = word.captured(3).toLatin1();
    if (word.captured(2).toUpper() == u"Q")
        return decodeQuotedPrintable(payload);
    // fromBase64 skips invalid characters by default, so only Q words can be malformed.
    return QByteArray::fromBase64(payload);
}

} // namespace

QString decodeMailHeaderText(const QByteArray &header)
{
    if (!header.contains("=?"))
        return Helmfern::Encode::decodeName(header);
    // A language after the charset, as in "utf-8*en", is matched but not captured.
    static const QRegularExpression encodedWord(u"=\\?([^?*\\s]+)(?:\\*[^?\\s]*)?\\?([QqBb])\\?(.*?)\\?="_s);
    const QByteArray line = QByteArray(header).replace("\r", "").replace("\n", "");
    const QString text = QString::fromLatin1(line); // One letter for each byte.
    QString result;
    EncodedBytes pending;
    qsizetype done = 0;
    for (auto words = encodedWord.globalMatch(text); words.hasNext();) {
        const QRegularExpressionMatch word = words.next();
        const auto bytes = decodePayload(word);
        // A malformed word stays as it is.
        if (!bytes)
            continue;
        // Positions in text are also positions in line. A skipped malformed word lies after done
        // and so becomes part of this piece.
        const QString between = Helmfern::Encode::decodeName(line.mid(done, word.capturedStart() - done));
        // The blanks between two words belong to neither.
        const bool isBlank = between.trimmed().isEmpty();
        const QByteArray charset = word.captured(1).toLatin1();
        // Pending bytes must be decoded before their charset is replaced and before the text
        // between is added. Two UTF-8 words ending in C3 and starting with A9 stay together and
        // give "é".
        if (!isBlank || charset.compare(pending.charset, Qt::CaseInsensitive) != 0)
            result += pending.take();
        if (!isBlank)
            result += between;
        pending.charset = charset;
        pending.bytes += *bytes;
        done = word.capturedEnd();
    }
    result += pending.take();
    const QString rest = Helmfern::Encode::decodeName(line.mid(done));
    return rest.trimmed().isEmpty() ? result : result + rest;
}

} // namespace ZECore
