#pragma once

#include <QString>

class QLineEdit;
class QPlainTextEdit;
class QTextDocument;

namespace GuiLib {

// The text to the letter. toPlainText() would turn no-break spaces, which file names and French texts have, into plain ones.
QString enteredText(const QPlainTextEdit &input);
QString enteredText(const QTextDocument &document);

// The text without the line end that comes along when a whole line is copied: nobody would see it in the field.
QString enteredText(const QLineEdit &input);

} // namespace GuiLib
