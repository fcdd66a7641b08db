#pragma once

#include "corekit/log/log_interface.h"

#include <QList>
#include <QString>
#include <QStringList>

// The originals of what a script has moved out of a job or removed from it, and for the job that has arrived also of what it has
// fetched from elsewhere. Each of them stays on its disk under a hidden name, and the script works with a copy. When the job
// fails, they get their names back. They are also listed on disk, so that the next start does the same for a killed server.
// Originals and list are removed in the step in which the job goes on.
class MovedFiles
{
public:
    // The lists of all jobs lie in one folder.
    MovedFiles(const QString &listFolder, const QString &jobId, const QString &jobPath);

    [[nodiscard]] bool move(const QString &from, const QString &to, ZECore::ILogInterface &log);

    // Afterwards nothing has this name.
    [[nodiscard]] bool hide(const QString &path);

    // For what the script moves otherwise, since it may be a copy, or a folder with copies. When the move is final, these need no
    // originals any more.
    void follow(const QString &from, const QString &to, bool isFinal);

    // What can't be put back now stays on the list.
    void putBack();

    // True when the script has removed the path.
    bool hides(const QString &path) const;

    // True when originals lie below the folder.
    bool hasOriginalsIn(const QString &folder) const;

    // The originals of a copy, or of those in a folder.
    QStringList originalsOf(const QString &copy) const;

    // The list, then all originals. Nobody needs them once the job has gone on.
    QStringList leftovers() const;

    // For a start: puts back the originals of all jobs that have not gone on.
    static void putBackAll(const QString &listFolder);

    // Tries again what could not be put back, because a share was away for instance.
    static void putBackRest(const QString &listFolder);

private:
    struct Original
    {
        QString path;
        QString hidden;

        // Empty when the script has none.
        QString copy;
    };

    explicit MovedFiles(const QString &list);

    bool note(const Original &original) const;
    bool putBack(const Original &original) const;

    QString m_list;
    QString m_jobPath;
    QList<Original> m_originals;
};
