#include "designer/shell/splash.h"

#include "designer/connection/server_operation_dialog.h"
#include "designer/shell/product.h"
#include "designer/widgets/tones.h"

#include <QApplication>
#include <QTimer>

namespace Pictora {

namespace {

constexpr qint64 leastSplashMilliseconds = 1000;

} // namespace

Splash::Splash() : QSplashScreen(product::splashPicture(qApp->devicePixelRatio()))
{
    m_age.start();
    qApp->installEventFilter(this);
}

bool Splash::eventFilter(QObject *object, QEvent *event)
{
    if (event->type() == QEvent::Show && object != this && object->isWidgetType())
        if (auto *widget = static_cast<QWidget *>(object); widget->isWindow())
            anotherWindowShows(*widget);
    return QSplashScreen::eventFilter(object, event);
}

// While we wait for the server, its dialog stands below the splash, so that Cancel can be reached.
void Splash::anotherWindowShows(QWidget &window)
{
    if (qobject_cast<ServerOperationDialog *>(&window)) {
        // The gap leaves room for the title bar, whose height is not known yet.
        window.move(geometry().center().x() - window.width() / 2, geometry().bottom() + GuiLib::space(10));
        // Later waits show in the middle of the main window again.
        QTimer::singleShot(0, &window, [&window] { window.setAttribute(Qt::WA_Moved, false); });
    } else if (qobject_cast<QDialog *>(&window)) {
        finish();
    } else {
        QTimer::singleShot(std::max<qint64>(0, leastSplashMilliseconds - m_age.elapsed()), this, &Splash::finish);
    }
}

void Splash::finish()
{
    qApp->removeEventFilter(this);
    hide();
}

} // namespace Pictora
