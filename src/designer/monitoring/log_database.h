#pragma once

#include "corekit/base/sqlite_file.h"
#include "designer/monitoring/log_filter.h"

#include <QFuture>
#include <QThreadPool>

#include <atomic>

namespace GuiLib {

struct LogPage
{
    QList<LogLine> lines;    // the oldest first
    int checked = 0;         // by a search, all pages together
    QString oldest;          // itemtime of the oldest one checked
    bool isAll = false;      // there is nothing older
    bool isReplaced = false; // the newest message known isn't there any more: the log was cleared, or is another one
    QString error;           // of the database; then nothing else is there
};

struct LogStatistic // jobs that stayed in a folder or state
{
    QString name;
    int jobs = 0;
    double seconds = 0; // all stays together
};

// Reads and searches the server's log on a thread of its own; one reader a pane. It never writes and never makes a file.
class LogDatabase
{
public:
    static constexpr int mostFound = 10000;

    explicit LogDatabase(const QString &path);
    ~LogDatabase(); // waits for what is being read, a few hundredths of a second

    QFuture<LogPage> newest();
    QFuture<LogPage> after(int id);
    // A page at a time from that id backwards, until there are enough. Tells its progress; can be cancelled.
    QFuture<LogPage> search(const LogFilter &filter, int newestId);
    QFuture<QList<LogStatistic>> folderStatistics(), stateStatistics();

private:
    template<class Result, class Read>
    QFuture<Result> run(Read read);
    bool openAsItIsNow();
    bool readLines(LogPage &page, const char *condition, const QVariantList &values);
    bool searchBetween(LogPage &page, const LogFilter &filter, int first, int last, int most);
    QFuture<QList<LogStatistic>> statistics(const char *sql);

    const QString m_path;
    ZECore::SqliteFile m_file;
    std::pair<quint64, quint64> m_identity; // of the file that is open
    QThreadPool m_thread;
    std::atomic_bool m_ending = false;
};

} // namespace GuiLib
