#pragma once

#include "corekit/ftp/ftp_manager.h"

// Removes received jobs from an FTP server without touching anything that has not arrived.
//
// When a job is handed over, each of its files and folders is entered in the element's list of originals, beside the entry for
// the job itself. Only these are removed, and a file only while its size and time are those of the entry. So a removal can be
// taken up again after a kill, and what a customer adds or replaces meanwhile stays and becomes a job of its own. What file
// managers leave in a folder that they show goes with it.
namespace ZECore {

class LeaveOriginalsList;

// The file, or the folder and everything in it, with exact sizes and times for the files.
std::optional<FtpTree> snapshotOfRemote(FtpManager &, const QString &path, bool isDir);

// The bytes of all files in it. Unknown when that of one is.
qint64 sizeOfContent(const FtpTree &);

// True for what file managers leave in a folder that they show.
bool isLeftByFileManager(const FtpTree &, const QString &path);

// The same as long as the same files are listed with their sizes and times. What file managers leave doesn't count.
QString fingerprintOfContent(const FtpTree &);

// The key in the list of originals for one file or folder of a job that was fetched.
QString fetchedEntryKey(const QString &path);

struct RemoteRemoval
{
    enum class Outcome {
        Removed,
        // Something is left that was not fetched. The list has forgotten the job, so the rest counts as new.
        NewContentLeft,
        // The list keeps the job, and the removal must be tried again.
        Failed
    };
    Outcome outcome = Outcome::Removed;
    QString error;
};

RemoteRemoval removeFetchedEntries(FtpManager &, LeaveOriginalsList &, const QString &job, bool isDir);

} // namespace ZECore
