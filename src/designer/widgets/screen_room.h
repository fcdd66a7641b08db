#pragma once

#include <QSize>

class QWidget;

namespace GuiLib {

// The size that a window may have with its title bar and all its buttons in sight.
QSize roomOnScreen(const QWidget &window);

} // namespace GuiLib
