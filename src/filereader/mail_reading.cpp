#include "filereader/mail_reading.h"

#include "corekit/text/encode.h"
#include "corekit/text/name_text.h"
#include "filereader/gmime_types.h"
#include "filereader/mail_headers.h"
#include "filereader/mail_parts.h"
#include "filereader/part_content.h"

#include <QFile>
#include <QFileInfo>
#include <QHash>
#include <QMimeDatabase>
#include <QRegularExpression>
#include <QSet>

#include <fcntl.h>
#include <unistd.h>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

// Leaves room for the "._" of the companion, which holds what only a Mac's file system can.
constexpr int longestMacName = 250;

// Logos are smaller, and photos that somebody wants to have printed are larger.
constexpr qint64 largestDecoration = 100'000;

QString companionOf(const QString &path)
{
    const QFileInfo file(path);
    return file.path() + u"/._"_s + file.fileName();
}

class Folder
{
public:
    explicit Folder(const QString &path) : m_path(path) {}

    // A free name. When the file gets a companion, that one's name is free, too.
    MailFile newFile(const QString &wanted, const QString &suffix, bool hasCompanion)
    {
        QString name = wanted.trimmed().normalized(QString::NormalizationForm_C);
        if (name.isEmpty() || name == u".eml")
            name = u"attachment."_s + (suffix.isEmpty() ? u"dat"_s : suffix);
        // Thousands of files may have one name, so the search goes on where it has ended.
        int &number = m_lastNumbers[sanitizeNameKeepTail(name)];
        const auto next = [&] { return ++number == 1 ? name : numberedName(name, number); };
        QString free = next();
        while (QFileInfo::exists(pathOf(free)) || (hasCompanion && QFileInfo::exists(companionOf(pathOf(free)))))
            free = next();
        return {pathOf(free), free};
    }

private:
    QString pathOf(const QString &name) const { return m_path + u'/' + sanitizeNameKeepTail(name); }

    const QString m_path;
    QHash<QString, int> m_lastNumbers;
};

bool writeContent(QFile &file, GMimePart *part)
{
    return readContent(part, [&](QByteArrayView piece) { return file.write(piece.data(), piece.size()) == piece.size(); });
}

// Its lines end as they do in each mail on its way. Otherwise those of a text file in it would lose their carriage returns.
bool writeMessage(QFile &file, GMimeMessage *message)
{
    const std::unique_ptr<GMimeFormatOptions, decltype(&g_mime_format_options_free)> options(g_mime_format_options_new(),
                                                                                             g_mime_format_options_free);
    g_mime_format_options_set_newline_format(options.get(), GMIME_NEWLINE_FORMAT_DOS);
    const Owned<GMimeStream> stream(g_mime_stream_fs_new(::dup(file.handle())));
    return !message || (g_mime_object_write_to_stream(GMIME_OBJECT(message), options.get(), stream.get()) >= 0 &&
                        g_mime_stream_flush(stream.get()) == 0);
}

bool writeFile(QFile &file, const FileInMail &content)
{
    if (content.textPiece)
        return file.write(content.textPiece->content) == content.textPiece->content.size();
    if (GMIME_IS_MESSAGE_PART(content.part))
        return writeMessage(file, g_mime_message_part_get_message(GMIME_MESSAGE_PART(content.part)));
    return writeContent(file, GMIME_PART(content.part));
}

QString nameOf(const FileInMail &file)
{
    if (file.textPiece)
        return Helmfern::Encode::decodeName(file.textPiece->name);
    if (GMIME_IS_MESSAGE_PART(file.part)) {
        GMimeMessage *message = g_mime_message_part_get_message(GMIME_MESSAGE_PART(file.part));
        return message ? nameFromSubject(subjectOf(message), u".eml"_s) : QString();
    }
    const QString name = fileNameOf(file.part);
    if (!file.macPart)
        return name;
    return shortenName(name.isEmpty() ? fileNameOf(GMIME_OBJECT(file.macPart)) : name, longestMacName);
}

QString usualSuffix(const FileInMail &file)
{
    if (!file.part)
        return {};
    char *type = g_mime_content_type_get_mime_type(g_mime_object_get_content_type(file.part));
    const QString suffix = QMimeDatabase().mimeTypeForName(QString::fromUtf8(type)).preferredSuffix();
    g_free(type);
    return suffix;
}

template<typename Write>
bool writeNew(const QString &path, const Write &write)
{
    QFile file(path);
    return file.open(QIODevice::WriteOnly | QIODevice::NewOnly) && write(file) && file.flush();
}

// The companions of Macs go with their files wherever these go, and are no files of their own.
void leaveOutCompanions(QList<MailFile> &files)
{
    QSet<QString> companions;
    for (const MailFile &file : std::as_const(files))
        companions.insert(companionOf(file.path));
    files.removeIf([&](const MailFile &file) { return companions.contains(file.path); });
}

// The line that begins there, with its end.
QByteArrayView lineAt(const QByteArray &text, qsizetype start)
{
    const qsizetype end = text.indexOf('\n', start);
    return QByteArrayView(text).sliced(start, (end < 0 ? text.size() : end + 1) - start);
}

bool startsWithoutCase(QByteArrayView line, QByteArrayView start)
{
    return line.first(std::min(line.size(), start.size())).compare(start, Qt::CaseInsensitive) == 0;
}

// Some programs break a long header so that a line of blanks stands within it. Its rest then follows, such as " boundary=x", or,
// before the next empty line, a header that only mails have. "Name: Bea" may be what a web form or a text file begins with.
// Returns a place up to which the headers go on, or 0 when they end here.
qsizetype findHeaderBelow(const QByteArray &mail, qsizetype start)
{
    constexpr qsizetype mostHeaders = 100'000;
    constexpr qsizetype longestBeginning = 100;
    static const QRegularExpression restOfHeader(u"^[ \\t]+[a-z\\d*]+="_s, QRegularExpression::CaseInsensitiveOption);
    static const QRegularExpression header(u"^(?:content|message|mime|x)-[a-z-]+:"_s, QRegularExpression::CaseInsensitiveOption);
    for (qsizetype place = start; place < std::min(start + mostHeaders, mail.size());) {
        const QByteArrayView line = lineAt(mail, place);
        if (line == "\n" || line == "\r\n" || line.startsWith("--"))
            return 0;
        const QString beginning = QString::fromLatin1(line.first(std::min(line.size(), longestBeginning)));
        if (header.match(beginning).hasMatch() || (place == start && restOfHeader.match(beginning).hasMatch()))
            return place + line.size();
        place += line.size();
    }
    return 0;
}

// Some web forms end the headers with a line of blanks, and others leave out the empty line in front of base64. The library then
// takes the content for headers, and drops it.
QByteArray withEmptyLinesBelowHeaders(const QByteArray &mail)
{
    static const QRegularExpression base64(u"^[A-Za-z0-9+/]{40,}=*\\s*$"_s);
    enum { Headers, HeadersOfBase64, Content } place = Headers;
    QByteArray result;
    result.reserve(mail.size());
    qsizetype endOfKnownHeaders = 0; // Otherwise each of thousands of lines of blanks would look for the same header.
    for (qsizetype start = 0; start < mail.size();) {
        const QByteArrayView line = lineAt(mail, start);
        start += line.size();
        const QByteArrayView next = lineAt(mail, start);
        const bool isEmpty = line == "\n" || line == "\r\n";
        const bool mayEndHeaders = place != Content && !isEmpty && line.trimmed().isEmpty() && endOfKnownHeaders <= start;
        if (mayEndHeaders)
            endOfKnownHeaders = findHeaderBelow(mail, start);
        const bool isBlank = mayEndHeaders && endOfKnownHeaders == 0;
        const bool isContent = place == HeadersOfBase64 && base64.match(QString::fromLatin1(line)).hasMatch();
        if (isBlank || isContent)
            result += "\r\n";
        if (!isBlank)
            result += line;
        if (isEmpty || isBlank || isContent)
            place = Content;
        else if (line.startsWith("--") && startsWithoutCase(next, "content-")) // A boundary.
            place = Headers;
        else if (place == Headers && startsWithoutCase(line, "content-transfer-encoding: base64"))
            place = HeadersOfBase64;
    }
    return result;
}

// Set when the library drops a line because it is no header.
bool hasDroppedLines = false;

void noteDroppedLine(gint64, GMimeParserWarning problem, const char *, void *)
{
    hasDroppedLines = hasDroppedLines || problem == GMIME_CRIT_INVALID_HEADER_NAME;
}

Owned<GMimeMessage> parseMessage(GMimeStream *stream)
{
    static GMimeParserOptions *const options = g_mime_parser_options_new(); // The message may go on using them.
    g_mime_parser_options_set_warning_callback(options, noteDroppedLine, nullptr);
    const Owned<GMimeParser> parser(g_mime_parser_new_with_stream(stream));
    return Owned<GMimeMessage>(g_mime_parser_construct_message(parser.get(), options));
}

Owned<GMimeMessage> readMessage(const QString &path)
{
    g_mime_init();
    const Owned<GMimeStream> stream(g_mime_stream_fs_open(QFile::encodeName(path), O_RDONLY, 0, nullptr));
    if (!stream)
        return nullptr;
    Owned<GMimeMessage> message = parseMessage(stream.get());
    constexpr qint64 largestCorrected = 100'000'000; // It takes several times as much memory.
    QFile file(path);
    if (!hasDroppedLines || file.size() > largestCorrected || !file.open(QIODevice::ReadOnly))
        return message;
    const QByteArray original = file.readAll();
    QByteArray mail = original;
    if (mail.contains("\r\r\n\r\r\n")) // Some servers add a carriage return to each line end, although it has one.
        mail.replace("\r\r\n", "\r\n");
    const QByteArray corrected = withEmptyLinesBelowHeaders(mail);
    if (corrected == original)
        return message;
    const Owned<GMimeStream> copy(g_mime_stream_mem_new_with_buffer(corrected, size_t(corrected.size())));
    return parseMessage(copy.get());
}

// The headers about the content belong to the outermost part. A file that was only packed for a mail has no others.
bool hasHeaders(GMimeMessage *message)
{
    GMimeObject *content = g_mime_message_get_mime_part(message);
    return g_mime_header_list_get_count(g_mime_object_get_header_list(GMIME_OBJECT(message))) > 0 ||
           (content && g_mime_header_list_get_count(g_mime_object_get_header_list(content)) > 0);
}

// Some servers and scanners cut off a large mail. It then lacks the boundary at its end, which some web forms always leave out.
// So the last file must break off, too.
bool isCutOff(GMimeMessage *message, const QString &path, const MailParts &parts)
{
    constexpr qint64 longestFooter = 64 << 10;
    GMimeObject *root = g_mime_message_get_mime_part(message);
    GMimeObject *last = parts.files.empty() ? nullptr : parts.files.back().part;
    QFile file(path);
    if (!GMIME_IS_MULTIPART(root) || !GMIME_IS_PART(last) || !file.open(QIODevice::ReadOnly))
        return false;
    file.seek(std::max<qint64>(0, file.size() - longestFooter));
    const QByteArray end = QByteArray("--") + g_mime_multipart_get_boundary(GMIME_MULTIPART(root)) + "--";
    return !file.readAll().contains(end) && breaksOff(GMIME_PART(last));
}

} // namespace

QString takeMailApart(const QString &path, const QString &folder, qint64 mostFiles, MailContent &mail)
{
    const Owned<GMimeMessage> message = readMessage(path);
    if (!message || !hasHeaders(message.get()))
        return u"File '%1' is no mail"_s.arg(path);
    readHeaders(message.get(), mail);
    const MailParts parts = sortParts(message.get());
    if (!parts.isReadable)
        return u"The parts of mail '%1' can't be told apart"_s.arg(mail.data.subject);
    if (isCutOff(message.get(), path, parts))
        return u"The mail '%1' is cut off, and its last file is not whole"_s.arg(mail.data.subject);
    if (qint64(parts.files.size()) > mostFiles)
        return u"There is not enough free disk space for the %1 files in the mail '%2'"_s.arg(QString::number(parts.files.size()),
                                                                                              mail.data.subject);
    mail.data.text = parts.text;
    Folder names(folder);
    for (const FileInMail &part : parts.files) {
        MailFile file = names.newFile(nameOf(part), usualSuffix(part), part.macPart);
        const bool isWritten =
            writeNew(file.path, [&](QFile &to) { return writeFile(to, part); }) &&
            (!part.macPart || writeNew(companionOf(file.path), [&](QFile &to) { return writeContent(to, part.macPart); }));
        if (!isWritten)
            return u"Can't write attachment '%1'"_s.arg(file.path);
        file.isShownInText = part.isShownInText;
        if (file.isShownInText && QFileInfo(file.path).size() <= largestDecoration)
            QFile::remove(file.path);
        else
            mail.files << file;
    }
    leaveOutCompanions(mail.files);
    return {};
}
