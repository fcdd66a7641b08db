#include "designer/widgets/look.h"

#include "designer/widgets/access_keys.h"
#include "designer/widgets/flat_style.h"
#include "designer/widgets/focus_mark.h"
#include "designer/widgets/menu_key.h"
#include "designer/widgets/tones.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QFontDatabase>
#include <QStyle>
#include <QWindow>

using namespace Qt::StringLiterals;

namespace GuiLib {

namespace {

QPalette paletteFor(bool dark)
{
    const QColor window = dark ? QColor(43, 44, 48) : QColor(245, 246, 248);
    const QColor base = dark ? QColor(32, 33, 36) : QColor(255, 255, 255);
    const QColor ink = dark ? QColor(228, 229, 234) : QColor(32, 34, 40);
    const QColor accent = dark ? QColor(90, 106, 220) : QColor(74, 88, 204);
    const QColor faded = dark ? QColor(118, 120, 128) : QColor(160, 162, 170);
    const QColor line = dark ? QColor(62, 63, 68) : QColor(220, 221, 226);
    QPalette palette(ink, window, base, line, line, ink, base);
    palette.setColor(QPalette::AlternateBase, dark ? QColor(37, 38, 42) : QColor(249, 249, 251));
    palette.setColor(QPalette::Button, dark ? QColor(55, 57, 62) : QColor(255, 255, 255));
    palette.setColor(QPalette::Highlight, accent);
    palette.setColor(QPalette::HighlightedText, Qt::white);
    palette.setColor(QPalette::Link, dark ? QColor(150, 165, 255) : accent);
    palette.setColor(QPalette::PlaceholderText, dark ? QColor(146, 148, 158) : QColor(108, 111, 121));
    palette.setColor(QPalette::ToolTipBase, dark ? QColor(62, 64, 70) : QColor(48, 50, 58));
    palette.setColor(QPalette::ToolTipText, QColor(245, 246, 248));
    palette.setColor(QPalette::Mid, line);
    palette.setColor(QPalette::Dark, faded);
    palette.setColor(QPalette::Shadow, dark ? QColor(20, 20, 22) : QColor(190, 192, 200));
    for (const QPalette::ColorRole role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText})
        palette.setColor(QPalette::Disabled, role, faded);
    palette.setColor(QPalette::Disabled, QPalette::Highlight, line);
    palette.setColor(QPalette::Disabled, QPalette::Base, window);
    return palette;
}

// The desktop's own colours. Some desktops with strong contrast give hints and what is disabled the colour of the ground.
QPalette withHints(QPalette desktop)
{
    const QColor ink = desktop.color(QPalette::WindowText);
    const QColor ground = desktop.color(QPalette::Window);
    const QColor between((2 * ink.red() + ground.red()) / 3, (2 * ink.green() + ground.green()) / 3,
                         (2 * ink.blue() + ground.blue()) / 3);
    desktop.setColor(QPalette::PlaceholderText, between);
    for (const QPalette::ColorRole role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText})
        desktop.setColor(QPalette::Disabled, role, between);
    return desktop;
}

// A machine without a desktop has no font of its own either. Letters are never smaller than the desktop's, whose size people
// choose for their eyes.
void chooseFont(QApplication &application)
{
    constexpr qreal usualSize = 9.5;
    QFont font = application.font();
    if (QFontDatabase::hasFamily(u"Inter"_s))
        font.setFamily(u"Inter"_s);
    font.setPointSizeF(std::max(usualSize, font.pointSizeF()));
    application.setFont(font);
    // Some desktops name another font for these.
    for (const char *widget : {"QMenuBar", "QMenu"})
        QApplication::setFont(font, widget);
}

// The selection is brighter in the list that has the keyboard, and that may be in one of its cells.
void repaintListsAround(const QWidget *widget)
{
    for (; widget; widget = widget->parentWidget())
        if (const auto *list = qobject_cast<const QAbstractItemView *>(widget))
            list->viewport()->update();
}

// On X11, Qt gives the keyboard to a window that is clicked behind its dialog, where nothing takes a key.
void keepKeyboardInDialog(const QWindow *now)
{
    QWidget *dialog = QApplication::activeModalWidget();
    if (now && dialog && dialog->windowHandle() && now->isAncestorOf(dialog->windowHandle()))
        dialog->activateWindow();
}

} // namespace

void applyLook(QApplication &application)
{
    new FocusMark(&application);
    new AccessKeys(&application);
    new MenuKey(&application);
    QObject::connect(&application, &QGuiApplication::focusWindowChanged, &application, keepKeyboardInDialog);
    const QPalette desktop = application.palette();
    if (application.style()->name() != QLatin1String("fusion"))
        return;
    QApplication::setStyle(new FlatStyle);
    chooseFont(application);
    QObject::connect(&application, &QApplication::focusChanged, &application, [](const QWidget *before, const QWidget *now) {
        repaintListsAround(before);
        repaintListsAround(now);
    });
    if (isHighContrast(desktop))
        QApplication::setPalette(withHints(desktop));
    else
        usePalette(isDark(desktop));
}

void usePalette(bool dark)
{
    QPalette palette = paletteFor(dark);
    QApplication::setPalette(palette);
    // Rows and menus get a paler highlight, which is calmer when many rows are selected.
    palette.setColor(QPalette::Highlight, tone(Tone::Selection));
    palette.setColor(QPalette::Inactive, QPalette::Highlight, tone(Tone::Line));
    palette.setColor(QPalette::HighlightedText, palette.color(QPalette::Text));
    for (const char *widget : {"QAbstractItemView", "QMenu"})
        QApplication::setPalette(palette, widget);
}

} // namespace GuiLib
