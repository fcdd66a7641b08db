#pragma once

#include "corekit/log/log_interface.h"

#include <QList>
#include <QString>
#include <QStringList>

#include <optional>

// One change that a script has made: a file or folder was moved or removed.
struct FileChange
{
    // Where the file itself lies now.
    QString place() const { return original.isEmpty() ? to : original; }

    // Gives it the new paths after the data have moved, and tells whether there were any.
    bool updatePath(const QString &before, const QString &now);

    // The job for which it is undone when that fails. Empty for what stays as it is, and for what has been undone.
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
// - Once the call has sent something or ended a job, all that it has moved and removed stays so.
// - Before that, the files of a job that fails or is tried again come back: its own, those that it has sent, and those that the
//   script has fetched to a temporary folder. What another job has sent of them does not go on.
// - When the job that has arrived fails or is tried again, or when the server ends, all files come back.
// - What a script has sent goes on, also when the script then moves or removes it. What it removes from a temporary
//   folder is gone, though.
// - What the script has taken out of a folder does not go along when that is moved, copied or sent.
// - What the script has put in the place of a part of its job gives way to them. Elsewhere it may be the next file of a customer,
//   so both stay.
// - A job ends when another one takes its file along. One that was waiting before the call also ends when the script removes its
//   file or puts it into another folder.
// - Copies, other files, and what other programs have done stay as they are.
// - What belongs on a share comes back when that can be reached.
//
// So the changes are noted in a list on disk, each before it is made. List and hidden files are removed in the step in which the
// jobs go on. The next start undoes what is still on a list.
class MovedFiles
{
public:
    struct Job
    {
        QString id;

        // Where its file lay before the call; empty for a new job.
        QString path;
    };

    // The lists of all calls lie in one folder. Their names begin with the job that has arrived.
    explicit MovedFiles(const QString &listFolder, const QString &arrivedId = {})
        : m_listFolder(listFolder), m_arrivedId(arrivedId)
    {
    }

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

    // The job for which the script has moved something to this path, into it or around it; empty when there is none.
    QString jobOf(const QString &path) const;

    // The jobs for which something has been changed and has not come back.
    QStringList jobs() const;

    // Nobody needs these any more once the changes are to stay: the hidden files and the list.
    QStringList leavings() const;

    // True when something has come back out of this folder.
    bool hasLeft(const QString &folder) const;

    // Undoes the changes for these jobs, the latest first: a script may have put one job into another.
    void putBack(const QStringList &jobIds);

    // All other changes stay. What could not be undone stays on the list.
    void accept();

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
    void keepRest();
    static void putBackList(const QString &list, const QList<FileChange> &changes);

    const QString m_listFolder;
    const QString m_arrivedId;

    // Empty until something has been changed for a job.
    QString m_list;
    QList<FileChange> m_changes;

    // Where the files lay that have come back.
    QStringList m_left;

    // What could not be undone.
    QList<FileChange> m_rest;
};
