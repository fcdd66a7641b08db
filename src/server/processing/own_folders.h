#pragma once

#include <QString>

// Whoever has made a folder can change the names in it at any time, also through a handle that he opened before the folder was
// moved. So a job's files are safe only in folders of the server's own. Links among them are judged here, too: once nobody else
// can exchange names, the answer holds. Any thread.

struct FolderRights
{
    // Looks at a file, a link, or a folder with all folders in it. On a mount that follows no links, a folder passes unseen.
    static FolderRights of(const QString &path);

    // True when nobody but root, this process's user and its group can change a name in there, none of the links is a stranger's,
    // and there are no pipes, sockets and devices.
    bool isOwn = true;

    // True when the files can't all be renamed out of their folders, only copied.
    bool isClosed = false;
};

struct UnsafeEntry
{
    // Empty when there is none.
    QString problem;

    // The error for which a folder can't be searched, else 0.
    int error = 0;
};

// Looks in the job for what must not be read: a link that leads out of it, or a pipe, at which the reader would wait without end.
[[nodiscard]] UnsafeEntry findUnsafeEntry(const QString &job);

// Puts new folders in the place of those of the job, and moves the files over. The new ones have the rights, the group and the
// times of the old. A job with an unsafe entry is refused. The folder that holds the job must be the server's alone. Empty when
// all is done, else what is wrong, and then the job is as it was.
[[nodiscard]] QString takeOverFolders(const QString &job);

// While takeOverFolders() works, a part of the job lies beside it. This puts together what a killed server has left so.
void joinFolders(const QString &job);
