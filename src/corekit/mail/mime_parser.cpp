/*
 * Takes a mail file apart with gmime, and writes the text of a mail to a file. Parsing reads the
 * headers first and then walks the tree of parts: body text gathers in memory, while attachments
 * go to the folder at once and are listed as they are created. The first part with a failed write
 * makes the walk pass over the rest, and what has been written is then removed again by means of
 * that list. So a file must be in the list before its content is written, and companions may leave
 * the list only after success.
 */
#include "corekit/mail/mime_parser.h"

#include "corekit/files/archive.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/job_name.h"
#include "corekit/mail/html_text.h"
#include "corekit/mail/uuencoded_text.h"
#include "corekit/text/encode.h"
#include "corekit/text/name_text.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QMimeDatabase>
#include <QStringConverter>

#include <fcntl.h>
#pragma push_macro("signals") // glib's headers use this name.
#undef signals
#include <gmime/gmime.h>
#pragma pop_macro("signals")

#include <memory>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

constexpr int longestSubjectInName = 200;
constexpr int attachmentRights = 0666; // The umask narrows them.

// Leaves room for the "._" of the companion.
constexpr int longestMacName = 250;

template<typename Object>
struct Unreference
{
    void operator()(Object *object) const { g_object_unref(object); }
};
// Only for objects whose reference is handed to us. What gmime's getters return still belongs to
// the message, and wrapping it here would release it twice.
template<typename Object>
using Owned = std::unique_ptr<Object, Unreference<Object>>;

// Takes over the string and frees it. Null gives an empty text.
QString takeText(char *text)
{
    const QString copy = QString::fromUtf8(text);
    g_free(text);
    return copy;
}

// Each answer has a colon in its subject, which needs no checksum. What is cut off does.
QString nameFromSubject(const QString &subject, const QString &suffix)
{
    const QString legal = sanitizeNameKeepTail(subject);
    const QString name = shortenName(legal, longestSubjectInName) + suffix;
    // Compares lengths, so a character replaced by another doesn't count as cut. When 200
    // characters are left of 300, 200 < 300 asks for a checksum. The subject is counted in
    // composed form, where a letter and its separate accent are one character.
    const bool isCut = name.size() - suffix.size() < subject.normalized(QString::NormalizationForm_C).size();
    // The checksum is that of the whole subject, so two long subjects that differ only at the end
    // still get different names.
    return isCut ? JobName::withChecksum(name, subject.toUtf8()) : name;
}

QString addressText(InternetAddressList *list)
{
    return list ? takeText(internet_address_list_to_string(list, nullptr, FALSE)) : QString();
}

// We decode the raw header ourselves, since many mailers break the rules that gmime insists on.
QString headerText(GMimeMessage *message, const char *name)
{
    GMimeHeader *header = g_mime_header_list_get_header(g_mime_object_get_header_list(GMIME_OBJECT(message)), name);
    const QByteArray raw = header ? g_mime_header_get_raw_value(header) : nullptr;
    QStringDecoder utf8(QStringDecoder::Utf8);
    const QString plain = utf8(raw); // Newer mailers write UTF-8 as it is.
    // The decoder has seen an error only once its result has become a QString, so the order
    // matters. Fewer characters than bytes means that there was a real multibyte sequence: "Grüße"
    // has 7 bytes and 5 characters. Equal lengths mean plain seven-bit text, which may still be in
    // an encoding like ISO-2022-JP and is left to the decoder below.
    const bool isUtf8 = !utf8.hasError() && plain.size() < raw.size();
    if (isUtf8 && !raw.contains("=?"))
        return plain.simplified();
    // Also handles encoded words, even when raw UTF-8 stands beside them. simplified() turns the
    // line breaks of a folded header into single spaces.
    return decodeMailHeaderText(raw, EncodeEnvironment::runningInJapaneseEnvironment()).simplified();
}

void readHeaders(GMimeMessage *message, EmailData &mail)
{
    mail.messageId = QString::fromUtf8(g_mime_message_get_message_id(message));
    mail.subject = headerText(message, "Subject");
    mail.date = headerText(message, "Date");
    mail.from = addressText(g_mime_message_get_from(message));
    mail.sender = addressText(g_mime_message_get_sender(message));
    if (mail.sender.isEmpty())
        mail.sender = headerText(message, "X-Sender");
    mail.replyTo = addressText(g_mime_message_get_reply_to(message));
    mail.to = addressText(g_mime_message_get_to(message));
    mail.cc = addressText(g_mime_message_get_cc(message));
}

// Collects what the walk over one mail finds. It keeps a reference to the caller's list, which
// must outlive it.
class Parts
{
public:
    Parts(const QString &folder, QList<MailPart> &attachments) : m_folder(folder), m_attachments(attachments) {}

    void take(GMimeObject *parent, GMimeObject *part)
    {
        // A multipart is only a container, and its children come in calls of their own. The walk
        // can't be stopped from here, so after a problem each further part is passed over.
        if (GMIME_IS_MULTIPART(part) || isSignature(parent, part) || !problem.isEmpty())
            return;
        if (isMacFile(parent))
            takeMacFile(GMIME_MULTIPART(parent), GMIME_PART(part));
        else if (GMIME_IS_MESSAGE_PART(part))
            saveMessage(GMIME_MESSAGE_PART(part));
        else if (GMIME_IS_PART(part) && !takeText(GMIME_PART(part)))
            save(GMIME_PART(part), QString::fromUtf8(g_mime_part_get_filename(GMIME_PART(part))));
    }

    // Mails often carry the same text twice, as plain text and as HTML. Ask only after the walk,
    // since the plain text may come after the HTML.
    QString text() const { return m_plain.isEmpty() ? textOfHtml(m_html) : m_plain; }

    // Empty as long as all writing has succeeded.
    QString problem;

private:
    // The mailer of the sender has added it, and nobody wants it as a job.
    static bool isSignature(GMimeObject *parent, GMimeObject *part)
    {
        return GMIME_IS_MULTIPART_SIGNED(parent) &&
               g_mime_multipart_get_part(GMIME_MULTIPART(parent), GMIME_MULTIPART_SIGNED_SIGNATURE) == part;
    }

    // A Mac sends one file in two parts: what only its own file system can hold, and then the content.
    static bool isMacFile(GMimeObject *object)
    {
        if (!GMIME_IS_MULTIPART(object) ||
            !g_mime_content_type_is_type(g_mime_object_get_content_type(object), "multipart", "appledouble"))
            return false;
        GMimeMultipart *parts = GMIME_MULTIPART(object);
        // With any other number or kind of parts, they are taken like those of an ordinary
        // multipart. takeMacFile() relies on this check for its casts.
        return g_mime_multipart_get_count(parts) == 2 && GMIME_IS_PART(g_mime_multipart_get_part(parts, 0)) &&
               GMIME_IS_PART(g_mime_multipart_get_part(parts, 1));
    }

    void takeMacFile(GMimeMultipart *file, GMimePart *part)
    {
        // Called for each of the two parts. Nothing happens at the first; the second writes both,
        // because the companion's path derives from the one that the content gets.
        GMimePart *first = GMIME_PART(g_mime_multipart_get_part(file, 0));
        if (part == first)
            return;
        const char *name = g_mime_part_get_filename(part);
        const QString wanted = QString::fromUtf8(name ? name : g_mime_part_get_filename(first));
        const MailPart content = save(part, shortenName(wanted, longestMacName));
        // Goes past newAttachment(), since a number of its own would part the companion from its
        // file.
        if (problem.isEmpty())
            saveAs({AppleDouble::companionOf(content.path), content.name, contentType(GMIME_OBJECT(first))}, first);
    }

    // Text without a file name is the body. Some mailers part it where the writer has put an attachment between two sentences.
    // Returns false for any other part.
    bool takeText(GMimePart *part)
    {
        GMimeContentType *type = g_mime_object_get_content_type(GMIME_OBJECT(part));
        const bool isHtml = g_mime_content_type_is_type(type, "text", "html");
        QString &place = isHtml ? m_html : m_plain;
        const char *disposition = g_mime_object_get_disposition(GMIME_OBJECT(part));
        const bool isAttachment = g_mime_part_get_filename(part) || (disposition && qstricmp(disposition, "attachment") == 0);
        if (isAttachment || (!isHtml && !g_mime_content_type_is_type(type, "text", "plain")))
            return false;
        const Owned<GMimeStream> memory(g_mime_stream_mem_new());
        if (GMimeDataWrapper *content = g_mime_part_get_content(part))
            g_mime_data_wrapper_write_to_stream(content, memory.get());
        // The bytes belong to the stream, so they are copied before it goes. The transfer encoding
        // is undone by now, the charset is not.
        const GByteArray *bytes = g_mime_stream_mem_get_byte_array(GMIME_STREAM_MEM(memory.get()));
        QByteArray data(reinterpret_cast<const char *>(bytes->data), qsizetype(bytes->len));
        // Each round cuts one file out of the data, so that only the words around the files are
        // decoded as text.
        while (const auto file = isHtml ? std::nullopt : takeUuencodedFile(data))
            save(*file);
        const char *charset = g_mime_content_type_get_parameter(type, "charset");
        const QString text = charset ? Helmfern::Encode::decodeWith(charset, data) : QString();
        if (!place.isEmpty() && !place.endsWith(u'\n'))
            place += u'\n';
        // Without a charset, or when decoding by it gives nothing, decode() gets the bytes without
        // that hint.
        place += text.isEmpty() ? Helmfern::Encode::decode(data) : text;
        return true;
    }

    MailPart save(GMimePart *part, const QString &name)
    {
        const MailPart attachment = newAttachment(name, contentType(GMIME_OBJECT(part)));
        saveAs(attachment, part);
        return attachment;
    }

    void saveAs(const MailPart &attachment, GMimePart *part)
    {
        GMimeDataWrapper *content = g_mime_part_get_content(part);
        // A part without content becomes an empty file, not a problem.
        write(attachment, [&](GMimeStream *file) { return !content || g_mime_data_wrapper_write_to_stream(content, file) >= 0; });
    }

    void save(const UuencodedFile &file)
    {
        write(newAttachment(Helmfern::Encode::decodeName(file.name), u"application/octet-stream"_s), [&](GMimeStream *stream) {
            return g_mime_stream_write(stream, file.content, size_t(file.content.size())) == file.content.size();
        });
    }

    void saveMessage(GMimeMessagePart *part)
    {
        GMimeMessage *message = g_mime_message_part_get_message(part);
        // Without a message the name stays empty, and newAttachment() finds one.
        const QString name = message ? nameFromSubject(headerText(message, "Subject"), u".eml"_s) : QString();
        write(newAttachment(name, "message/rfc822"), [&](GMimeStream *file) {
            return !message || g_mime_object_write_to_stream(GMIME_OBJECT(message), nullptr, file) >= 0;
        });
    }

    template<typename Write>
    void write(const MailPart &attachment, const Write &content)
    {
        // O_EXCL lets the opening fail when something has taken the name since newAttachment()
        // looked, instead of overwriting it.
        const Owned<GMimeStream> file(
            g_mime_stream_fs_open(QFile::encodeName(attachment.path), O_WRONLY | O_CREAT | O_EXCL, attachmentRights, nullptr));
        // Listed before the content is written, so that parseMailFile() also removes a
        // half-written file. One that could not be created is not listed, as the file under that
        // name may be somebody else's.
        if (file)
            m_attachments.append(attachment);
        if (!file || !content(file.get()) || g_mime_stream_flush(file.get()) != 0)
            problem = u"Can't write attachment '%1'"_s.arg(attachment.path);
    }

    static QString contentType(GMimeObject *part)
    {
        // Needs the qualified name, because the member takeText() hides the function.
        return ZECore::takeText(g_mime_content_type_get_mime_type(g_mime_object_get_content_type(part)));
    }

    MailPart newAttachment(const QString &wanted, const QString &type) const
    {
        const QString suffix = QMimeDatabase().mimeTypeForName(type).preferredSuffix();
        QString name = wanted.trimmed().normalized(QString::NormalizationForm_C);
        // A bare ".eml" comes from a mail without a subject and counts as no name. An unknown type
        // has no suffix and gives "attachment.dat".
        if (name.isEmpty() || name == u".eml")
            name = u"attachment."_s + (suffix.isEmpty() ? u"dat"_s : suffix);
        const auto pathOf = [this](const QString &each) { return m_folder + u'/' + sanitizeNameKeepTail(each); };
        const QString first = name;
        // Finds earlier attachments of the same mail too, since each is written before the next
        // asks for a name. The number is always put to the first name: a third "a.pdf" gets 3 in
        // place of 2, not both.
        for (int number = 2; QFileInfo::exists(pathOf(name)); ++number)
            name = numberedName(first, number);
        return {pathOf(name), name, type};
    }

    const QString m_folder;
    QList<MailPart> &m_attachments;
    QString m_plain;
    QString m_html;
};

// A "._" file goes with its file wherever that goes, and is no attachment of its own.
void leaveOutCompanions(QList<MailPart> &attachments)
{
    // Collects all companions before removing any, since one may be listed before its file. Only
    // the list changes; the files stay in the folder. A "._" file whose own file is not listed
    // remains an attachment.
    QSet<QString> companions;
    for (const MailPart &attachment : std::as_const(attachments))
        companions.insert(AppleDouble::companionOf(attachment.path));
    attachments.removeIf([&](const MailPart &attachment) { return companions.contains(attachment.path); });
}

Owned<GMimeMessage> readMessage(const QString &file)
{
    // gmime must be set up before its first use. The static does this once, even when several
    // threads come at the same time.
    static const bool isReady = (g_mime_init(), true);
    const Owned<GMimeStream> stream(isReady ? g_mime_stream_fs_open(QFile::encodeName(file), O_RDONLY, 0, nullptr) : nullptr);
    if (!stream)
        return nullptr;
    const Owned<GMimeParser> parser(g_mime_parser_new_with_stream(stream.get()));
    return Owned<GMimeMessage>(g_mime_parser_construct_message(parser.get(), nullptr));
}

} // namespace

bool MimeParser::parseMailFile(const QString &file, const QString &folder, EmailData &mail, QList<MailPart> &attachments,
                               QString &error)
{
    mail = {};
    attachments.clear();
    const Owned<GMimeMessage> message = readMessage(file);
    // gmime can make a message out of almost any file, so one without a single header counts as no
    // mail.
    if (!message || g_mime_header_list_get_count(g_mime_object_get_header_list(GMIME_OBJECT(message.get()))) == 0) {
        error = u"File '%1' is no mail"_s.arg(file);
        return false;
    }
    readHeaders(message.get(), mail);
    Parts parts(folder, attachments);
    // gmime takes a plain C function, so the lambda captures nothing and gets the parts through
    // the pointer.
    g_mime_message_foreach(
        message.get(),
        [](GMimeObject *parent, GMimeObject *part, gpointer all) { static_cast<Parts *>(all)->take(parent, part); }, &parts);
    mail.text = parts.text();
    error = parts.problem;
    if (error.isEmpty()) {
        // Only after success: the removal below goes by the list, and a companion missing from it
        // would stay behind.
        leaveOutCompanions(attachments);
        return true;
    }
    for (const MailPart &attachment : attachments)
        (void)FileHandler::remove(attachment.path);
    attachments.clear();
    return false;
}

std::optional<MailPart> MimeParser::saveText(const EmailData &mail, const QString &folder, QString &error)
{
    const QString name = nameFromSubject(mail.subject.isEmpty() ? u"No subject"_s : mail.subject, u".txt"_s);
    QFile file(folder + u'/' + name);
    const QByteArray text = Helmfern::Encode::encodeUtf8(mail.text, true);
    // The steps must keep this order: a short write counts as failure, and Qt's own buffer has to
    // be emptied before the file is flushed by its name.
    if (file.open(QIODevice::WriteOnly) && file.write(text) == text.size() && file.flush() && FileHandler::flush(file.fileName()))
        return MailPart{file.fileName(), name, u"text/plain"_s};
    error = file.errorString();
    return std::nullopt;
}

} // namespace ZECore
