#pragma once

#include <QSize>

class QScrollArea;
class QWidget;

namespace GuiLib {

// The size that a window may have with its title bar and all its buttons in sight.
QSize roomOnScreen(const QWidget &window);

// For what is larger than the screen has room.
QScrollArea *scrollAreaFor(QWidget *content);

} // namespace GuiLib
