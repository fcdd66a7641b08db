/*
 * Follows the keyboard focus with an event filter on the whole application and lays a thin frame
 * over a frameless scroll area that Tab has led to. A key press sets m_isNavigating first; the
 * FocusIn that follows reads it, removes the earlier mark and may create a MarkFrame. Both filters
 * only watch and return false, so that events still reach their receivers.
 */
#include "designer/widgets/focus_mark.h"

#include <QAbstractScrollArea>
#include <QApplication>
#include <QFocusEvent>
#include <QPainter>

using namespace Qt::StringLiterals;

namespace GuiLib {

namespace {

constexpr int markWidth = 2;

// Covers only the edge of its parent, so that the content is painted and scrolled as without it.
class MarkFrame : public QWidget
{
public:
    explicit MarkFrame(QAbstractScrollArea *area) : QWidget(area), m_area(*area)
    {
        setObjectName(u"focusMark"_s);
        setAttribute(Qt::WA_TransparentForMouseEvents);
        // The viewport is watched, not the area, since it also changes size when a scroll bar
        // comes or goes.
        area->viewport()->installEventFilter(this);
        fit();
        show();
    }

protected:
    bool eventFilter(QObject *, QEvent *event) override
    {
        if (event->type() == QEvent::Resize)
            fit();
        return false;
    }

    void paintEvent(QPaintEvent *) override { QPainter(this).fillRect(rect(), QApplication::palette().highlight()); }

private:
    void fit()
    {
        // Starts at the area's own corner, so headers lie inside the mark: a viewport of 300 x 200
        // at (0, 24) ends at (299, 223), which gives a mark of 300 x 224.
        setGeometry(QRect(QPoint(), m_area.viewport()->geometry().bottomRight())); // without the scroll bars
        setMask(QRegion(rect()) - rect().adjusted(markWidth, markWidth, -markWidth, -markWidth));
    }

    const QAbstractScrollArea &m_area;
};

} // namespace

FocusMark::FocusMark(QObject *application) : QObject(application)
{
    application->installEventFilter(this);
}

bool FocusMark::eventFilter(QObject *object, QEvent *event)
{
    if (event->type() == QEvent::KeyPress) {
        const int key = static_cast<QKeyEvent *>(event)->key();
        m_isNavigating = key == Qt::Key_Tab || key == Qt::Key_Backtab || key == Qt::Key_Down;
    } else if (event->type() == QEvent::KeyRelease) {
        m_isNavigating = false;
    }
    if (event->type() != QEvent::FocusIn || !object->isWidgetType())
        return false;
    const Qt::FocusReason reason = static_cast<QFocusEvent *>(event)->reason();
    // A menu only borrows the keyboard.
    if (reason == Qt::PopupFocusReason)
        return false;
    // The pointer is null if the mark has gone with its area, and deleting null does nothing.
    delete m_frame;
    auto *area = qobject_cast<QAbstractScrollArea *>(object);
    const bool isBare = area && area->frameShape() == QFrame::NoFrame; // other frames show the focus themselves
    if (isBare && m_isNavigating && (reason == Qt::TabFocusReason || reason == Qt::BacktabFocusReason))
        m_frame = new MarkFrame(area);
    return false;
}

} // namespace GuiLib
