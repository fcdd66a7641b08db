#pragma once

#include <QString>

class QMainWindow;

namespace Pictora {

enum class Middle { Nothing, Canvas, Users }; // as stored

// What the main window is used for just now. Each mode keeps the arrangement of panes that the user has given it.
struct ViewMode
{
    enum Number { Design = 1, Test, Run, Messages, Statistics, Users };

    static int current(); // as stored
    static void setCurrent(int mode);
    static Middle middle(int mode);
    static void setMiddle(int mode, Middle middle);
    static Middle firstMiddle(int mode);

    static void save(const QMainWindow &window, int mode);
    static bool restore(QMainWindow &window, int mode); // false: there is none yet
    static void arrangeAnew(QMainWindow &window, int mode);
};

} // namespace Pictora
