#pragma once

#include "corekit/log/log_interface.h"

#include <QHash>
#include <QList>
#include <QString>

#include <optional>

// One change that a script has made: a file or folder was renamed, replaced by a copy elsewhere, or removed.
struct FileChange
{
    // The job for which it is undone when that fails. Empty for what stays as it is.
    QString jobId;

    QString from;

    // Empty when the script has removed the file.
    QString to;

    // The hidden name under which the original waits on its disk. Empty when the file itself was renamed.
    QString original;

    // What platform::identityOf() said of the file after the change; empty when the server was killed at that moment.
    QString identity;

    // True when the script has moved the file again since, and `to` is its last place.
    bool isMovedOn = false;
};

// True when one path is the other, or lies below it. Empty paths overlap with none.
bool overlap(const QString &one, const QString &other);

// What one call of a script has done to files, in its order. The changes of a job are noted in a list of its own on disk, each
// before it is made, so that the next start can undo them for a killed server. List and originals are removed in the step in
// which the job goes on.
class MovedFiles
{
public:
    struct Job
    {
        QString id;

        // Where its file lay before the call; empty for a new job.
        QString path;
    };

    // What a list on disk holds.
    struct List
    {
        Job job;
        QList<FileChange> changes;

        // Replaces the beginning of all paths below `from`, and tells whether there were any.
        bool updatePath(const QString &from, const QString &to);
    };

    // The lists of all jobs lie in one folder.
    explicit MovedFiles(const QString &listFolder) : m_listFolder(listFolder) {}

    // Without a job the change is only remembered.
    [[nodiscard]] bool rename(const Job &job, const QString &from, const QString &to, ZECore::ILogInterface &log);

    // Gives the script a copy at `to`. The original waits in the folder `hiddenIn`, which lies on its disk.
    [[nodiscard]] bool moveAsCopy(const Job &job, const QString &from, const QString &to, const QString &hiddenIn,
                                  ZECore::ILogInterface &log);

    [[nodiscard]] bool remove(const Job &job, const QString &path, const QString &hiddenIn);

    // Nothing undoes a copy. But the next start removes what a killed server had copied so far.
    [[nodiscard]] bool copy(const QString &from, const QString &to, ZECore::ILogInterface &log) const;

    const QList<FileChange> &changes() const { return m_changes; }

    // Where a file lies now that had this path after so many changes.
    QString placeOf(const QString &path, qsizetype changesBefore = 0) const;

    // The job for which the script has moved something to this path, into it or around it; empty when there is none.
    QString jobOf(const QString &path) const;

    // True for the hidden name of an original, and below it.
    bool isOriginal(const QString &path) const;

    // The job's list on disk; empty when it has none.
    QString listOf(const QString &jobId) const { return m_lists.value(jobId); }

    // The change is undone for nobody any more, because the file has gone on.
    void settle(qsizetype change) { m_changes[change].jobId.clear(); }

    // The job's changes stay, and the originals go.
    void accept(const QString &jobId);

    // Undoes the job's changes, the latest first. What can't be undone now stays on its list.
    void putBack(const Job &job);

    // For a start, when the open steps have been completed: undoes the changes for all jobs that have not gone on. After the data
    // were moved from the old place to the new one, the paths follow them.
    static void putBackAll(const QString &listFolder, const QString &oldPlace = {}, const QString &newPlace = {});

    // Tries again what could not be undone, because a share was away for instance.
    static void putBackRest(const QString &listFolder);

private:
    bool make(const Job &job, FileChange change);
    std::optional<qint64> note(const Job &job, const FileChange &change);
    bool wasMovedTo(const QString &path) const;
    QList<FileChange> takeChangesOf(const QString &jobId);
    bool undo(const FileChange &change, const QString &jobPath) const;
    bool isTakenByFlow(const FileChange &change, const QString &jobPath) const;
    void keepRest(const QString &list, const Job &job, const QList<FileChange> &rest) const;
    static void putBackList(const List &list, const QString &path);

    const QString m_listFolder;
    QList<FileChange> m_changes;

    // The key is the job id.
    QHash<QString, QString> m_lists;
};
