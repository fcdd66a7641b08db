#pragma once

#include <QString>

class QLabel;

namespace GuiLib {

// A label that heads a part of a dialog or pane. A field that it stands above gets its name from it.
QLabel *headingLabel(const QString &text, QWidget *field = nullptr);

// A tool tip that shows a text from outside as it is, never as markup, and not more than a screen can hold.
QString plainToolTip(const QString &text);

} // namespace GuiLib
