#pragma once

#include "corekit/files/extent.h"

#include <QDateTime>
#include <QHash>
#include <QList>
#include <QString>
#include <QStringList>

namespace ZECore {

// What a step has decided to do to files. It is written into a ticket before any of it is done, so that a start can complete it.
struct OpenStep
{
    // A rename.
    struct Put
    {
        QString from;
        QString to;

        // What to do when the name is taken; see StepWork::duplicateRule(). Empty for a new name with the job's own prefix, which
        // no other file can have.
        QString duplicates;

        // The text of the DeliveredJob where the disk can't keep it with the file.
        QString delivered;

        // What platform::identityOf() said of the source. A companion has none.
        QString identity;
    };

    // An entry for a LeaveOriginalsList.
    struct Original
    {
        QString list;
        QString backing;
        QString entry;
        QDateTime modified;
        qint64 size = 0;
        QString fingerprint;
    };

    bool isEmpty() const { return puts.isEmpty() && originals.isEmpty() && drops.isEmpty() && tickets.isEmpty(); }

    QList<Put> puts;
    QList<Original> originals;

    // What is removed once the renames are safe.
    QStringList drops;

    // The new tickets of other jobs, which stay where they are or have left their flow.
    QStringList tickets;

    // How drops looked when they were copied or given up. One that has grown since is not removed.
    QHash<QString, Extent> copied;
};

} // namespace ZECore
