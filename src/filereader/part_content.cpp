#include "filereader/part_content.h"

#include <QByteArray>

#include <algorithm>
#include <array>
#include <vector>

namespace {

constexpr size_t pieceSize = 256 << 10;
constexpr int bitsOfLetter = 6;
constexpr int bitsOfByte = 8;
constexpr char base64Letters[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr char padding = '=';
constexpr signed char noLetter = -1;

constexpr std::array<signed char, 256> makeBase64Values()
{
    std::array<signed char, 256> values{};
    values.fill(noLetter);
    for (signed char i = 0; i < 64; ++i)
        values[size_t(base64Letters[i])] = i;
    return values;
}

constexpr std::array<signed char, 256> base64Values = makeBase64Values();

// Some programs encode a file in pieces and join them, so that padding stands between the lines. What a scanner or a mailing list
// has written below the last one is no content. Without padding it is known by its words, below a line that is shorter or holds
// no code. Other characters alone don't mean that: some servers part long lines with "!".
class Base64Decoder
{
public:
    QByteArray decode(QByteArrayView text)
    {
        QByteArray content;
        content.reserve(text.size());
        qsizetype start = 0;
        for (qsizetype end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', start)) {
            m_line.append(text.sliced(start, end - start));
            endLine(content);
            start = end + 1;
        }
        m_line.append(text.sliced(start));
        return content;
    }

    QByteArray finish()
    {
        QByteArray content;
        endLine(content);
        return content;
    }

    // True when the letters end within a group of four, and no padding says that this is the end.
    bool breaksOff() const { return m_bitCount != 0 && !m_isOver; }

private:
    void endLine(QByteArray &content)
    {
        const QByteArray line = std::exchange(m_line, {}).trimmed();
        m_isOver = m_isOver || isBelowContent(line);
        if (!m_isOver)
            decodeLine(line, content);
        if (m_longestLine == 0)
            m_hasBlanks = line.contains(' ');
        m_longestLine = std::max(m_longestLine, line.size());
        m_mayBeOver = line.size() < m_longestLine || std::ranges::none_of(line, isLetter);
    }

    static bool isLetter(char c) { return base64Values[uchar(c)] != noLetter; }

    bool isBelowContent(const QByteArray &line) const
    {
        const bool isFirst = m_longestLine == 0;
        if (isFirst || std::ranges::all_of(line, [=](char c) { return c == padding || isLetter(c); }))
            return false;
        const bool hasWords = line.contains(' ') && !m_hasBlanks;
        return m_hasPadding || (m_mayBeOver && hasWords);
    }

    void decodeLine(const QByteArray &line, QByteArray &content)
    {
        for (const char c : line) {
            if (c == padding) {
                m_hasPadding = true;
                m_bitCount = 0;
            }
            const signed char value = base64Values[uchar(c)];
            if (value == noLetter)
                continue;
            m_bits = m_bits << bitsOfLetter | quint32(value);
            m_bitCount += bitsOfLetter;
            if (m_bitCount < bitsOfByte)
                continue;
            m_bitCount -= bitsOfByte;
            content.append(char(m_bits >> m_bitCount));
        }
    }

    QByteArray m_line;
    qsizetype m_longestLine = 0;

    // The last line of content is mostly shorter than the others, and a blank one may follow.
    bool m_mayBeOver = false;

    quint32 m_bits = 0;
    int m_bitCount = 0;
    bool m_hasBlanks = false;
    bool m_hasPadding = false;
    bool m_isOver = false;
};

// The content with any other encoding taken off.
Owned<GMimeStream> decodedStream(GMimeStream *raw, GMimeContentEncoding encoding)
{
    Owned<GMimeStream> stream(g_mime_stream_filter_new(raw));
    if (encoding == GMIME_CONTENT_ENCODING_UUENCODE) { // The library loses the place in a large file when lines end with "\r\n".
        const Owned<GMimeFilter> filter(g_mime_filter_dos2unix_new(FALSE));
        g_mime_stream_filter_add(GMIME_STREAM_FILTER(stream.get()), filter.get());
    }
    if (encoding == GMIME_CONTENT_ENCODING_QUOTEDPRINTABLE || encoding == GMIME_CONTENT_ENCODING_UUENCODE) {
        const Owned<GMimeFilter> filter(g_mime_filter_basic_new(encoding, FALSE));
        g_mime_stream_filter_add(GMIME_STREAM_FILTER(stream.get()), filter.get());
    }
    return stream;
}

// Some programs end the name of the encoding with a semicolon, and then the library knows none.
GMimeContentEncoding encodingOf(GMimePart *part)
{
    const GMimeContentEncoding known = g_mime_data_wrapper_get_encoding(g_mime_part_get_content(part));
    const QByteArray named = g_mime_object_get_header(GMIME_OBJECT(part), "Content-Transfer-Encoding");
    return known == GMIME_CONTENT_ENCODING_DEFAULT ? g_mime_content_encoding_from_string(named.split(';').first().trimmed())
                                                   : known;
}

bool readPieces(GMimeStream *stream, const std::function<bool(QByteArrayView piece)> &take)
{
    std::vector<char> buffer(pieceSize);
    while (true) {
        const ssize_t size = g_mime_stream_read(stream, buffer.data(), buffer.size());
        if (size <= 0)
            return size == 0;
        if (!take({buffer.data(), size}))
            return false;
    }
}

} // namespace

qsizetype sizeOfContent(GMimePart *part)
{
    GMimeDataWrapper *content = g_mime_part_get_content(part);
    return content ? std::max<qsizetype>(0, g_mime_stream_length(g_mime_data_wrapper_get_stream(content))) : 0;
}

bool readContent(GMimePart *part, const std::function<bool(QByteArrayView piece)> &take)
{
    GMimeDataWrapper *content = g_mime_part_get_content(part);
    if (!content)
        return true;
    GMimeStream *raw = g_mime_data_wrapper_get_stream(content);
    if (g_mime_stream_reset(raw) != 0)
        return false;
    const GMimeContentEncoding encoding = encodingOf(part);
    const Owned<GMimeStream> stream = decodedStream(raw, encoding);
    if (encoding != GMIME_CONTENT_ENCODING_BASE64)
        return readPieces(stream.get(), take);
    Base64Decoder decoder;
    const auto decode = [&](QByteArrayView piece) { return take(decoder.decode(piece)); };
    return readPieces(stream.get(), decode) && take(decoder.finish());
}

bool breaksOff(GMimePart *part)
{
    GMimeDataWrapper *content = g_mime_part_get_content(part);
    if (!content || encodingOf(part) != GMIME_CONTENT_ENCODING_BASE64)
        return false;
    GMimeStream *raw = g_mime_data_wrapper_get_stream(content);
    const Owned<GMimeStream> stream = decodedStream(raw, GMIME_CONTENT_ENCODING_BASE64);
    Base64Decoder decoder;
    const auto decode = [&](QByteArrayView piece) {
        decoder.decode(piece);
        return true;
    };
    const bool isRead = g_mime_stream_reset(raw) == 0 && readPieces(stream.get(), decode);
    decoder.finish();
    return isRead && decoder.breaksOff();
}
