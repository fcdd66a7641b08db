/*
 * Takes the files that stand as uuencoded blocks within a plain text out of it. One pass goes
 * through the lines: a block that decodes up to its "end" becomes a file, and whatever else there
 * is goes byte for byte into the text that remains.
 */
#include "filereader/uuencoded_text.h"

#include "filereader/gmime_types.h"

#include <QRegularExpression>

#include <algorithm>
#include <optional>

using namespace Qt::StringLiterals;

namespace {

// Reads the lines of a text one after the other.
struct LineReader
{
    const QByteArray &text;
    qsizetype at = 0;

    std::optional<QByteArray> next()
    {
        if (at >= text.size())
            return std::nullopt;
        const qsizetype end = text.indexOf('\n', at);
        const QByteArray line = text.mid(at, end < 0 ? -1 : end - at);
        at = end < 0 ? text.size() : end + 1;
        return line.endsWith('\r') ? line.chopped(1) : line;
    }
};

// The first character tells how many bytes the line holds. Each four characters hold three of them. Blanks at the end may have
// been lost on the way, and some encoders add a checksum.
bool decodeLine(const QByteArray &line, QByteArray &content)
{
    constexpr int groupOfCharacters = 4;
    constexpr int groupOfBytes = 3;
    constexpr int checksum = 1;
    const auto isCode = [](char c) { return c >= ' ' && c <= '`'; };
    if (!std::ranges::all_of(line, isCode))
        return false;
    // "M" gives 77 - 32 = 45 bytes, hence 1 + 15 * 4 = 61 characters. The mask turns "`" into 0,
    // just as a blank.
    const int bytes = line.isEmpty() ? 0 : (line[0] - ' ') & 0x3F;
    const int length = 1 + (bytes + groupOfBytes - 1) / groupOfBytes * groupOfCharacters;
    if (line.size() > length + checksum)
        return false;
    // Puts back lost blanks and cuts off a checksum.
    const QByteArray whole = line.leftJustified(length, ' ', true) + '\n';
    QByteArray decoded(whole.size(), Qt::Uninitialized);
    // Each line is decoded afresh, as if "begin" had just been read, so state never carries over
    // from the line before.
    int state = GMIME_UUDECODE_STATE_BEGIN;
    guint32 rest = 0;
    const auto data = [](const char *text) { return reinterpret_cast<const unsigned char *>(text); };
    const size_t size = g_mime_encoding_uudecode_step(data(whole.constData()), size_t(whole.size()),
                                                      reinterpret_cast<unsigned char *>(decoded.data()), &state, &rest);
    content += decoded.left(std::min<qsizetype>(bytes, qsizetype(size)));
    return true;
}

std::optional<QByteArray> decodeUntilEnd(LineReader &lines)
{
    QByteArray content;
    while (const auto line = lines.next()) {
        // Must come before decoding, since small letters are no code and would reject the block.
        if (*line == "end")
            return content;
        if (!decodeLine(*line, content))
            break;
    }
    return std::nullopt;
}

} // namespace

QList<UuencodedFile> takeUuencodedFiles(QByteArray &text)
{
    static const QRegularExpression firstLine(u"^begin [0-7]{3,4} (.*\\S)\\s*$"_s);
    if (!text.startsWith("begin ") && !text.contains("\nbegin "))
        return {};
    QList<UuencodedFile> files;
    QByteArray rest;
    LineReader lines{text};
    for (qsizetype start = 0; start < text.size(); start = lines.at) {
        const QByteArray line = lines.next().value_or(QByteArray());
        const auto match = line.startsWith("begin ") ? firstLine.match(QString::fromLatin1(line)) : QRegularExpressionMatch();
        // A copy reads ahead. If the block fails, only its first line counts as text, and the
        // search goes on right below it.
        LineReader file = lines;
        const auto content = match.hasMatch() ? decodeUntilEnd(file) : std::nullopt;
        if (content) {
            // Latin-1 keeps each byte of the name as it was, so the caller can still find out its
            // encoding.
            files.append({match.captured(1).toLatin1(), *content});
            lines.at = file.at;
        } else {
            rest += text.mid(start, lines.at - start);
        }
    }
    // Not earlier, because the readers refer to this text.
    text = rest;
    return files;
}
