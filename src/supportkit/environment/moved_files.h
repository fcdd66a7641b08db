#pragma once

#include "corekit/log/log_interface.h"

#include <QList>
#include <QString>
#include <QStringList>

#include <optional>
#include <utility>

// One change that a script has made: a file or folder has got another path. What it has removed has a hidden one, and what it has
// sent to null still has its own. That a file was copied is noted in the same way, once it has moved or gone.
struct FileChange
{
    // For the start after the data have moved.
    bool updatePath(const QString &before, const QString &now);

    QString from;
    QString to;

    // What the script works with while a hidden file waits. Otherwise empty.
    QString copy;

    // What platform::identityOf() said of the file before the change. As long as it says so of `from`, the file has not left.
    QString identity;

    // The file in which the change is noted.
    QString note;
};

// True when the path is the folder itself or lies below it. An empty path holds nothing.
bool holds(const QString &folder, const QString &path);

// True when one of them holds the other.
bool overlap(const QString &one, const QString &other);

// Gives a path in a folder that has moved the new place. False for other paths.
bool follow(QString &path, const QString &from, const QString &to);

// True for the file or folder of a job in a flow, and all that lies in it.
bool isPartOfJob(const QString &path);

// What one call of a script has done to files. This is what people who write scripts can count on:
//
// - A call that moves or removes files, or ends a job, counts as a whole: all that it sends goes on, or nothing does. In any
//   other call, each job fails alone.
// - When one of its jobs fails or is tried again, when a timer that has ended or changed a waiting job reports a problem of its
//   element, or when the server ends, the files come back.
// - While the job that has arrived is tried again, nothing of its call goes on: the next try sends it once more.
// - But a waiting job that the script has neither sent nor touched fails alone, and so does a new one in a timer that has neither
//   ended nor changed a waiting one. What the script has taken away together with its files comes back with them.
// - What a script has sent goes on, also when it then moves or removes that.
// - A file or folder goes on as it is when the call ends. When the script has emptied a folder, the job fails.
// - A job ends when another one takes its file along, and a waiting one also when the script removes its file or moves it
//   elsewhere. In a temporary folder it must be sent, or the call is tried again, and then that job fails.
// - What a timer has fetched to a temporary folder becomes a problem job instead of coming back.
// - What a script has copied, and then moved or removed, comes back with its copy.
// - Copies stay, but not in a folder that comes back.
// - Other files that a script has removed, and what other programs have done, stay as they are.
//
// So each change is noted on disk before it is made. Notes and hidden files are removed in the step in which the jobs go on. The
// next start undoes what is still noted, and what belongs on a share comes back when that can be reached.
class MovedFiles
{
public:
    // All notes lie in one folder. Their names begin with the job that has arrived.
    explicit MovedFiles(const QString &folder, const QString &arrivedId = {});

    // A new name for what waits in this folder until the jobs have gone on.
    static QString hiddenIn(const QString &folder);

    // Where there is to be a copy to work with, that is made first.
    [[nodiscard]] bool rename(const QString &from, const QString &to, const QString &copy = {});

    // For what is to stay there, whatever becomes of the call; only as long as nothing has changed. It is noted only while it
    // moves: between two disks, a killed server would leave it in both places.
    [[nodiscard]] bool fetch(const QString &from, const QString &to);

    void noteCopy(const QString &original, const QString &copy) { m_copies.append({original, copy}); }

    bool areChanged() const { return !m_changes.isEmpty(); }

    // Removes a file or folder once the jobs go on, if it is still the one of which platform::identityOf() said this. What the
    // script has taken away itself may come back, and then stays.
    void discard(const QString &path, const QString &identity);

    // True when the script has moved or removed the file, a part of it, or a folder around it, or has moved something there.
    bool concern(const QString &path) const;

    // Nobody needs these any more once the changes are to stay: hidden files, and the notes.
    QStringList leavings() const;

    // The changes stay, and the step has removed the leavings.
    void accept() { m_changes.clear(); }

    // Undoes the changes, the latest first: a script may have put one job into another. With a path only those of the file that
    // lies there, or lay there before, and all that have a path in common with these. Returns what was undone, with the places
    // now.
    QList<FileChange> putBack(const QString &file = {});

    // The names of the notes of changes that could not be undone, because a share was away for instance.
    static constexpr QLatin1StringView unfinished{"*.unfinished"};

    // Undoes what other calls have noted under these names: at a start, when the open steps have been completed; for a job whose
    // call was given up; and for what is unfinished. After the data were moved to a new place, the paths follow them.
    static void putBackNoted(const QString &folder, const QString &names = QStringLiteral("*"),
                             const std::pair<QString, QString> &movedData = {});

private:
    void append(const FileChange &change);
    void tieCopiesOf(const QString &file);
    QList<FileChange> takeChangesAround(const QString &file);

    const QString m_folder;

    // What the names of its notes begin with.
    const QString m_name;
    QList<FileChange> m_changes;

    // Originals that have neither moved nor gone since, and their copies.
    QList<std::pair<QString, QString>> m_copies;
    int m_notes = 0;

    // What earlier calls could not undo. Read when it is first needed, and again after a failure.
    std::optional<QList<FileChange>> m_unfinished;
};
