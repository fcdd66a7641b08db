#pragma once

#include <QtConcurrentRun>

namespace GuiLib {

// For work that takes long, or waits for a disk or a server. Qt's own pool is not: some versions paint with it, and the window
// would stand still until one of its threads is free.
QThreadPool *backgroundThreads();

// As QtConcurrent::run().
template<class... Work>
auto inBackground(Work &&...work)
{
    return QtConcurrent::run(backgroundThreads(), std::forward<Work>(work)...);
}

// Returns when all of it is done, and what was to follow.
void completeBackgroundWork();

} // namespace GuiLib
