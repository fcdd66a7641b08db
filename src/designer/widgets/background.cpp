#include "designer/widgets/background.h"

#include <QCoreApplication>
#include <QThreadPool>

QThreadPool *GuiLib::backgroundThreads()
{
    static auto *const threads = [] {
        auto *pool = new QThreadPool;
        pool->setMaxThreadCount(16);                                 // most of them only wait
        qAddPostRoutine([] { backgroundThreads()->waitForDone(); }); // a program that ends completes what was begun
        return pool;
    }();
    return threads;
}
