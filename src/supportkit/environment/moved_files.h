#pragma once

#include "corekit/log/log_interface.h"

#include <QList>
#include <QString>

// What a script has moved or removed while it works on a job. All of it is put back when the job fails. The moves are also listed
// on disk, each before it happens, so that the next start puts back what a killed server has left.
class MovedFiles
{
public:
    // The lists of all jobs lie in one folder.
    MovedFiles(const QString &listFolder, const QString &jobId, const QString &jobPath);

    [[nodiscard]] bool move(const QString &from, const QString &to, ZECore::ILogInterface &log);

    // Moves a part of the job, or all of it, to a hidden place.
    [[nodiscard]] bool hide(const QString &path);

    // False when something could not be put back.
    [[nodiscard]] bool putBack();

    // Forgets the moves, because the job has gone on, and returns what was hidden.
    QStringList settle();

    // For a start: puts back what was moved for jobs that have not gone on. False when some of it is still missing.
    [[nodiscard]] static bool putBackAll(const QString &listFolder);

private:
    struct Move
    {
        QString from;
        QString to;
    };

    bool note(const Move &move);

    const QString m_list;
    const QString m_jobPath;
    QList<Move> m_moves;
    QStringList m_hidden;
};
