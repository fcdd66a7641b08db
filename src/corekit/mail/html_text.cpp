#include "corekit/mail/html_text.h"

#include <QSet>

#include <libxml/HTMLparser.h>

#include <memory>

namespace ZECore {

namespace {

void addText(const xmlNode *node, QString &text)
{
    static const QSet<QByteArray> unseen{"head", "style", "script", "title"},
        blocks{"p", "div", "tr", "li", "h1", "h2", "h3", "table", "ul"};
    const QByteArray name(reinterpret_cast<const char *>(node->name));
    if (node->type == XML_TEXT_NODE) {
        const QString piece = QString::fromUtf8(reinterpret_cast<const char *>(node->content));
        const QString words = piece.simplified();
        text += (piece.startsWith(u' ') || piece.startsWith(u'\n')) && !text.isEmpty() && !text.back().isSpace()
                    ? QStringLiteral(" ")
                    : QString();
        text += words + (piece.size() > 1 && piece.back().isSpace() && !words.isEmpty() ? QStringLiteral(" ") : QString());
        return;
    }
    if (unseen.contains(name))
        return;
    for (const xmlNode *child = node->children; child; child = child->next)
        addText(child, text);
    if (name == "br" || (blocks.contains(name) && !text.isEmpty() && !text.endsWith(u'\n')))
        text += u'\n';
}

} // namespace

QString textOfHtml(const QString &html)
{
    const QByteArray bytes = html.toUtf8();
    const std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)> document(
        htmlReadMemory(bytes, int(bytes.size()), nullptr, "UTF-8", HTML_PARSE_NOERROR | HTML_PARSE_NOWARNING | HTML_PARSE_NONET),
        xmlFreeDoc);
    QString text;
    if (const xmlNode *root = document ? xmlDocGetRootElement(document.get()) : nullptr)
        addText(root, text);
    return text.trimmed();
}

} // namespace ZECore
