#include "designer/monitoring/log_database.h"

#include <QFile>

#include <algorithm>
#include <sys/stat.h>

namespace GuiLib {

namespace {

constexpr int mostAtFirst = 7000, mostNew = 10000, searchedAtOnce = 25000;

// Starts, progress and ends of work are for the progress pane.
constexpr const char *columns =
    "SELECT id,itemtime,type,module,operation,argument,ticket,flow,element,user,folder,outfolder,file,"
    "outfile FROM logmessages WHERE type IN ('error','warning','info','debug','assert') ";

constexpr QString LogRecord::*texts[] = {&LogRecord::itemtime, &LogRecord::type,   &LogRecord::module,    &LogRecord::operation,
                                         &LogRecord::argument, &LogRecord::ticket, &LogRecord::flow,      &LogRecord::element,
                                         &LogRecord::user,     &LogRecord::folder, &LogRecord::outfolder, &LogRecord::file,
                                         &LogRecord::outfile};

LogRecord recordOf(const QVariantList &row)
{
    LogRecord record;
    record.id = row[0].toInt();
    qsizetype column = 0;
    for (const auto text : texts)
        record.*text = row[++column].toString();
    return record;
}

std::pair<quint64, quint64> identityOf(const QString &path)
{
    struct stat file;
    return ::stat(QFile::encodeName(path), &file) == 0 ? std::pair<quint64, quint64>(file.st_dev, file.st_ino)
                                                       : std::pair<quint64, quint64>();
}

} // namespace

LogDatabase::LogDatabase(const QString &path) : m_path(path)
{
    m_thread.setMaxThreadCount(1);
}

LogDatabase::~LogDatabase()
{
    m_ending = true;
    m_thread.waitForDone();
}

template<class Result, class Read>
QFuture<Result> LogDatabase::run(Read read)
{
    auto promise = std::make_shared<QPromise<Result>>();
    promise->start();
    m_thread.start([this, promise, read] {
        if (!m_ending)
            read(*promise);
        promise->finish();
    });
    return promise->future();
}

// A server that found its log broken has begun another file of that name.
bool LogDatabase::openAsItIsNow()
{
    const auto identity = identityOf(m_path);
    if (m_file.isOpen() && identity == m_identity)
        return true;
    m_identity = identity;
    return m_file.open(m_path, ZECore::SqliteFile::Mode::ReadOnly);
}

bool LogDatabase::readLines(LogPage &page, const char *condition, const QVariantList &values)
{
    const QByteArray sql = QByteArray(columns) + condition;
    const bool isRead = openAsItIsNow() && m_file.exec(sql.constData(), values, [&page](const QVariantList &row) {
        page.lines.emplaceBack(recordOf(row));
    });
    if (!isRead)
        page = {.error = m_file.lastError()};
    std::reverse(page.lines.begin(), page.lines.end());
    if (!page.lines.isEmpty())
        page.newestId = page.lines.last().record.id;
    return isRead;
}

QFuture<LogPage> LogDatabase::newest()
{
    return run<LogPage>([this](QPromise<LogPage> &promise) {
        LogPage page;
        page.isAll = readLines(page, "ORDER BY id DESC LIMIT ?", {mostAtFirst}) && page.lines.size() < mostAtFirst;
        promise.addResult(page);
    });
}

QFuture<LogPage> LogDatabase::after(int id)
{
    return run<LogPage>([this, id](QPromise<LogPage> &promise) {
        LogPage page{.newestId = id, .isReplaced = id > 0};
        const auto isThere = [&page](const QVariantList &) { page.isReplaced = false; };
        if (!openAsItIsNow() || !m_file.exec("SELECT 1 FROM logmessages WHERE id=?", {id}, isThere))
            page = {.error = m_file.lastError()};
        else if (!page.isReplaced)
            readLines(page, "AND id>? ORDER BY id DESC LIMIT ?", {id, mostNew});
        promise.addResult(page);
    });
}

QFuture<LogPage> LogDatabase::search(const LogFilter &filter, int newestId)
{
    return run<LogPage>([this, filter, newestId](QPromise<LogPage> &promise) {
        int oldestId = 1, found = 0;
        LogPage page;
        const auto takeOldest = [&oldestId](const QVariantList &row) { oldestId = std::max(1, row[0].toInt()); };
        if (!openAsItIsNow() || !m_file.exec("SELECT min(id) FROM logmessages", {}, takeOldest))
            return void(promise.addResult(LogPage{.error = m_file.lastError()}));
        promise.setProgressRange(0, std::max(1, newestId - oldestId + 1));
        for (int last = newestId; last >= oldestId && found < mostFound; last -= searchedAtOnce) {
            if (promise.isCanceled() || m_ending)
                return;
            QList<LogRecord> records;
            const int first = std::max(oldestId, last - searchedAtOnce + 1);
            const QByteArray sql = QByteArray(columns) + "AND id BETWEEN ? AND ? ORDER BY id DESC";
            if (!m_file.exec(sql.constData(), {first, last}, [&records](const QVariantList &row) { records << recordOf(row); }))
                return void(promise.addResult(LogPage{.error = m_file.lastError()}));
            page.lines.clear();
            page.isAll = first == oldestId;
            for (const LogRecord &record : std::as_const(records)) {
                ++page.checked;
                page.oldest = record.itemtime;
                if (!filter.matches(record))
                    continue;
                page.lines.emplaceBack(record);
                if (++found < mostFound)
                    continue;
                page.isAll = false;
                break;
            }
            std::reverse(page.lines.begin(), page.lines.end());
            promise.addResult(page);
            promise.setProgressValue(newestId - first + 1);
        }
    });
}

QFuture<QList<LogStatistic>> LogDatabase::folderStatistics()
{
    return statistics("SELECT folder,count,totaltime FROM folderstat ORDER BY folder");
}

QFuture<QList<LogStatistic>> LogDatabase::stateStatistics()
{
    return statistics("SELECT state,count,totaltime FROM jobstate ORDER BY state");
}

QFuture<QList<LogStatistic>> LogDatabase::statistics(const char *sql)
{
    return run<QList<LogStatistic>>([this, sql](QPromise<QList<LogStatistic>> &promise) {
        QList<LogStatistic> all;
        const auto add = [&all](const QVariantList &row) { all.append({row[0].toString(), row[1].toInt(), row[2].toDouble()}); };
        if (openAsItIsNow() && m_file.exec(sql, {}, add))
            promise.addResult(all);
    });
}

} // namespace GuiLib
