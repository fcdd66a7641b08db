#pragma once

#include <QString>

class QPlainTextEdit;

namespace GuiLib {

// The text to the letter. toPlainText() would turn no-break spaces, which file names and French texts have, into plain ones.
QString enteredText(const QPlainTextEdit &input);

} // namespace GuiLib
