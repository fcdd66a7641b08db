#pragma once

#include "corekit/log/log_interface.h"

#include <QList>
#include <QString>

// What a script has moved out of a job or removed from it, and for the job that has arrived also what it has moved from
// elsewhere. All of it is put back when the job fails. The moves are also listed on disk, each before it happens, so that the
// next start puts back what a killed server has left. The list is removed in the step in which the job goes on.
class MovedFiles
{
public:
    // The lists of all jobs lie in one folder.
    MovedFiles(const QString &listFolder, const QString &jobId, const QString &jobPath);

    [[nodiscard]] bool move(const QString &from, const QString &to, ZECore::ILogInterface &log);

    // Moves what the script removes to a hidden place.
    [[nodiscard]] bool hide(const QString &path);

    // False when something could not be put back.
    [[nodiscard]] bool putBack();

    bool hides(const QString &path) const;

    // True when an earlier move has brought the path, or a folder around it, to where it is.
    bool hasBrought(const QString &path) const;

    // The list and what was hidden. Nobody needs them once the job has gone on.
    QStringList leftovers() const;

    // Forgets the moves, and returns what was hidden.
    QStringList settle();

    // For a start: puts back what was moved for jobs that have not gone on. False when some of it is still missing.
    [[nodiscard]] static bool putBackAll(const QString &listFolder);

private:
    struct Move
    {
        QString from;
        QString to;
    };

    bool moveNoted(const Move &move, ZECore::ILogInterface *log);
    bool note(const Move &move);
    bool putBack(const Move &move) const;

    const QString m_list;
    const QString m_jobPath;
    QList<Move> m_moves;
    QStringList m_hidden;
};
