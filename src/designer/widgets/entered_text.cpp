/*
 * Reads entered text with its characters unchanged, save that paragraph and line separators become
 * '\n' and a single-line field loses the line ends at its end.
 */
#include "designer/widgets/entered_text.h"

#include <QLineEdit>
#include <QPlainTextEdit>
#include <QTextDocument>

QString GuiLib::enteredText(const QPlainTextEdit &input)
{
    return enteredText(*input.document());
}

QString GuiLib::enteredText(const QTextDocument &document)
{
    QString text = document.toRawText();
    for (const QChar lineEnd : {QChar(QChar::ParagraphSeparator), QChar(QChar::LineSeparator)})
        text.replace(lineEnd, u'\n');
    return text;
}

QString GuiLib::enteredText(const QLineEdit &input)
{
    QString text = input.text();
    // "abc\r\n" loses its two last characters in two rounds.
    while (text.endsWith(u'\n') || text.endsWith(u'\r'))
        text.chop(1);
    return text;
}
