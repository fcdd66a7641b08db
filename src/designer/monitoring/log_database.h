#pragma once

#include "corekit/base/sqlite_file.h"
#include "designer/monitoring/file_identity.h"
#include "designer/monitoring/log_filter.h"

#include <QDateTime>
#include <QFuture>
#include <QThreadPool>

#include <atomic>

namespace GuiLib {

struct LogPage
{
    // The oldest line comes first.
    QList<LogLine> lines;

    // The newest record of the log at that time, which need not be one that is shown. The next read begins behind it.
    qint64 newestId = 0;

    // How many messages a search has checked, all its pages together.
    int checked = 0;

    // The time stamp of the oldest message checked.
    QString oldest;

    // True when there is nothing older, or nothing between these lines and what was known before.
    bool isAll = false;

    // True when the newest known message is gone: the log was cleared, or is another one.
    bool isReplaced = false;

    // The error of the database. With one, the page holds nothing else.
    QString error;
};

// The jobs that stayed in one folder or state.
struct LogStatistic
{
    QString name;
    int jobs = 0;

    // The sum of all stays.
    double seconds = 0;

    // When the first and the last job left.
    QDateTime first;
    QDateTime last;
};

// Reads and searches the server's log on a thread of its own; one reader a pane. It never writes and never makes a file.
class LogDatabase
{
public:
    static constexpr int mostFound = 10000;

    explicit LogDatabase(const QString &path);

    // Waits for the running read, which takes a few hundredths of a second.
    ~LogDatabase();

    QFuture<LogPage> newest();
    QFuture<LogPage> after(qint64 id);
    // A page at a time from that id backwards, until there are enough. Tells its progress; can be cancelled.
    QFuture<LogPage> search(const LogFilter &filter, qint64 newestId);

    QFuture<QList<LogStatistic>> folderStatistics();
    QFuture<QList<LogStatistic>> stateStatistics();

private:
    template<class Result, class Read>
    QFuture<Result> run(Read read);
    bool openAsItIsNow();
    bool readLines(LogPage &page, const char *condition, const QVariantList &values);
    bool readAfter(qint64 id, int most, LogPage &page);
    bool searchBetween(LogPage &page, const LogFilter &filter, qint64 first, qint64 last, int most);
    QFuture<QList<LogStatistic>> statistics(const char *sql);

    const QString m_path;
    ZECore::SqliteFile m_file;

    // Of the file that is open.
    FileIdentity m_identity;

    QThreadPool m_thread;
    std::atomic_bool m_ending = false;
};

} // namespace GuiLib
