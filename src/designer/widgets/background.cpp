#include "designer/widgets/background.h"

#include <QCoreApplication>
#include <QThreadPool>

namespace GuiLib {

namespace {

constexpr int mostBackgroundThreads = 16; // most of them only wait
constexpr int pauseBetweenEvents = 50;

// A program that ends completes what was begun. Meanwhile others may ask it for what is on the clipboard, and they stand still
// until it answers.
void completeWork()
{
    while (!backgroundThreads()->waitForDone(pauseBetweenEvents))
        QCoreApplication::processEvents();
}

} // namespace

QThreadPool *backgroundThreads()
{
    static auto *const threads = [] {
        auto *pool = new QThreadPool;
        pool->setMaxThreadCount(mostBackgroundThreads);
        qAddPostRoutine(completeWork);
        return pool;
    }();
    return threads;
}

} // namespace GuiLib
