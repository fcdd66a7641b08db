#pragma once

#include "platform/mounts.h"

#include <QString>

namespace ZECore {

// Remembers, across restarts, which folders lie on a mount of their own. The mount point of a share that is not mounted looks
// like an empty folder: jobs in it seem to be gone, and what is written there is hidden once the share is back.
//
// An operator who has moved a folder off its share for good makes a folder named "Not a share" in it, as the log tells him.
// Any thread. Until open() is called nothing is remembered.
struct KnownMounts
{
    // Reads the list from this file and keeps it there. An empty path forgets everything.
    static void open(const QString &file);

    // Notes the mount on which the folder lies now, if that answers.
    static void note(const QString &folder);

    // The same for an element's folder, and for what is mounted below it, such as a share for each customer.
    static void noteAllIn(const QString &folder);

    // True when the folder was on a mount that is not there now. The first such answer for a mount is logged.
    static bool isUnmounted(const QString &folder);

    // False while the path's folder lies on such a mount: what is written there is hidden once that is back. Notes the one on
    // which it lies now.
    static bool canReceive(const QString &path);

    // The mount point of the folder's share while that is not mounted or does not answer, else empty.
    static QString awayShareOf(const QString &folder);

    // The mount as of a moment ago. Unlike platform::mountOf() it follows links, but asks no share where they lead.
    static platform::Mount mountOf(const QString &path);

    // The same for the item itself, which may be a link: only those on the way to it are followed.
    static platform::Mount mountOfItem(const QString &path);
};

} // namespace ZECore
