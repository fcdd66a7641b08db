#pragma once

#include <QString>

// Whoever has made a folder can change the names in it at any time, also through a handle that he opened before the folder was
// moved. So a job's files are safe only in folders of the server's own. Links among them are judged here, too: once nobody else
// can exchange names, the answer holds. Any thread.

struct FolderRights
{
    // Looks at a file, a link, or a folder with all folders in it.
    static FolderRights of(const QString &path);

    // True when nobody but root, this process's user and its group can change a name in there, and none of the links is a
    // stranger's.
    bool isOwn = true;

    // True when the files can't be renamed out of one of the folders, only copied.
    bool isClosed = false;
};

// Puts new folders in the place of all that others have made or may write in, and moves their content over. The new ones have the
// rights, the group and the times of the old. Only links that stay within the job are left; any other is refused. The folder that
// holds the job must be the server's alone. Goes on where a killed server has stopped. Empty when all is done, else what is
// wrong.
[[nodiscard]] QString takeOverFolders(const QString &job);
