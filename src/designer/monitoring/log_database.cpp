/*
 * Reads the log table in pages and hands them over as futures. The public methods pass a lambda to
 * run(), which queues it on a pool with a single thread, so reads follow one another and share the
 * open file without a lock. Each read first makes sure that the file at the path is still the one
 * that is open. Queries deliver the newest record first, so that a limit cuts off the oldest, and
 * pages are turned round before they leave.
 */
#include "designer/monitoring/log_database.h"

#include "corekit/base/time_text.h"
#include "corekit/log/log_fields.h"

#include <QtConcurrentRun>

#include <algorithm>

using ZECore::LogRecordField;
using ZECore::logRecordFields;

namespace GuiLib {

namespace {

constexpr int mostAtFirst = 7000;
constexpr int mostNew = 10000;
constexpr int searchedAtOnce = 25000;

// One bit for each column, by its place in LogColumn: set(Time, Flow) is 1 + 8 = 9, and set() is
// 0.
template<class... Columns>
constexpr unsigned set(Columns... columns)
{
    return ((1u << unsigned(columns)) | ... | 0u);
}

// The columns of the table in which a text of the log is seen; most are part of the message.
unsigned shownIn(QString LogRecord::*text)
{
    // A field that is missing here counts as part of the message. Those with 0 are seen in no
    // column, so a filtered read never fetches them.
    static constexpr std::pair<QString LogRecord::*, unsigned> places[] = {
        {&LogRecord::itemtime, set(LogColumn::Time)},
        {&LogRecord::type, set(LogColumn::Type)},
        {&LogRecord::module, set(LogColumn::Module)},
        {&LogRecord::flow, set(LogColumn::Flow)},
        {&LogRecord::element, set(LogColumn::Element)},
        {&LogRecord::file, set(LogColumn::Prefix, LogColumn::Job, LogColumn::Message)},
        {&LogRecord::ticket, 0},
        {&LogRecord::user, 0},
    };
    for (const auto &[of, columns] : places) {
        if (of == text)
            return columns;
    }
    return set(LogColumn::Message);
}

// Selects all fields, or with a filter only the time and those that the filter looks at. Records of the start, progress and end
// of work are left out, since the progress pane shows them.
QByteArray select(const char *condition, const LogFilter *filter = nullptr)
{
    // The time is needed with any filter: LogFilter compares it with its hours, and searchBetween
    // reports it as the oldest time checked.
    unsigned wanted = set(LogColumn::Time);
    for (int column = 0; filter && column < logColumns; ++column)
        wanted |= filter->looksAt(LogColumn(column)) ? set(column) : 0;
    // A field that is not wanted is read as NULL instead of being left out, so each field keeps
    // its place in the row and recordOf can go by position.
    QByteArray sql = "SELECT id";
    for (const LogRecordField &field : logRecordFields)
        sql.append(',').append(!filter || (shownIn(field.text) & wanted) ? field.column : "NULL");
    // The condition comes last, so it may bring its own ORDER BY and LIMIT. An OR in it would need
    // brackets, since AND binds more tightly.
    return sql + " FROM logmessages WHERE type IN ('error','warning','info','debug','assert') AND " + condition;
}

// Expects the row as select() lays it out: the id, then the fields in the order of
// logRecordFields. A NULL leaves the text empty.
LogRecord recordOf(const QVariantList &row)
{
    LogRecord record;
    record.id = row[0].toLongLong();
    qsizetype column = 0;
    for (const LogRecordField &field : logRecordFields) {
        if (const QVariant &value = row[++column]; !value.isNull())
            record.*field.text = value.toString();
    }
    return record;
}

void putOldestFirst(LogPage &page)
{
    std::reverse(page.lines.begin(), page.lines.end());
}

} // namespace

LogDatabase::LogDatabase(const QString &path) : m_path(path)
{
    // With one thread at most, m_file and m_identity are used by one read at a time.
    m_thread.setMaxThreadCount(1);
}

LogDatabase::~LogDatabase()
{
    // Set before the wait: queued reads then end without doing anything, and a search stops before
    // its next step. After the wait no lambda uses this object any more.
    m_ending = true;
    m_thread.waitForDone();
}

template<class Result, class Read>
QFuture<Result> LogDatabase::run(Read read)
{
    // When the database is ending, the future finishes without a result, so callers have to expect
    // that.
    return QtConcurrent::run(&m_thread, [this, read](QPromise<Result> &promise) {
        if (!m_ending)
            read(promise);
    });
}

// A server that found its log broken has begun another file of that name.
bool LogDatabase::openAsItIsNow()
{
    // Taken before the file is opened. If the file is exchanged between the two steps, the stored
    // identity is the old one, and the next read opens the file again.
    const auto identity = identityOf(m_path);
    if (m_file.isOpen() && identity == m_identity)
        return true;
    m_identity = identity;
    return m_file.open(m_path, ZECore::SqliteFile::Mode::ReadOnly);
}

// Adds to the lines that the page already has. The texts of each LogLine are made here, on the
// reading thread.
bool LogDatabase::readLines(LogPage &page, const char *condition, const QVariantList &values)
{
    const auto add = [&page](const QVariantList &row) { page.lines.emplaceBack(recordOf(row)); };
    return m_file.exec(select(condition).constData(), values, add);
}

bool LogDatabase::readAfter(qint64 id, int most, LogPage &page)
{
    // The newest id is that of any record, also of the types that select() leaves out. In an empty
    // table max(id) is NULL, which becomes 0.
    const auto takeNewest = [&page](const QVariantList &row) { page.newestId = row[0].toLongLong(); };
    // The upper bound keeps both queries in step: a record written between them waits for the next
    // read, which begins behind newestId, and is not delivered twice.
    const bool isRead = m_file.exec("SELECT max(id) FROM logmessages", {}, takeNewest) &&
                        readLines(page, "id>? AND id<=? ORDER BY id DESC LIMIT ?", {id, page.newestId, most});
    // Exactly as many lines as the limit allows count as incomplete, since older ones may have
    // been cut off.
    page.isAll = page.lines.size() < most;
    return isRead;
}

QFuture<LogPage> LogDatabase::newest()
{
    return run<LogPage>([this](QPromise<LogPage> &promise) {
        LogPage page;
        if (!openAsItIsNow() || !readAfter(0, mostAtFirst, page))
            page = {.error = m_file.lastError()};
        putOldestFirst(page);
        promise.addResult(page);
    });
}

QFuture<LogPage> LogDatabase::after(qint64 id)
{
    return run<LogPage>([this, id](QPromise<LogPage> &promise) {
        // Taken as replaced until the row with the known id turns up. An id of 0 means that no
        // record was known, so none can be gone.
        LogPage page{.isReplaced = id > 0};
        const auto isThere = [&page](const QVariantList &) { page.isReplaced = false; };
        if (!openAsItIsNow() || !m_file.exec("SELECT 1 FROM logmessages WHERE id=?", {id}, isThere) ||
            !readAfter(id, mostNew, page))
            page = {.error = m_file.lastError()};
        putOldestFirst(page);
        promise.addResult(page);
    });
}

QFuture<LogPage> LogDatabase::search(const LogFilter &filter, qint64 newestId)
{
    // The filter is captured by value, since the caller may change its own while the search runs.
    return run<LogPage>([this, filter, newestId](QPromise<LogPage> &promise) {
        qint64 oldestId = 1;
        int wanted = mostFound;
        // In an empty table min(id) is NULL and becomes 1. With a newest id of 0 the loop below
        // then does not run, and the search ends without a page.
        const auto takeOldest = [&oldestId](const QVariantList &row) { oldestId = std::max(1LL, row[0].toLongLong()); };
        bool isRead = openAsItIsNow() && m_file.exec("SELECT min(id) FROM logmessages", {}, takeOldest);
        promise.setProgressRange(0, std::max(1, int(newestId - oldestId + 1)));
        LogPage page;
        // Goes backwards in ranges of ids. From 60000 down to 1 these are 35001 to 60000, 10001 to
        // 35000 and 1 to 10000.
        for (qint64 last = newestId; isRead && last >= oldestId && wanted > 0; last -= searchedAtOnce) {
            if (promise.isCanceled() || m_ending)
                return;
            const qint64 first = std::max(oldestId, last - searchedAtOnce + 1);
            isRead = searchBetween(page, filter, first, last, wanted);
            wanted -= int(page.lines.size());
            // Complete only if the oldest id was reached before the limit of matches. At the
            // limit, older messages may be unchecked.
            page.isAll = isRead && first == oldestId && wanted > 0;
            // A copy is stored, so the same page serves the next step. Its lines are then cleared,
            // while its count of checked messages runs on.
            promise.addResult(page);
            promise.setProgressValue(int(newestId - first + 1));
        }
        if (!isRead)
            promise.addResult(LogPage{.error = m_file.lastError()});
    });
}

// Reads only the columns that the filter needs, and the whole record only for a match.
bool LogDatabase::searchBetween(LogPage &page, const LogFilter &filter, qint64 first, qint64 last, int most)
{
    QList<LogRecord> records;
    const auto add = [&records](const QVariantList &row) { records << recordOf(row); };
    page.lines.clear();
    if (!m_file.exec(select("id BETWEEN ? AND ? ORDER BY id DESC", &filter).constData(), {first, last}, add))
        return false;
    // The newest comes first, so when enough are found the older rest of the range stays
    // unchecked, and checked and oldest tell how far the search came.
    for (const LogRecord &record : std::as_const(records)) {
        ++page.checked;
        page.oldest = record.itemtime;
        if (filter.matches(record) && !readLines(page, "id=?", {record.id}))
            return false;
        if (page.lines.size() == most)
            break;
    }
    putOldestFirst(page);
    return true;
}

QFuture<QList<LogStatistic>> LogDatabase::folderStatistics()
{
    return statistics("SELECT folder,count,totaltime,first,last FROM folderstat ORDER BY folder");
}

QFuture<QList<LogStatistic>> LogDatabase::stateStatistics()
{
    return statistics("SELECT state,count,totaltime,first,last FROM jobstate ORDER BY state");
}

QFuture<QList<LogStatistic>> LogDatabase::statistics(const char *sql)
{
    // The five selected columns have to stand in the order of the members of LogStatistic. The
    // captured pointer lasts, since both callers pass a literal.
    return run<QList<LogStatistic>>([this, sql](QPromise<QList<LogStatistic>> &promise) {
        QList<LogStatistic> all;
        const auto add = [&all](const QVariantList &row) {
            all.append({row[0].toString(), row[1].toInt(), row[2].toDouble(), ZECore::fromStampTime(row[3].toString()),
                        ZECore::fromStampTime(row[4].toString())});
        };
        // After a failure the future ends without a result, while an empty table gives an empty
        // list.
        if (openAsItIsNow() && m_file.exec(sql, {}, add))
            promise.addResult(all);
    });
}

} // namespace GuiLib
