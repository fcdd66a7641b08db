#pragma once

#include <QString>

class QLabel;

namespace GuiLib {

// A label that heads a part of a dialog or pane. A field that it stands above gets its name from it.
QLabel *headingLabel(const QString &text, QWidget *field = nullptr);

// A tool tip that shows a text from outside as it is, never as markup, and not more than a screen can hold.
QString plainToolTip(const QString &text);

// For a text that is wrapped: a long file name or address in it may go on in the next line behind each of its signs.
QString breakable(QString text);

} // namespace GuiLib
