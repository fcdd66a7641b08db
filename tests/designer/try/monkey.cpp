// Uses the designer at random, as an impatient person does: designer_monkey SECONDS [SEED [ELEMENTS]]
// With ELEMENTS, there is a flow of that size beside the usual ones.
//
// Tells whenever the window has stood still, and where. Now and then, and in the end, Escape must close every dialog and menu.
// Names the dialogs that it has met. It may delete what it finds, so run it as an ordinary user with an empty $HOME.
#include "designer/shell/workspace_core.h"
#include "designer/stand_in/example_flows.h"
#include "designer/stand_in/stand_in.h"
#include "designer/widgets/look.h"
#include "env/env_manager.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QElapsedTimer>
#include <QLabel>
#include <QPointer>
#include <QRandomGenerator>
#include <QTemporaryDir>
#include <QTest>
#include <QTimer>
#include <QToolButton>
#include <QWindow>

#include <csignal>
#include <cstdio>
#include <execinfo.h>
#include <pthread.h>
#include <thread>
#include <unistd.h>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

namespace {

// An answer that takes longer than this counts as standing still and has the stack printed.
constexpr auto longestPause = 200ms;
// After this long without an answer the whole program is ended with exit code 1.
constexpr auto hang = 20s;
constexpr int stepMilliseconds = 15;
constexpr int mostFrames = 60;
constexpr int stepsUntilLeaving = 500;
// Up to this many presses of Escape pass in silence. From the 21st on, each one prints what it
// meets.
constexpr int usualEscapes = 20;
constexpr int mostEscapes = 300;

// Runs as a signal handler on the thread that is to be shown. backtrace_symbols_fd() writes
// straight to the descriptor and does not call malloc(), which the signal may just have
// interrupted.
void printStack(int)
{
    void *frames[mostFrames];
    backtrace_symbols_fd(frames, backtrace(frames, mostFrames), STDOUT_FILENO);
}

// Shows where the crash happened and then lets the process die of the same signal, so that whoever
// started it still sees the true cause of the end.
void printCrash(int signal)
{
    printStack(signal);
    // Without the default handler, the raised signal would come back here again and again.
    std::signal(signal, SIG_DFL);
    std::raise(signal);
}

// How long the window's thread was ready to work, but the machine busy with others.
std::chrono::nanoseconds timeWithoutProcessor()
{
    // The main thread has the same id as the process, so this reads the window's thread although
    // another thread asks. The second number in the file is the time spent waiting for a
    // processor, in nanoseconds: "500 300 7" gives 300. If the file cannot be opened, nothing is
    // deducted.
    QFile statistics(u"/proc/self/task/%1/schedstat"_s.arg(::getpid()));
    return statistics.open(QIODevice::ReadOnly) ? std::chrono::nanoseconds(statistics.readAll().split(' ').value(1).toLongLong())
                                                : 0ns;
}

// Asks the window's thread again and again whether it answers, and shows what it does when it stays away.
class Stopwatch
{
public:
    // pthread_self() is evaluated in the capture, before the new thread exists, so the object must
    // be made on the window's thread. The destructor of the jthread asks for the stop and waits
    // for the loop to end.
    Stopwatch()
        : m_thread([this, window = pthread_self()](const std::stop_token &stop) {
              while (!stop.stop_requested())
                  measure(window, stop);
          })
    {
    }

    int longest() const { return m_longest; }

private:
    // One round: posts a call to the window's event loop and looks every 5 ms whether it has run.
    // The loop can only run it once it is free, so the wait shows how long the window was busy.
    void measure(pthread_t window, const std::stop_token &stop)
    {
        // The wait for a processor is taken off at both ends, so only its growth during the round
        // is deducted. If 300 ms go by and the thread was kept waiting for 120 of them, 180 ms
        // count, which is below the limit.
        const auto start = std::chrono::steady_clock::now() - timeWithoutProcessor();
        const auto passed = [start] { return std::chrono::steady_clock::now() - timeWithoutProcessor() - start; };
        // Shared with the posted call, which may run only after a stop has made this method
        // return.
        const auto answered = std::make_shared<std::atomic<bool>>(false);
        QMetaObject::invokeMethod(qApp, [answered] { *answered = true; }, Qt::QueuedConnection);
        bool isShown = false;
        while (!*answered && !stop.stop_requested()) {
            std::this_thread::sleep_for(5ms);
            const auto waited = passed();
            // The exchange lets the stack be printed once for each pause, not every 5 ms. The
            // signal goes to the window's thread, because the handler shows the stack of the
            // thread it runs on.
            if (waited > longestPause && !std::exchange(isShown, true))
                pthread_kill(window, SIGUSR1);
            if (waited > hang) {
                std::printf("The window hangs.\n");
                std::fflush(stdout);
                pthread_kill(window, SIGUSR1);
                // Leaves the handler time to write. _Exit() then ends the process without running
                // destructors, which might wait for the thread that hangs.
                std::this_thread::sleep_for(1s);
                std::_Exit(1);
            }
        }
        const auto waited = std::chrono::duration_cast<std::chrono::milliseconds>(passed());
        // Only this thread writes the value, so reading and storing it in two steps loses nothing.
        // It is atomic for the sake of longest(), which the window's thread calls.
        m_longest = std::max<int>(m_longest, int(waited.count()));
        if (isShown)
            std::printf("--- stood still for %d ms\n", int(waited.count()));
        std::fflush(stdout);
        std::this_thread::sleep_for(10ms);
    }

    std::atomic<int> m_longest = 0;
    // Must stay the last member: the thread uses m_longest, which has to exist before it starts
    // and until it has been joined.
    std::jthread m_thread;
};

// Chooses and carries out random input, one small move for each call of step(). All choices come
// from one generator, so a seed repeats the same row of numbers, though what they hit also depends
// on timing. The core must outlive it.
class Monkey
{
public:
    Monkey(quint32 seed, Pictora::WorkspaceCore &core) : m_dice(seed), m_core(core) {}

    QStringList metDialogs() const { return m_metDialogs.values(); }

    // One move of a hand. Called by a timer, so that it goes on while something is dragged.
    void step()
    {
        // Without a window in front this step is lost, but front() has then asked for one to be
        // activated, which a later step can find.
        QWindow *window = front();
        if (!window)
            return;
        // Once leave() has begun to count, each step goes on leaving until nothing is open and the
        // count is back at 0.
        if (m_escapes > 0 || !m_dice.bounded(stepsUntilLeaving)) {
            leave();
            return;
        }
        if (const QWidget *dialog = QApplication::activeModalWidget())
            m_metDialogs.insert(dialog->windowTitle());
        // While the button is down, no other kind of move may begin, or a second press would come
        // without a release.
        if (m_held != Qt::NoButton)
            return drag(*window);
        // One step in 25 skips the mouse, and only when nothing lies over the window, since these
        // calls would get past an open dialog that blocks the user.
        if (!m_dice.bounded(25) && !QApplication::activePopupWidget() && !QApplication::activeModalWidget())
            return m_dice.bounded(2) ? command() : showElement();
        const QPoint place = m_dice.bounded(3) ? onSomething(*window) : anywhereIn(*window);
        const Qt::MouseButton button = m_dice.bounded(8) ? Qt::LeftButton : Qt::RightButton;
        // Of twelve equal chances four are a click, one a double click, two the start of a drag,
        // one a new size and the remaining four a key.
        switch (m_dice.bounded(12)) {
        case 0:
        case 1:
        case 2:
        case 3:
            click(window, button, modifiers(), place);
            return;
        case 4:
            // The first click may close the window, and then there is nothing to click a second
            // time.
            if (click(window, Qt::LeftButton, {}, place))
                click(window, Qt::LeftButton, {}, place);
            return;
        case 5:
        case 6:
            // Noted before the press is sent, because the press may start a drag with its own
            // event loop, in which step() is called again.
            m_held = Qt::LeftButton;
            return QTest::mousePress(window, m_held, modifiers(), place);
        case 7:
            if (!QApplication::activePopupWidget() && !QApplication::activeModalWidget())
                window->resize(600 + int(m_dice.bounded(1300)), 420 + int(m_dice.bounded(700)));
            return;
        default:
            return pressKey(*window);
        }
    }

    // Lets go of the mouse and presses Escape. True when no dialog or menu is left.
    bool leave()
    {
        // Sends one Escape at most for each call, so several open dialogs need several calls. It
        // returns false even if that Escape closed the last one; the next call finds nothing open
        // and returns true.
        QWindow *window = front();
        if (window && m_held != Qt::NoButton)
            QTest::mouseRelease(window, std::exchange(m_held, Qt::NoButton), {}, {});
        // A popup lies over the dialog that opened it, so it has to go first.
        const QWidget *popup = QApplication::activePopupWidget();
        const QWidget *inFront = popup ? popup : QApplication::activeModalWidget();
        if (!inFront) {
            m_escapes = 0;
            return true;
        }
        if (++m_escapes > usualEscapes)
            std::printf("Escape %d meets %s\n", m_escapes, qPrintable(nameOf(inFront)));
        // The 301st Escape in a row is not sent: the program gives up with exit code 1.
        if (m_escapes > mostEscapes) {
            std::printf("Cannot be left\n");
            std::fflush(stdout);
            std::_Exit(1);
        }
        press(inFront->windowHandle(), Qt::Key_Escape);
        return false;
    }

private:
    // False when the press has closed the window.
    static bool click(const QPointer<QWindow> &window, Qt::MouseButton button, Qt::KeyboardModifiers modifiers, QPoint place)
    {
        // The press handles events and may delete the window. The QPointer is null then, and the
        // release is left out.
        QTest::mousePress(window, button, modifiers, place);
        if (window)
            QTest::mouseRelease(window, button, modifiers, place);
        // Tested once more, because the release can close the window as well.
        return window;
    }

    // Takes the popup before the modal dialog and that before the active window, in the order in
    // which they would get the input. A widget without a native window is passed over.
    static QWindow *front()
    {
        for (const QWidget *widget : {QApplication::activePopupWidget(), QApplication::activeModalWidget()})
            if (widget && widget->windowHandle())
                return widget->windowHandle();
        if (QApplication::activeWindow())
            return QApplication::activeWindow()->windowHandle();
        // There is no window manager that would choose the next one.
        for (QWidget *window : QApplication::topLevelWidgets())
            if (window->isVisible())
                window->activateWindow();
        return nullptr;
    }

    // Triggers any action, whether or not a menu shows it. The list must not be empty. An action
    // that was disabled with setEnabled(false) ignores this.
    void command()
    {
        const QList<QAction *> all = m_core.actions().findChildren<QAction *>();
        all[m_dice.bounded(all.size())]->trigger();
    }

    // As a click in the messages does.
    void showElement()
    {
        Pictora::FlowManager &flows = m_core.workspace().flows;
        const QStringList ids = flows.flowIds();
        if (ids.isEmpty())
            return;
        const QString id = ids[m_dice.bounded(ids.size())];
        const QList<ZECore::FlowObject> elements = flows.flow(id)->flow()->getFlowObjects();
        if (!elements.isEmpty())
            flows.showFlowElement(id, elements[m_dice.bounded(elements.size())].getId());
    }

    QPoint anywhereIn(const QWindow &window) { return anywhereIn(QRect(QPoint(), window.size())); }

    // The lower limit of 1 keeps the dice valid for an empty area, which then gives its top left
    // corner. An area of 5 by 5 at 10, 20 gives x from 10 to 14 and y from 20 to 24.
    QPoint anywhereIn(const QRect &area)
    {
        return area.topLeft() +
               QPoint(int(m_dice.bounded(std::max(1, area.width()))), int(m_dice.bounded(std::max(1, area.height()))));
    }

    // Somewhere on a button, field or list, however small it is beside the others.
    QPoint onSomething(const QWindow &window)
    {
        // No widget may belong to the window. The list is empty then, and the check below returns
        // before top is used.
        const QWidget *top = QWidget::find(window.winId());
        QWidgetList all = top ? top->findChildren<QWidget *>() : QWidgetList();
        // Leaves out what is hidden or disabled, and labels, so that fewer clicks are wasted.
        all.removeIf([](const QWidget *widget) {
            return widget->visibleRegion().isEmpty() || !widget->isEnabled() || qobject_cast<const QLabel *>(widget);
        });
        if (all.isEmpty())
            return anywhereIn(window);
        const QWidget *chosen = all[m_dice.bounded(all.size())];
        // Most dialogs are editors of properties: a row is chosen, and then one of its editors.
        const auto *properties = top->findChild<QAbstractItemView *>(u"properties"_s);
        const QWidget *rows = properties ? properties->viewport() : nullptr;
        const QWidget *editors = top->findChild<QToolButton *>(u"editors"_s);
        // Each of the two gets an extra chance of one in six. The editors come second and win if
        // both are drawn. A null pointer is never in the list, so dialogs without these widgets
        // need no check.
        for (const QWidget *likely : {rows, editors})
            if (all.contains(likely) && !m_dice.bounded(6))
                chosen = likely;
        // Chooses within the visible part only, then converts to the coordinates of the window,
        // which the mouse events use.
        return chosen->mapTo(top, anywhereIn(chosen->visibleRegion().boundingRect()));
    }

    Qt::KeyboardModifiers modifiers()
    {
        const Qt::KeyboardModifiers some[] = {Qt::ControlModifier, Qt::ShiftModifier, Qt::ControlModifier | Qt::ShiftModifier};
        return m_dice.bounded(6) ? Qt::KeyboardModifiers() : some[m_dice.bounded(3)];
    }

    // Keys are pressed meanwhile, too.
    void drag(QWindow &window)
    {
        // Four steps in five move the mouse, one in fifteen presses a key and two in fifteen let
        // go, so a drag lasts about seven or eight steps.
        if (m_dice.bounded(5))
            return QTest::mouseMove(&window, anywhereIn(window));
        if (!m_dice.bounded(3))
            return pressKey(window);
        QTest::mouseRelease(&window, std::exchange(m_held, Qt::NoButton), {}, anywhereIn(window));
    }

    void pressKey(QWindow &window)
    {
        // An entry that is repeated is drawn more often: Escape stands here three times among 39,
        // Tab and Return twice.
        const QKeyCombination keys[] = {Qt::Key_F2,
                                        Qt::Key_F3,
                                        Qt::Key_F4,
                                        Qt::Key_F5,
                                        Qt::Key_F6,
                                        Qt::Key_F7,
                                        Qt::Key_F8,
                                        Qt::Key_Tab,
                                        Qt::Key_Tab,
                                        Qt::Key_Return,
                                        Qt::Key_Return,
                                        Qt::Key_Escape,
                                        Qt::Key_Escape,
                                        Qt::Key_Escape,
                                        Qt::Key_Up,
                                        Qt::Key_Down,
                                        Qt::Key_Left,
                                        Qt::Key_Right,
                                        Qt::Key_Space,
                                        Qt::Key_Delete,
                                        Qt::Key_Backspace,
                                        Qt::Key_Home,
                                        Qt::Key_End,
                                        Qt::Key_A,
                                        Qt::Key_F,
                                        Qt::Key_7,
                                        Qt::Key_Menu,
                                        Qt::ALT | Qt::Key_Down,
                                        Qt::CTRL | Qt::Key_A,
                                        Qt::CTRL | Qt::Key_C,
                                        Qt::CTRL | Qt::Key_V,
                                        Qt::CTRL | Qt::Key_Z,
                                        Qt::CTRL | Qt::Key_Y,
                                        Qt::CTRL | Qt::Key_N,
                                        Qt::CTRL | Qt::Key_F5,
                                        Qt::CTRL | Qt::Key_F6,
                                        Qt::CTRL | Qt::SHIFT | Qt::Key_N,
                                        Qt::CTRL | Qt::Key_Plus,
                                        Qt::CTRL | Qt::Key_Minus};
        const QKeyCombination key = keys[m_dice.bounded(int(std::size(keys)))];
        // Keys such as Escape have codes far above the printable ones and get no text. A key of a
        // letter needs it, since fields insert the text of the event and not its code: Qt::Key_A
        // brings "a".
        const bool isLetter = key.key() <= Qt::Key_AsciiTilde && !key.keyboardModifiers();
        const QString text = isLetter ? QString(QChar(key.key())).toLower() : QString();
        press(&window, key, text);
    }

    // Not QTest::keyClick(): it handles other events between press and release, and the window may be gone then.
    static void press(const QPointer<QWindow> &window, QKeyCombination key, const QString &text = {})
    {
        for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease})
            if (window)
                qt_handleKeyEvent(window, type, key.key(), key.keyboardModifiers(), text);
    }

    static QString nameOf(const QWidget *widget)
    {
        QStringList names;
        for (const QWidget *item :
             std::initializer_list<const QWidget *>{widget, widget->parentWidget(), QApplication::focusWidget()})
            names << (item ? u"%1 '%2' '%3'"_s.arg(QLatin1StringView(item->metaObject()->className()), item->objectName(),
                                                   item->windowTitle())
                           : u"nothing"_s);
        return u"%1 of %2; the focus is in %3"_s.arg(names[0], names[1], names[2]);
    }

    QRandomGenerator m_dice;
    Pictora::WorkspaceCore &m_core;
    QSet<QString> m_metDialogs;
    // Presses of Escape since leaving began; 0 means that nothing is being left.
    int m_escapes = 0;
    // The button that was pressed and not yet released, or NoButton.
    Qt::MouseButton m_held = Qt::NoButton;
};

} // namespace

int main(int argc, char **argv)
{
    const QTemporaryDir home;
    // Must be set before EnvManager::initialize(), so that the program works in the temporary
    // folder.
    qputenv("NEVARO_ROOT", QFile::encodeName(home.path()));
    QApplication application(argc, argv);
    ZECore::EnvManager::initialize();
    GuiLib::applyLook(application);
    // Its first call loads a library. Where a signal interrupts malloc(), that would never end.
    void *frame;
    backtrace(&frame, 1);
    std::signal(SIGUSR1, printStack);
    for (const int crash : {SIGSEGV, SIGABRT, SIGBUS, SIGFPE})
        std::signal(crash, printCrash);
    // Without arguments it runs for 60 seconds with seed 1.
    const int seconds = application.arguments().value(1, u"60"_s).toInt();
    const quint32 seed = application.arguments().value(2, u"1"_s).toUInt();

    QList<std::shared_ptr<ZECore::Flow>> flows = exampleFlows();
    if (const int elements = application.arguments().value(3).toInt(); elements > 0)
        flows << largeFlow(u"Large"_s, elements);
    StandIn server(flows);
    Pictora::WorkspaceCore core;
    const QFuture<bool> started = core.startUp();
    // result() would block the event loop that the start needs, so it is asked only once the
    // future has finished.
    if (!QTest::qWaitFor([&] { return started.isFinished(); }, 30000) || !started.result()) {
        std::printf("The designer does not start\n");
        return 1;
    }
    // command() picks among all actions, and quitting would end the run early.
    core.actions().action(u"quitAction"_s)->setEnabled(false);

    // Made only now, so that the start does not count as a pause.
    const Stopwatch stopwatch;
    Monkey monkey(seed, core);
    // A timer that repeats would not do so in the event loop of a drag.
    QElapsedTimer time;
    time.start();
    bool isOver = false;
    // The next call is arranged before step(), because step() may not return until a drag or
    // dialog has ended, and the moves that end it come from that next call. When the time is up,
    // the calls go on with leave() alone until nothing is open.
    const std::function<void()> goOn = [&] {
        isOver = time.elapsed() > seconds * 1000 && monkey.leave();
        if (isOver)
            return;
        QTimer::singleShot(stepMilliseconds, goOn);
        if (time.elapsed() <= seconds * 1000)
            monkey.step();
    };
    goOn();
    while (!isOver)
        QTest::qWait(100);
    std::printf("Dialogs: %s\n", qPrintable(monkey.metDialogs().join(u", "_s)));
    std::printf("seed %u: longest pause %d ms\n", seed, stopwatch.longest());
    return 0;
}
