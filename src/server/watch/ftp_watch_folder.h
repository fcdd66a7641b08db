#pragma once

#include "corekit/base/timer_thread.h"
#include "server/watch/basic_watch_folder.h"
#include "server/watch/ftp_login.h"

#include <QDateTime>
#include <QHash>
#include <QSet>
#include <QString>
#include <QUrl>

#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

namespace ZECore {

// A folder on an FTP server, scanned by a thread of its own. Files, and folders below the levels to search, are announced by
// their remote paths ("<directory>/a/b.pdf") once their listings have shown them unchanged for a while. An announced item stays
// marked until setUnmarked. Unless originals stay, an item that is in the list of originals was received before and is removed
// from the server.
class FtpWatchFolder : public BasicWatchFolder
{
public:
    // Tells how to reach the site. It is asked each time, since the preferences may name another proxy by then.
    using AskAccess = std::function<FtpAccess()>;

    FtpWatchFolder(const AskAccess &, int levels, std::chrono::milliseconds interval, std::shared_ptr<ILogInterface>);
    ~FtpWatchFolder() override;
    void start() override;
    void stop() override;
    bool hasStopped() const override;
    RunnableType getType() const override { return RunnableType::FtpFolder; }
    void forceUpdate() override;
    int getNumberOfItems() const override;

    // Lets the scans remove subfolders from this level down that have been empty for a while. Somebody may just have made one in
    // order to fill it.
    void allowCleanUp(bool allow, int startingLevel, std::chrono::milliseconds emptyFor = std::chrono::minutes(1));

    // How long the listing of a subfolder may keep the others waiting.
    void setLongestTurn(std::chrono::milliseconds);

    // Creates the folder when it is missing.
    bool setDownloadFolder(const QString &folder);

    QString getDownloadFolder() const;
    bool isDir(const QString &remote) const;

    // The URL holds no password.
    QUrl getUrl() const;

    // For a folder, size and time are the sum and the latest of its content. Both stay as announced while the item is marked.
    std::optional<qint64> getItemSize(const QString &remote) const;

    QDateTime getItemLastModified(const QString &remote) const;

    // Empty for a file. It is for the list of originals.
    QString getFingerprint(const QString &remote) const;
    void setUnmarked(const QString &remote);

    // For an announced item that is not to be received. It keeps its mark, so that it isn't announced again.
    void leaveOut(const QString &remote);

    // For an item that was another on arrival than it was announced. True when that has happened several times and its listing
    // has stayed the same: the server then tells something wrong about it, and waiting does not help.
    bool isAlwaysDifferent(const QString &remote);

    // Says whether the server has sent an item, or at least refused it.
    void noteAnswer(const QString &remote, bool isAnswered);

    // True when the latest item from the same folder has waited in vain. One customer's folder may be on a disk that hangs.
    bool isSilent(const QString &remote) const;

private:
    struct Upload
    {
        FtpItem item;
        std::chrono::steady_clock::time_point unchangedSince;
    };

    struct Difference
    {
        FtpItem item;
        int times = 0;
    };

    // A folder that is being listed, with all that is in it.
    struct Visit
    {
        QString folder;
        std::chrono::steady_clock::time_point since;
    };

    // What a scan has found, and the folders about whose content it can't tell.
    struct Findings
    {
        void warn(const LogMessage &);
        void skip(const QString &folder, const QString &reason, LogType = LogType::Warning);

        // For a folder that is closed to us, has just gone, or is on a disk that hangs: that is no reason to leave the others.
        // Only the last is an error, which the dashboard shows. False when the server does not answer at all.
        bool skipUnlisted(const QString &folder, FtpManager &);

        bool isThere(const QString &path) const;

        // True while this looks at the others, for what is in a folder that has kept them waiting.
        bool leaves(const QString &path) const;

        // From the watched folder down to the present one.
        std::vector<Visit> visits;

        // Those that have kept the others waiting.
        QSet<QString> slowFolders;

        bool isLookingAtOthers = false;

        // When the last look at the others ended, and when the next one may begin.
        std::chrono::steady_clock::time_point lastLook;
        std::chrono::steady_clock::time_point nextLook;

        // True when there are more than anybody keeps on a site.
        bool isFull() const;

        FtpTree items;

        // The characters that their paths have together.
        qsizetype ofPaths = 0;

        QSet<QString> skippedFolders;
        QHash<QString, std::chrono::steady_clock::time_point> emptySince;
        std::optional<LogMessage> worstWarning;
    };

    void scan(std::stop_token);
    std::optional<LogMessage> scanWith(FtpManager &);
    bool search(FtpManager &, const QString &folder, int level, Findings &);
    bool visit(FtpManager &, const QString &path, const FtpItem &folder, int level, Findings &);
    bool letOthersPass(FtpManager &, Findings &);
    bool addFolder(FtpManager &, const QString &path, FtpItem, Findings &);
    void addItem(FtpManager &, const QString &path, const FtpItem &, std::chrono::steady_clock::time_point listedAt, Findings &);
    std::chrono::seconds restOfItems(const FtpManager &) const;
    bool hasEnoughJobs() const;
    void removeEmpty(FtpManager &, const QString &folder, const QList<FtpItem> &left, Findings &);
    void forgetRemoved(const Findings &);
    std::optional<LogMessage> announce(FtpManager &, const QString &path, const Upload &);
    bool isDone(const QString &path, const FtpItem &) const;
    bool isMarked(const QString &path) const;
    void scanAgainWithin(std::chrono::milliseconds);
    void tell(const std::optional<LogMessage> &problem);

    const AskAccess m_askAccess;
    const int m_levels;
    const std::chrono::milliseconds m_interval;
    const std::shared_ptr<ILogInterface> m_log;
    std::optional<int> m_cleanUpFromLevel;
    std::chrono::milliseconds m_emptyFor = {};
    std::chrono::milliseconds m_longestTurn = std::chrono::seconds(15);
    QString m_downloadFolder;

    // These belong to the scanning thread. The uploads are those that must rest before they are announced, or wait for room.
    QHash<QString, Upload> m_uploads;
    QHash<QString, std::chrono::steady_clock::time_point> m_emptySince;

    // What the last scan missed, and since when it has been missing.
    QHash<QString, std::chrono::steady_clock::time_point> m_goneSince;
    std::pair<LogType, QString> m_loggedProblem;

    mutable std::mutex m_mutex;
    FtpTree m_items;
    QSet<QString> m_marked;

    // The marked items that are not to be received.
    QSet<QString> m_leftOut;
    QHash<QString, Difference> m_differences;
    QSet<QString> m_silentFolders;
    TimerThread m_timer;
};

} // namespace ZECore
