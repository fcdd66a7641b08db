#pragma once

#include "corekit/log/log_interface.h"

#include <QByteArray>
#include <QString>
#include <QStringList>

#include <chrono>
#include <optional>

namespace ZECore {

// True = done completely; a failure leaves source and target as they were; links are never followed
struct FileHandler
{
    static bool rename(const QString &from, const QString &to,
                       ILogInterface * = nullptr);               // fails when `to` exists; crosses volumes
    static bool replace(const QString &from, const QString &to); // the same over an existing file
    static bool copy(const QString &from, const QString &to,
                     ILogInterface * = nullptr); // file or tree with its times, shown when complete
    static bool
    isRemovable(const QString &path);        // a missing or wrong setting must never empty the disk; asked by all that removes
    static bool remove(const QString &path); // file, or folder with content
    static bool removeFolder(const QString &path), cleanupFolder(const QString &path); // the second keeps the folder
    static bool moveToRecycleBin(const QString &path);
    static bool flush(const QString &path);          // file or tree is safely on the disk: what it was made from may go
    static qint64 getByteCount(const QString &path); // folders summed
    static int getFileCount(const QString &path);
    static QStringList getFileList(const QString &path);             // relative, sorted
    static std::optional<quint64> getFreeSpace(const QString &path); // none: the question failed, stop nothing
    static std::optional<QByteArray> readFile(const QString &path);  // also ":/..."
    static bool checkAccess(const QString &path);                    // false while another program writes it
    static std::optional<bool> exists(const QString &path);          // none: its share doesn't answer within 10 s
    static void setPatience(std::chrono::milliseconds); // of this thread instead of the 10 s: a window can't wait that long
    static bool isReachable(const QString &folder);     // it exists, and answers within 10 s; asked on a thread of its own
    static bool answers(const QString &folder);         // calls on it return, whether it exists or not; cheap to ask for each job
    static bool isAway(const QString &path);            // its folder does not exist or answer: nobody knows whether the file does
    static QString createTempFolderForFile(const QString &name,
                                           const QString &parent = {}); // new, empty, 0700; empty text = failed
    static QString getTempFilePath(const QString &name, const QString &folder = {});
    static void setTempFolder(const QString &);
    static QString findFileDepthFirst(const QString &folder, const QString &name);
    static QString splitOffSlashesFromPath(const QString &, bool leading = true, bool trailing = true);
    static QString childPath(const QString &folder, const QString &name); // empty unless `name` is one plain component
    static QString formatSize(qint64);
};
class FileAutoCleaner
{ // removes what it holds at scope end, on every path
public:
    explicit FileAutoCleaner(const QString &path = {});
    ~FileAutoCleaner();
    void add(const QString &path), removeFromList(const QString &path);

private:
    QStringList paths_;
};

} // namespace ZECore
