#pragma once

#include <QString>

class QMainWindow;

namespace Pictora {

// What stands in the middle of the window. The values are stored in the settings.
enum class Middle { Nothing, Canvas, Users };

// What the main window is used for just now. Each mode keeps the arrangement of panes that the user has given it.
struct ViewMode
{
    enum Number { Design = 1, Test, Run, Messages, Statistics, Users };

    // The mode that is stored in the settings.
    static int current();

    static void setCurrent(int mode);
    static Middle middle(int mode);
    static void setMiddle(int mode, Middle middle);
    static Middle firstMiddle(int mode);

    static void save(const QMainWindow &window, int mode);

    // False when no arrangement is stored for the mode yet.
    static bool restore(QMainWindow &window, int mode);

    static void arrangeAnew(QMainWindow &window, int mode);
};

} // namespace Pictora
