#include "designer/widgets/entered_text.h"

#include <QPlainTextEdit>

QString GuiLib::enteredText(const QPlainTextEdit &input)
{
    QString text = input.document()->toRawText();
    for (const QChar lineEnd : {QChar(QChar::ParagraphSeparator), QChar(QChar::LineSeparator)})
        text.replace(lineEnd, u'\n');
    return text;
}
