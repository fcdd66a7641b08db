#include "designer/widgets/background.h"

#include <QCoreApplication>
#include <QThreadPool>

namespace GuiLib {

namespace {

constexpr int mostBackgroundThreads = 16; // most of them only wait
constexpr int pauseBetweenEvents = 50;

} // namespace

QThreadPool *backgroundThreads()
{
    static auto *const threads = [] {
        auto *pool = new QThreadPool;
        pool->setMaxThreadCount(mostBackgroundThreads);
        qAddPostRoutine(completeBackgroundWork); // a program that ends completes what was begun
        return pool;
    }();
    return threads;
}

// Meanwhile others may ask the program for what is on the clipboard, and they stand still until it answers.
void completeBackgroundWork()
{
    do {
        backgroundThreads()->waitForDone(pauseBetweenEvents);
        QCoreApplication::processEvents();
        QCoreApplication::sendPostedEvents(); // what was waited for goes on, and may begin more work
    } while (backgroundThreads()->activeThreadCount() > 0);
}

} // namespace GuiLib
