#pragma once

#include "corekit/base/timer_thread.h"
#include "corekit/ftp/ftp_manager.h"
#include "server/watch/basic_watch_folder.h"

#include <QDateTime>
#include <QHash>
#include <QSet>
#include <QString>
#include <QUrl>

#include <chrono>
#include <memory>
#include <mutex>
#include <optional>

namespace ZECore {

struct FtpAccess
{
    QString server, login, password, directory;
    quint16 port = 21;
    bool passive = true, binary = true;
    QString proxyHost, proxyType, proxyUser, proxyPassword;
    int proxyPort = 0;
};

// A folder on an FTP server, looked at by a thread of its own. Files, and folders below the levels to search, are
// announced by their remote paths ("<directory>/a/b.pdf") once two listings in a row show them unchanged. An announced
// item stays marked until setUnmarked. Where originals are to go, one that stands in the list of originals was taken
// before and is removed from the server.
class FtpWatchFolder : public BasicWatchFolder
{
public:
    FtpWatchFolder(const FtpAccess &, int levels, std::chrono::milliseconds interval, std::shared_ptr<ILogInterface>);
    ~FtpWatchFolder() override;
    void start() override;
    void stop() override;
    bool hasStopped() const override;
    RunnableType getType() const override { return RunnableType::FtpFolder; }
    void forceUpdate() override;
    int getNumberOfItems() const override;
    void allowCleanUp(bool, int startingLevel); // empty subfolders go, from that level down
    bool setDownloadFolder(const QString &);    // made when missing
    QString getDownloadFolder() const;
    bool isDir(const QString &remote) const;
    QUrl getUrl() const; // without the password
    std::optional<qint64> getItemSize(const QString &remote) const;
    QDateTime getItemLastModified(const QString &remote) const;
    void setUnmarked(const QString &remote);
    // What was taken goes from the server, then from the list of originals. A folder goes all at once: one that is removed in
    // part would be a new job. False: it stays, and is removed by a later look.
    [[nodiscard]] bool removeOriginal(FtpManager &, const QString &remote, bool isDir);
    void abort(); // the running look ends

private:
    struct Item // a folder: with all that is in it
    {
        bool isDir = false;
        qint64 size = 0; // -1: not told
        QDateTime modified;
        bool operator==(const Item &) const = default;
    };
    using Items = QHash<QString, Item>; // by remote path

    void look(std::stop_token);
    bool connect(FtpManager &);
    std::optional<Items> list(FtpManager &);
    bool search(FtpManager &, const QString &folder, int level, Items &);
    bool passOver(FtpManager &, const QString &folder);
    bool isConcealed(const QString &path) const;
    void removeWhenEmpty(FtpManager &, const QString &folder, bool isEmpty);
    bool measure(FtpManager &, const QString &folder, Item &);
    void announce(FtpManager &, const QString &path, const Item &);
    void forgetRemoved(const Items &now);
    void finishRemoval(FtpManager &, const QString &path);
    bool isDone(const QString &path, const Item &) const;
    bool isMarked(const QString &path) const;
    Item itemAt(const QString &path) const;
    void reportTrouble(const QString &text, const QString &reason);

    const FtpAccess access;
    const int levels;
    const std::chrono::milliseconds interval;
    const std::shared_ptr<ILogInterface> log;
    bool cleanUp = false;
    int cleanUpFrom = 1;
    QString downloadFolder;
    QHash<QString, std::chrono::steady_clock::time_point> emptySince; // subfolders
    QStringList concealed; // folders that the server did not let us list; what is in them may still be there
    bool isTroubleTold = false;

    mutable std::mutex mutex;
    Items items;
    QSet<QString> marked;
    std::shared_ptr<FtpManager> client; // of the running look
    TimerThread timer;
};

} // namespace ZECore
