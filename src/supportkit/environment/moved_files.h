#pragma once

#include "corekit/log/log_interface.h"

#include <QHash>
#include <QList>
#include <QString>
#include <QStringList>

#include <optional>

// One change that a script has made: a file or folder was moved or removed.
struct FileChange
{
    // Where the file itself lies now.
    QString place() const { return original.isEmpty() ? to : original; }

    // The job for which it is undone when that fails. Empty for what stays as it is.
    QString jobId;

    // Where the file of that job lay before the call; empty for a new job.
    QString jobPath;

    QString from;

    // Where the script finds the file, or a copy of it. Empty when the script has removed it.
    QString to;

    // The hidden name under which the file waits on its disk. Empty when it has been renamed.
    QString original;

    // What platform::identityOf() said of the file before the change. As long as it says so of `from`, the file has not left.
    QString identity;
};

// True when the path is the folder itself or lies below it. An empty path holds nothing.
bool holds(const QString &folder, const QString &path);

// True when one of them holds the other.
bool overlap(const QString &one, const QString &other);

// What one call of a script has done to files, in its order. This is what people who write scripts can count on:
//
// - What a script has sent goes on, also when the script then moves or removes it. What it removes from a temporary
//   folder is gone, though.
// - Once a job has gone on or ended, all that was moved and removed for it stays so.
// - When it fails or is tried again, or when the server ends, its files come back: its own, those that it has sent, and those
//   that it has fetched to a temporary folder.
// - What the script has taken out of a folder does not go along when that is moved, copied or sent.
// - What the script has put in the place of a part of its job gives way to them. Elsewhere it may be the next file of a customer,
//   so both stay.
// - A job that waits keeps what the script has changed in its files, unless the job that has arrived is tried again.
// - A job that was waiting before the call ends when the script removes its file, puts it into another folder or sends it as a
//   new job.
// - Copies, other files, and what other programs have done stay as they are.
// - What belongs on a share comes back when that can be reached.
//
// So the changes of a job are noted in a list of its own on disk, each before it is made. List and hidden files are removed in
// the step in which the job goes on. The next start undoes what is still on a list.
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
    [[nodiscard]] bool rename(const Job &job, const QString &from, const QString &to);

    // Gives the file a hidden name in the folder `hiddenIn`, which lies on its disk. The script may have a copy at `to`.
    [[nodiscard]] bool hide(const Job &job, const QString &from, const QString &hiddenIn, const QString &to = {});

    // Takes the hidden files out of a folder before it is moved, copied or sent, because they would go along. False when one of
    // them has to stay there.
    [[nodiscard]] bool takeHiddenOutOf(const QString &folder, const QString &hiddenIn);

    const QList<FileChange> &changes() const { return m_changes; }

    // Where the script finds a file now that had this path after so many changes. The hidden name of one that it has removed.
    QString placeOf(const QString &path, qsizetype changesBefore = 0) const;

    // Where a file lay before the call that had this path after so many changes, or has it now.
    QString originOf(const QString &path, std::optional<qsizetype> changesBefore = {}) const;

    // The job for which the script has moved something to this path, into it or around it; empty when there is none.
    QString jobOf(const QString &path) const;

    // True for the hidden name of a file, and below it.
    bool isHidden(const QString &path) const;

    // The job's list on disk; empty when it has none.
    QString listOf(const QString &jobId) const { return m_lists.value(jobId); }

    // The file has gone on with another job, so it doesn't come back.
    void forget(const QString &hidden);

    // The job's changes stay, and the hidden files go.
    void accept(const QString &jobId);

    // Undoes the changes of these jobs, the latest first: a script may have put one job into another. What can't be undone now
    // stays on its list.
    void putBack(const QStringList &jobIds);

    // For a start, when the open steps have been completed: undoes the changes for all jobs that have not gone on. After the data
    // were moved from the old place to the new one, the paths follow them.
    static void putBackAll(const QString &listFolder, const QString &oldPlace = {}, const QString &newPlace = {});

    // For a job whose call was given up: undoes what that has changed so far.
    static void putBackAllOf(const QString &jobId, const QString &listFolder);

    // Tries again what could not be undone, because a share was away for instance.
    static void putBackRest(const QString &listFolder);

private:
    bool make(const FileChange &change);
    std::optional<qint64> note(const FileChange &change);
    QList<FileChange> takeChangesOf(const QStringList &jobIds);
    static void keepRest(const QString &list, const QList<FileChange> &rest);
    static void putBackList(const List &list, const QString &path);

    const QString m_listFolder;
    QList<FileChange> m_changes;

    // The key is the job id.
    QHash<QString, QString> m_lists;
};
