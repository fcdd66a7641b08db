/*
 * Works out how large a window may become and wraps content that needs to scroll. The screen's
 * available size includes no allowance for a title bar, so 8 steps of 4 pixels, 32 in all, come
 * off the height.
 */
#include "designer/widgets/screen_room.h"

#include "designer/widgets/tones.h"

#include <QScreen>
#include <QScrollArea>
#include <QWidget>

namespace GuiLib {

namespace {

constexpr int titleBarSteps = 8;

} // namespace

QSize roomOnScreen(const QWidget &window)
{
    return window.screen()->availableSize() - QSize(0, space(titleBarSteps));
}

QScrollArea *scrollAreaFor(QWidget *content)
{
    auto *area = new QScrollArea;
    area->setFrameShape(QFrame::NoFrame);
    // Keeps the area itself out of the Tab order; its content still takes the focus.
    area->setFocusPolicy(Qt::NoFocus);
    area->setWidgetResizable(true);
    area->setWidget(content);
    return area;
}

} // namespace GuiLib
