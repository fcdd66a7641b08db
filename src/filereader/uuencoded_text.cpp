#include "filereader/uuencoded_text.h"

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
// been lost on the way.
bool decodeLine(const QByteArray &line, QByteArray &content)
{
    constexpr int bitsOfCharacter = 6;
    constexpr int groupOfCharacters = 4;
    constexpr int groupOfBytes = 3;
    const auto isCode = [](char c) { return c >= ' ' && c <= '`'; };
    const auto valueAt = [&](qsizetype i) { return i < line.size() ? (line[i] - ' ') & 0x3F : 0; };
    if (!std::ranges::all_of(line, isCode))
        return false;
    const int bytes = valueAt(0);
    const int groups = (bytes + groupOfBytes - 1) / groupOfBytes;
    const int longestLine = 1 + groups * groupOfCharacters + 1; // Some encoders add a checksum.
    if (line.size() > longestLine)
        return false;
    QByteArray decoded;
    for (int group = 0; group < groups; ++group) {
        quint32 bits = 0;
        for (int i = 0; i < groupOfCharacters; ++i)
            bits = bits << bitsOfCharacter | quint32(valueAt(1 + group * groupOfCharacters + i));
        decoded.append(char(bits >> 16)).append(char(bits >> 8)).append(char(bits));
    }
    content += decoded.left(bytes);
    return true;
}

std::optional<QByteArray> decodeUntilEnd(LineReader &lines)
{
    QByteArray content;
    while (const auto line = lines.next()) {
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
        LineReader file = lines;
        const auto content = match.hasMatch() ? decodeUntilEnd(file) : std::nullopt;
        if (content) {
            files.append({match.captured(1).toLatin1(), *content});
            lines.at = file.at;
        } else {
            rest += text.mid(start, lines.at - start);
        }
    }
    text = rest;
    return files;
}
