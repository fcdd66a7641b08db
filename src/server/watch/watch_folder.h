#pragma once

#include "corekit/base/clock_watch.h"
#include "corekit/base/lease.h"
#include "corekit/files/extent.h"
#include "corekit/log/log_message.h"
#include "platform/files.h"
#include "server/watch/basic_watch_folder.h"

#include <QHash>
#include <QSet>
#include <QString>

#include <functional>
#include <map>
#include <mutex>

struct dirent;

namespace ZECore {

class OpenWriters;

// The time between two scans. Each asks for it, since the preference behind it may change while the flow runs.
class ScanPeriod
{
public:
    ScanPeriod(int seconds) : m_seconds([seconds] { return seconds; }) {}
    explicit ScanPeriod(std::function<int()> seconds) : m_seconds(std::move(seconds)) {}
    std::chrono::seconds now() const { return std::chrono::seconds(std::max(1, m_seconds())); }

private:
    std::function<int()> m_seconds;
};

// A folder on a disk or share. WatchFolderManager calls it from its workers, one at a time. While nothing changes, a scan costs
// one stat for each folder.
class WatchFolder : public BasicWatchFolder
{
public:
    WatchFolder(const QString &path, ScanPeriod period);

    // The manager says how a scan is asked for, and who knows the writers of other users' files; that may be nobody.
    void attach(std::function<void()> requestScan, std::shared_ptr<OpenWriters>);

    void start() override;
    RunnableType getType() const override { return RunnableType::WatchFolder; }
    void forceUpdate() override;
    int getNumberOfItems() const override { return m_itemCount; }
    QByteArray pathOnDisk(const QString &path) const override;

    // Where the server lacked the rights to take jobs at the last scan: in this folder, or in subfolders. Of many, it names the
    // first. It does not wait for a scan.
    QStringList closedFolders() const;

    // Reports the items that have come to rest, and tells how long it is until the next scan.
    std::chrono::milliseconds scan();

    // Reports a job that a step has put here, without waiting for a scan. False when it was not taken now.
    bool takeArrival(const QString &path);

protected:
    // True when a subfolder on that level is searched for jobs, false when it is a job.
    virtual bool searches(int level) const;

    // For a file only its folder counts, so a pass asks once for all files of one folder: the answer may take a script.
    virtual bool takes(const QString &relativePath, bool isFolder) const;

    // Each pass calls it for every searched subfolder that is empty. The time is that of its last change, in nanoseconds.
    virtual void sawEmptyFolder(const QByteArray &folder, int level, qint64 modified);

private:
    using Clock = std::chrono::steady_clock;

    // What one pass over the folder and its searched subfolders has found. Items are named by their paths below the folder.
    struct Listing
    {
        QSet<QString> items;
        QHash<QString, QByteArray> pathsOnDisk;

        // When each folder was last changed, in nanoseconds.
        QHash<QByteArray, qint64> folderTimes;

        QStringList closed;
    };

    // A folder while its entries are being listed.
    struct SearchedFolder
    {
        const QByteArray path;

        // What stands before the names of its items: nothing, or its path below the watched folder and a slash.
        const QString place;
        const int level;

        // Known once a file has been met.
        std::optional<bool> takesFiles;

        // Those of items whose names on disk can't be read.
        QSet<QString> decodedNames;
    };

    // An item that has not been reported yet.
    struct Candidate
    {
        enum class State { Waiting, Settled, Forgotten };

        QString name;

        // Asked for when it is first due.
        std::optional<uid_t> owner;
        State state = State::Waiting;
        Extent extent;
        Clock::time_point unchangedSince;
        Clock::time_point nextCheck;

        // How the log was told that somebody has it open for writing.
        std::optional<LogType> loggedAsBusy;

        // The server was refused, and still lacks the rights to take it.
        bool isClosed = false;

        // It grows with each refusal.
        std::chrono::seconds retryPause{0};
    };

    std::chrono::milliseconds scanIfReachable();
    void noteClosedFolders();
    bool connect();
    void disconnect();
    bool isListingCurrent() const;
    void list(const QByteArray &folder, const QString &relative, int level, Listing &);
    void listEntry(const dirent &, SearchedFolder &, Listing &);
    QString distinctName(const QString &name, const QByteArray &nameOnDisk, SearchedFolder &) const;
    bool takesFileIn(SearchedFolder &, const QString &file) const;
    bool isSearched(const QByteArray &folder, const QString &name, int level) const;
    bool keepsJobs(const QString &folderName);
    void adopt(Listing);
    bool hasOutlivedItsJob(const QString &name) const;
    void addCandidate(const QString &name, Clock::time_point due = Clock::now());
    void findChangedOriginals();
    bool isKnownOriginal(const QString &name) const;

    std::chrono::milliseconds checkCandidates();
    std::map<uid_t, std::vector<Candidate *>> findDueByOwner();
    void check(Candidate &);
    void checkJob(Candidate &);
    void passOver(Candidate &);
    bool mayTake(const QString &path) const;
    Clock::duration restLeft(const Candidate &, std::chrono::seconds rest) const;
    Clock::duration timeUntilComplete(Candidate &);
    void tellOfWriter(Candidate &) const;
    platform::Writing writingStateOf(const QByteArray &path, bool isFolder) const;
    void offer(Candidate &);
    QString makePathReadable(const QString &path) const;
    static void postpone(Candidate &);
    bool staysUnderItsName(const QString &name) const;
    bool isOpenFor(const QString &path) const;
    bool wouldList(const QString &name) const;
    QString pathOf(const QString &name) const;

    // What is logged with the name of an item is found by whoever looks for that job.
    void log(LogType, const QString &text, const QString &argument, const QString &item = {}) const;

    const ScanPeriod m_period;
    std::function<void()> m_requestScan = [] {};
    std::shared_ptr<OpenWriters> m_writers;
    std::atomic<bool> m_isForced = false;
    std::atomic<int> m_itemCount = 0;
    std::atomic<bool> m_hasToldOfUnknownWriters = false;

    mutable std::mutex m_closedMutex;
    QStringList m_closedFolders;

    // Held during a scan or an arrival; it guards all below.
    std::mutex m_mutex;
    bool m_isConnected = false;

    // A share has a clock of its own, and no inotify for what other machines write.
    bool m_isLocal = false;
    ClockWatch m_clock;
    Clock::time_point m_fileTimesCountFrom;
    Lease m_followedWriters;
    int m_scans = 0;
    QHash<QByteArray, qint64> m_folderTimes;
    QHash<QString, QByteArray> m_pathsOnDisk;
    QStringList m_closedWhenListed;

    // Zero when a part could not be listed, so that the next scan tries again.
    std::chrono::system_clock::time_point m_listedAt;

    // Items that were reported and are still there.
    QSet<QString> m_settled;
    QHash<QString, Candidate> m_candidates;
    QSet<QString> m_reportedPlaces;
};

} // namespace ZECore
