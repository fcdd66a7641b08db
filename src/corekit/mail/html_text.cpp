#include "corekit/mail/html_text.h"

#include <QRegularExpression>
#include <QSet>

#include <libxml/HTMLparser.h>
#include <libxml/parserInternals.h>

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

// Gathers the text while the library reads. A tree of its elements would end where they are nested 256 deep, as in the answer to
// an answer to an answer, and take 10 MB of text in one piece at most.
struct HtmlReading
{
    static HtmlReading &of(void *self) { return *static_cast<HtmlReading *>(self); }
    static void begin(void *self, const xmlChar *name, const xmlChar **) { of(self).begin(reinterpret_cast<const char *>(name)); }
    static void end(void *self, const xmlChar *name) { of(self).end(reinterpret_cast<const char *>(name)); }
    static void add(void *self, const xmlChar *piece, int size)
    {
        of(self).add(QString::fromUtf8(reinterpret_cast<const char *>(piece), size));
    }

    void begin(const QByteArray &name)
    {
        // For an end tag, the library looks through all open elements. Only somebody who means harm has as many.
        constexpr int deepestElement = 2000;
        if (++depth > deepestElement)
            return xmlStopParser(parser);
        invisible += isInvisible(name);
        if (invisible > 0)
            return;
        if (isBlock(name))
            endLine(text);
        else if (name == "td" || name == "th")
            addWords(u" "_s, text); // Or "500" and "2" would be "5002".
        withOwnLines += name == "pre";
    }

    void end(const QByteArray &name)
    {
        --depth;
        if (invisible > 0) {
            invisible -= isInvisible(name);
            return;
        }
        withOwnLines -= name == "pre";
        if (name == "br")
            breakLine(text);
        else if (isBlock(name))
            endLine(text);
    }

    void add(QString piece)
    {
        if (invisible > 0)
            return;
        if (withOwnLines > 0)
            text += piece.remove(u'\r');
        else
            addWords(piece, text);
    }

    static bool isInvisible(const QByteArray &name)
    {
        static const QSet<QByteArray> names{"head", "style", "script", "title"};
        return names.contains(name);
    }

    static bool isBlock(const QByteArray &name)
    {
        static const QSet<QByteArray> names{"address", "article", "blockquote", "center",  "dd",    "div", "dt", "form",
                                            "h1",      "h2",      "h3",         "h4",      "h5",    "h6",  "hr", "li",
                                            "ol",      "p",       "pre",        "section", "table", "tr",  "ul"};
        return names.contains(name);
    }

    htmlParserCtxt *const parser;
    QString text;
    int depth = 0;

    // How many such elements are open.
    int invisible = 0;
    int withOwnLines = 0;
};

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
    const std::unique_ptr<htmlParserCtxt, decltype(&htmlFreeParserCtxt)> parser(
        htmlCreateMemoryParserCtxt(bytes, int(bytes.size())), htmlFreeParserCtxt);
    if (!parser)
        return {};
    HtmlReading reading{.parser = parser.get()};
    *parser->sax = {.startElement = HtmlReading::begin, .endElement = HtmlReading::end, .characters = HtmlReading::add};
    parser->userData = &reading;
    xmlSwitchEncoding(parser.get(), XML_CHAR_ENCODING_UTF8);
    htmlParseDocument(parser.get());
    return reading.text.trimmed();
}

} // namespace ZECore
