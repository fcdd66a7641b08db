#include "designer/widgets/screen_room.h"

#include "designer/widgets/tones.h"

#include <QScreen>
#include <QWidget>

namespace GuiLib {

namespace {

constexpr int titleBarSteps = 8;

} // namespace

QSize roomOnScreen(const QWidget &window)
{
    return window.screen()->availableSize() - QSize(0, space(titleBarSteps));
}

} // namespace GuiLib
