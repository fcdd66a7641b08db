#include "corekit/mail/html_text.h"

#include <QRegularExpression>
#include <QSet>

#include <libxml/HTMLparser.h>

#include <memory>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// As in a browser, white space counts as one blank, and not at all at the start of a line.
void addWords(const QString &piece, QString &text)
{
    for (const QChar c : piece) {
        if (!c.isSpace() || c == QChar::Nbsp)
            text += c.isSpace() ? QChar(u' ') : c;
        else if (!text.isEmpty() && !text.back().isSpace())
            text += u' ';
    }
}

// Scripts look for "Copies: 500" at the end of a line, and a browser shows no blank there.
void breakLine(QString &text)
{
    while (text.endsWith(u' '))
        text.chop(1);
    text += u'\n';
}

void endLine(QString &text)
{
    if (!text.isEmpty() && !text.endsWith(u'\n'))
        breakLine(text);
}

void addText(const xmlNode *node, bool hasOwnLines, QString &text)
{
    static const QSet<QByteArray> invisible{"head", "style", "script", "title"};
    static const QSet<QByteArray> blocks{"address", "article", "blockquote", "center",  "dd",    "div", "dt", "form",
                                         "h1",      "h2",      "h3",         "h4",      "h5",    "h6",  "hr", "li",
                                         "ol",      "p",       "pre",        "section", "table", "tr",  "ul"};
    if (node->type == XML_TEXT_NODE) {
        QString content = QString::fromUtf8(reinterpret_cast<const char *>(node->content));
        if (hasOwnLines)
            text += content.remove(u'\r');
        else
            addWords(content, text);
        return;
    }
    const QByteArray name(reinterpret_cast<const char *>(node->name));
    if (invisible.contains(name))
        return;
    const bool isBlock = blocks.contains(name);
    if (isBlock)
        endLine(text);
    else if (name == "td" || name == "th")
        addWords(u" "_s, text); // Or "500" and "2" would be "5002".
    for (const xmlNode *child = node->children; child; child = child->next)
        addText(child, hasOwnLines || name == "pre", text);
    if (name == "br")
        breakLine(text);
    else if (isBlock)
        endLine(text);
}

// The text doesn't depend on them, and the library compares each attribute of an element with all others: a hundred thousand in
// a customer's mail would keep it busy for half a minute. Comments, scripts and style sheets go whole, since what looks like an
// element there is none: "i<n" would take the mail's text for its attributes. Word's own marks go, too: the library takes
// "<![if !vml]>" for text, and "<o:p>" for a paragraph.
QString withoutAttributes(QString html)
{
    static const QRegularExpression markup(
        uR"(<!--(?:[^-]++|-(?!->))*+(?:-->|\z)|<!\[[^>]*+>|</?[a-z]\w*+:(?&attributes)/?+(?:>|\z)|)"
        uR"(<(script|style)(?=[\s>])(?&attributes)>(?:[^<]++|<(?!/\1))*+|)"
        uR"((</?[a-z][^\s/>=]*+)(?<attributes>(?:[^/>=]++|=\s*+(?:"[^"]*+"|'[^']*+')|=|/(?!>))*+)(/?+)(>|\z))"_s,
        QRegularExpression::CaseInsensitiveOption);
    return html.replace(markup, u"\\2\\4\\5"_s);
}

} // namespace

QString textOfHtml(const QString &html)
{
    const QByteArray bytes = withoutAttributes(html).toUtf8();
    const std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)> document(
        htmlReadMemory(bytes, int(bytes.size()), nullptr, "UTF-8", HTML_PARSE_NOERROR | HTML_PARSE_NOWARNING | HTML_PARSE_NONET),
        xmlFreeDoc);
    QString text;
    if (const xmlNode *root = document ? xmlDocGetRootElement(document.get()) : nullptr)
        addText(root, false, text);
    return text.trimmed();
}

} // namespace ZECore
