#pragma once

#include <QString>

namespace ZECore {

// Folders in which jobs are kept. One of them may lie where jobs arrive, or have the name of a job that is delivered beside it;
// it is never taken for a job, nor replaced by one. Any thread.
struct JobPlaces
{
    // True for the folders of elements, for those above them, and for the marked ones.
    static bool isOne(const QString &folder);

    // Marks a subfolder into which an archive sorts its jobs. The mark is lost when the folder gets another path, and not every
    // file system keeps it.
    static void mark(const QString &folder);
};

} // namespace ZECore
