/*
 * Walks a mail's tree of MIME parts and sorts it into one readable text and a list of files. take
 * sends containers to takeAll and readable texts to takeText, and keeps other parts as files;
 * takeAll joins the texts of its children or lets bestOf choose among alternatives. On the way,
 * HTML texts leave the ids of their pictures in m_shownIds, from which sort marks the files shown
 * in the text once the walk is over. Failed reads and stray boundaries clear isReadable for the
 * whole mail.
 */
#include "filereader/mail_parts.h"

#include "corekit/mail/html_text.h"
#include "corekit/text/encode.h"
#include "filereader/flowed_text.h"
#include "filereader/mail_headers.h"
#include "filereader/part_content.h"

#include <QRegularExpression>
#include <QUrl>

#include <algorithm>

using namespace Qt::StringLiterals;

namespace {

bool hasType(GMimeObject *part, const char *type, const char *subtype = "*")
{
    return g_mime_content_type_is_type(g_mime_object_get_content_type(part), type, subtype);
}

bool isMarkedAsAttachment(GMimeObject *part)
{
    const char *disposition = g_mime_object_get_disposition(part);
    return disposition && qstricmp(disposition, "attachment") == 0;
}

bool isText(GMimeObject *part)
{
    const bool isReadableType = hasType(part, "text", "plain") || hasType(part, "text", "html");
    // A text with a file name is a file, even when it isn't marked as an attachment.
    return GMIME_IS_PART(part) && isReadableType && !isMarkedAsAttachment(part) && fileNameOf(part).isEmpty();
}

bool isMacFile(GMimeMultipart *parts)
{
    return hasType(GMIME_OBJECT(parts), "multipart", "appledouble") && g_mime_multipart_get_count(parts) == 2 &&
           GMIME_IS_PART(g_mime_multipart_get_part(parts, 0)) && GMIME_IS_PART(g_mime_multipart_get_part(parts, 1));
}

bool isBlank(const QString &text)
{
    return std::all_of(text.begin(), text.end(), [](QChar c) { return c.isSpace(); });
}

// Part of the text, as it reads without markup.
struct Text
{
    QString content;
    bool isHtml = false;
};

// Which form of one text counts.
Text bestOf(const std::vector<Text> &forms)
{
    constexpr int muchMore = 3;
    const auto find = [&](bool isHtml) {
        return std::ranges::find_if(forms, [=](const Text &form) { return form.isHtml == isHtml && !isBlank(form.content); });
    };
    const auto plain = find(false);
    const auto html = find(true);
    if (plain == forms.end())
        return html == forms.end() ? Text() : *html;
    // Plain text wins unless the HTML is over three times as long, with blanks simplified: beside
    // 100 plain characters, 300 of HTML lose and 301 win. So a short plain stub doesn't hide the
    // real text.
    const bool saysMore =
        html != forms.end() && html->content.simplified().size() > muchMore * plain->content.simplified().size();
    return saysMore ? *html : *plain;
}

class Sorting
{
public:
    MailParts sort(GMimeObject *root)
    {
        m_parts.text = take(root).content;
        // Must follow the walk: a picture may come before the HTML that names it. A file without a
        // part counts as not shown.
        for (FileInMail &file : m_parts.files)
            file.isShownInText = file.part && isShown(file.part);
        return std::move(m_parts);
    }

private:
    // Returns the text in the part, and keeps its files.
    Text take(GMimeObject *part)
    {
        if (GMIME_IS_MULTIPART(part))
            return takeAll(GMIME_MULTIPART(part));
        // A mail without content gives a null part, which falls through to the empty text.
        if (part && isText(part))
            return takeText(GMIME_PART(part));
        if (GMIME_IS_PART(part) || GMIME_IS_MESSAGE_PART(part))
            m_parts.files.push_back({.part = part});
        return {};
    }

    Text takeAll(GMimeMultipart *parent)
    {
        if (isMacFile(parent)) {
            m_parts.files.push_back(
                {.part = g_mime_multipart_get_part(parent, 1), .macPart = GMIME_PART(g_mime_multipart_get_part(parent, 0))});
            return {};
        }
        const int count = g_mime_multipart_get_count(parent);
        // With no children found, the text before the first boundary is taken instead.
        if (count == 0)
            return takeStrayText(g_mime_multipart_get_prologue(parent));
        std::vector<Text> texts;
        for (int i = 0; i < count; ++i) {
            // The signature is kept neither as text nor as a file.
            const bool isSignature = GMIME_IS_MULTIPART_SIGNED(parent) && i == GMIME_MULTIPART_SIGNED_SIGNATURE;
            if (!isSignature)
                texts.push_back(take(g_mime_multipart_get_part(parent, i)));
        }
        return hasType(GMIME_OBJECT(parent), "multipart", "alternative") ? bestOf(texts) : join(texts);
    }

    Text takeStrayText(const QByteArray &text)
    {
        static const QRegularExpression boundary(u"^--\\S"_s, QRegularExpression::MultilineOption);
        const QString content = decodeUnmarked(text);
        // A line such as "--abc" is taken for a boundary that GMime could not use, so the mail
        // counts as not readable. The signature mark "-- " doesn't match, as a blank follows.
        m_parts.isReadable = m_parts.isReadable && !content.contains(boundary);
        return {content};
    }

    static Text join(std::vector<Text> texts)
    {
        // Without the blank ones, a single text can be returned as it is, with its isHtml.
        std::erase_if(texts, [](const Text &text) { return isBlank(text.content); });
        if (texts.size() == 1)
            return std::move(texts.front());
        Text all;
        for (const Text &text : texts) {
            if (!all.content.isEmpty() && !all.content.endsWith(u'\n'))
                all.content += u'\n';
            all.content += text.content;
            // One HTML piece makes the whole count as HTML when an enclosing alternative compares
            // its forms.
            all.isHtml = all.isHtml || text.isHtml;
        }
        return all;
    }

    Text takeText(GMimePart *part)
    {
        QByteArray data; // It may be as large as the mail.
        data.reserve(sizeOfContent(part));
        const bool isRead = readContent(part, [&](QByteArrayView piece) {
            data.append(piece);
            return true;
        });
        m_parts.isReadable = m_parts.isReadable && isRead;
        if (hasType(GMIME_OBJECT(part), "text", "html")) {
            const QString html = decode(part, data);
            // Needs the markup, which textOfHtml removes. The ids are noted even if bestOf later
            // takes the plain form.
            notePictures(html);
            return {ZECore::textOfHtml(html), true};
        }
        for (const UuencodedFile &file : takeUuencodedFiles(data))
            m_parts.files.push_back({.textPiece = file});
        const QString text = decode(part, data);
        return {typeParameter(part, "format") == "flowed" ? joinFlowedLines(text, typeParameter(part, "delsp") == "yes") : text};
    }

    static QByteArray typeParameter(GMimePart *part, const char *name)
    {
        return QByteArray(g_mime_content_type_get_parameter(g_mime_object_get_content_type(GMIME_OBJECT(part)), name)).toLower();
    }

    static QString decode(GMimePart *part, const QByteArray &data)
    {
        const QByteArray charset = typeParameter(part, "charset");
        // Mails marked as ASCII may hold other bytes; decodeUnmarked handles both.
        const bool tellsNothing = charset.isEmpty() || charset.contains("ascii");
        const QString text = tellsNothing ? QString() : Helmfern::Encode::decodeAsNamed(charset, data);
        return text.isEmpty() ? decodeUnmarked(data) : text;
    }

    // HTML names the pictures that come with it by their ids.
    void notePictures(const QString &html)
    {
        // Such addresses may be percent-encoded while the part's id is not: "cid:a%40b" must
        // become "a@b" to match.
        static const QRegularExpression address(u"\\bcid:([^\"'\\s<>)]+)"_s, QRegularExpression::CaseInsensitiveOption);
        for (auto found = address.globalMatch(html); found.hasNext();)
            m_shownIds.insert(QUrl::fromPercentEncoding(found.next().captured(1).toUtf8()));
    }

    // Other kinds of pictures than these are made to be printed.
    bool isShown(GMimeObject *part) const
    {
        static const QRegularExpression names(u"\\.(?:gif|png|jpe?g|webp|bmp|svg)$"_s, QRegularExpression::CaseInsensitiveOption);
        // The name counts too, for pictures sent under a general type such as
        // application/octet-stream.
        const bool isPicture =
            std::ranges::any_of(std::initializer_list<const char *>{"gif", "png", "jpeg", "jpg", "webp", "bmp", "svg+xml"},
                                [=](const char *type) { return hasType(part, "image", type); }) ||
            fileNameOf(part).contains(names);
        const char *id = g_mime_object_get_content_id(part);
        return isPicture && id && m_shownIds.contains(QString::fromUtf8(id));
    }

    MailParts m_parts;
    QSet<QString> m_shownIds;
};

} // namespace

MailParts sortParts(GMimeMessage *message)
{
    // GMime lends the parts, and no reference to them is taken here, so the message should outlive
    // the result.
    return Sorting().sort(g_mime_message_get_mime_part(message));
}
