/*
 * Holds the log messages for the table, either the live tail of the log or the results of a
 * search. refresh() reads the first page and later what is new, while search() goes through the
 * database and puts older pages on top as they arrive. The live lines and the last results are
 * both kept and both grow, so setFilter() can switch between them without reading. MessageRows
 * then filters and sorts whatever is shown. Answers that come too late are recognised by the turn
 * or the state and dropped.
 */
#include "designer/monitoring/message_model.h"

#include "corekit/base/time_text.h"
#include "designer/widgets/tones.h"

#include <QLocale>

using namespace Qt::StringLiterals;

namespace GuiLib {

namespace {

constexpr int mostLive = 10000;

struct ColumnText
{
    const char *title;
    const char *toolTip;
};
// In the order of LogColumn, since headerData() uses the section as index.
constexpr ColumnText columnTexts[logColumns] = {
    {QT_TRANSLATE_NOOP("GuiLib::MessageModel", "Time stamp"),
     QT_TRANSLATE_NOOP("GuiLib::MessageModel", "The moment in time when this message was issued")},
    {QT_TRANSLATE_NOOP("GuiLib::MessageModel", "Type"), QT_TRANSLATE_NOOP("GuiLib::MessageModel", "The message type")},
    {QT_TRANSLATE_NOOP("GuiLib::MessageModel", "Module"),
     QT_TRANSLATE_NOOP("GuiLib::MessageModel", "The name of the module that issued this message")},
    {QT_TRANSLATE_NOOP("GuiLib::MessageModel", "Flow"),
     QT_TRANSLATE_NOOP("GuiLib::MessageModel", "The name of the flow driving the operation")},
    {QT_TRANSLATE_NOOP("GuiLib::MessageModel", "Flow element"),
     QT_TRANSLATE_NOOP("GuiLib::MessageModel", "The name of the flow element causing the operation")},
    {QT_TRANSLATE_NOOP("GuiLib::MessageModel", "Job prefix"),
     QT_TRANSLATE_NOOP("GuiLib::MessageModel", "The unique name prefix of the job for the operation")},
    {QT_TRANSLATE_NOOP("GuiLib::MessageModel", "Job"),
     QT_TRANSLATE_NOOP("GuiLib::MessageModel", "The name of the job for the operation")},
    {QT_TRANSLATE_NOOP("GuiLib::MessageModel", "Message"), QT_TRANSLATE_NOOP("GuiLib::MessageModel", "The message text")},
};

// Goes by the raw type, not the translated one. An empty QVariant leaves the colour to the view.
QVariant inkOf(const QString &type, LogColumn column)
{
    if (type == "error"_L1 || type == "assert"_L1)
        return tone(Tone::Problem);
    if (type == "debug"_L1)
        return tone(Tone::Quiet);
    return type == "warning"_L1 && column == LogColumn::Type ? QVariant(tone(Tone::WarningText)) : QVariant();
}

QString dayText(QDate day)
{
    const qint64 daysAgo = day.daysTo(QDate::currentDate());
    if (daysAgo == 0)
        return MessageModel::tr("Today");
    if (daysAgo == 1)
        return MessageModel::tr("Yesterday");
    // Days in the future come here too, as their daysAgo is negative.
    return QLocale().toString(day, u"dddd "_s) + QLocale().toString(day, QLocale::ShortFormat);
}

QString dayAndTime(const QString &itemtime)
{
    const QDateTime time = ZECore::fromStampTime(itemtime);
    if (!time.isValid())
        return {};
    return dayText(time.date()) + u' ' + QLocale().toString(time.time(), QLocale::ShortFormat);
}

// False when the oldest lines had to go, since there would be too many.
bool append(QList<LogLine> &lines, const QList<LogLine> &newer, int most)
{
    lines += newer;
    // With 9990 lines, 30 newer ones and a limit of 10000, the 20 oldest go.
    const qsizetype tooMany = std::max<qsizetype>(0, lines.size() - most);
    lines.remove(0, tooMany);
    return tooMany == 0;
}

QString inDigits(int number)
{
    return QLocale().toString(number);
}

} // namespace

MessageModel::MessageModel(QObject *parent) : QAbstractTableModel(parent)
{
    // The connections belong to the watcher, so they hold for each search whose future it is given
    // later.
    connect(&m_search, &QFutureWatcherBase::resultReadyAt, this, [this](int page) { takeFound(m_search.resultAt(page)); });
    connect(&m_search, &QFutureWatcherBase::progressValueChanged, this, &MessageModel::stateChanged);
    connect(&m_search, &QFutureWatcherBase::finished, this, &MessageModel::endSearch);
}

MessageModel::~MessageModel()
{
    // Disconnected first, so that cancelling sends nothing to a model that is being destroyed.
    m_search.disconnect();
    m_search.cancel();
}

QVariant MessageModel::data(const QModelIndex &index, int role) const
{
    if (!index.isValid() || index.row() >= m_lines.size())
        return {};
    const LogLine &line = m_lines[index.row()];
    const auto column = LogColumn(index.column());
    if (role == Qt::DisplayRole || role == Qt::EditRole)
        return line.text(column);
    if (role == Qt::ForegroundRole && (column == LogColumn::Type || column == LogColumn::Message))
        return inkOf(line.record.type, column);
    return {};
}

QVariant MessageModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (orientation != Qt::Horizontal || section < 0 || section >= logColumns)
        return {};
    // The table holds untranslated literals that are only marked for translation, so they are
    // translated here.
    if (role == Qt::DisplayRole)
        return tr(columnTexts[section].title);
    return role == Qt::ToolTipRole ? tr(columnTexts[section].toolTip) : QVariant();
}

Qt::ItemFlags MessageModel::flags(const QModelIndex &index) const
{
    // Editable, to select a part of a text and copy it; nothing can be stored.
    return index.isValid() ? QAbstractTableModel::flags(index) | Qt::ItemIsEditable : Qt::NoItemFlags;
}

void MessageModel::setDatabase(const QString &path)
{
    // A read that is still under way belongs to the old database; refresh() sees the other turn
    // and drops its page.
    ++m_turn;
    m_search.cancel();
    // Replacing the old database waits for its running read. The search was cancelled before, so
    // it ends after its current step. Without a path the model stays in Loading, and refresh()
    // does nothing.
    m_database = path.isEmpty() ? nullptr : std::make_unique<LogDatabase>(path);
    m_newestId = 0;
    m_live.clear();
    m_found.clear();
    m_searched = {};
    showLines(State::Loading, {});
}

QFuture<void> MessageModel::refresh()
{
    // One read at a time: two from the same newest id would bring the same lines twice. During a
    // search the new lines wait, and are read after it, since m_newestId stays where it was.
    if (!m_database || m_state == State::Searching || m_isReading)
        co_return;
    const int turn = m_turn;
    const bool isFirst = m_state == State::Loading;
    const QFuture<LogPage> reading = isFirst ? m_database->newest() : m_database->after(m_newestId);
    m_isReading = true;
    const auto page = co_await reading;
    // Reset before any return below, or no later refresh would get through.
    m_isReading = false;
    // The turn has changed if the database was exchanged or a search began during the wait. The
    // dropped lines are not lost, as m_newestId has not moved and the next refresh reads them
    // again.
    if (!page || turn != m_turn || m_state == State::Searching)
        co_return;
    m_error = page->error;
    // A failed read leaves the lines as they are.
    if (!m_error.isEmpty()) {
        emit stateChanged();
    } else if (page->isReplaced) {
        // Loading makes the call below read the newest page, as if for the first time. The old
        // lines stay in sight until it arrives.
        m_state = State::Loading;
        refresh();
    } else if (isFirst || !page->isAll) { // After a night in another view, the results of a search would have a gap.
        m_found.clear();
        m_searched = {};
        m_live = page->lines;
        m_newestId = page->newestId;
        m_isAllLive = page->isAll;
        showLines(State::Live, m_live);
    } else {
        takeNew(*page);
    }
}

// The results of the last search go on with what it would have found. So they have no gap, however long the pane is open.
void MessageModel::takeNew(const LogPage &page)
{
    m_newestId = page.newestId;
    // Even without new lines the status changes when an error has ended.
    if (page.lines.isEmpty())
        return emit stateChanged();
    emit aboutToGrow();
    const bool isFound = m_state == State::Found;
    QList<LogLine> found;
    // The last results are continued in the Live state too, so that setFilter() can return to
    // them. When there was no search this is skipped, as an empty filter would match every line.
    if (isFound || !m_searched.isEmpty())
        std::ranges::copy_if(page.lines, std::back_inserter(found),
                             [this](const LogLine &line) { return m_searched.matches(line); });
    // Each new line counts as checked, whether it matched or not.
    m_checked += int(page.lines.size());
    if (!append(m_live, page.lines, mostLive))
        m_isAllLive = false;
    if (!append(m_found, found, LogDatabase::mostFound)) {
        m_isAllFound = false;
        // Results older than the first one kept are gone, so the status may only speak of the time
        // since then.
        m_oldestChecked = m_found.first().record.itemtime;
    }
    const QList<LogLine> &newer = isFound ? found : page.lines;
    // As many rows leave the top as append() cut from the list that is shown. With 9990 rows, 30
    // new ones and a list cut to 10000, that is 9990 + 30 - 10000 = 20. So m_lines stays equal to
    // that list.
    drop(int(m_lines.size() + newer.size() - (isFound ? m_found : m_live).size()));
    insert(int(m_lines.size()), newer);
    emit hasGrown();
    emit stateChanged();
}

void MessageModel::drop(int count)
{
    // With a count of 0 the last row would be -1, which is no valid range for beginRemoveRows.
    if (count <= 0)
        return;
    beginRemoveRows({}, 0, count - 1);
    m_lines.remove(0, count);
    endRemoveRows();
}

void MessageModel::insert(int first, const QList<LogLine> &lines)
{
    if (lines.isEmpty())
        return;
    // The last row is inclusive, hence the - 1; an empty list has no such range and has returned
    // above.
    beginInsertRows({}, first, first + int(lines.size()) - 1);
    m_lines = m_lines.first(first) + lines + m_lines.sliced(first);
    endInsertRows();
}

void MessageModel::showLines(State state, const QList<LogLine> &lines)
{
    beginResetModel();
    // The state changes within the reset, so whoever reads the model afterwards finds state and
    // lines that belong together.
    m_state = state;
    m_lines = lines;
    endResetModel();
    emit stateChanged();
}

void MessageModel::setFilter(const LogFilter &filter)
{
    // Set before the rows may be reset below, since MessageRows asks for this filter when it takes
    // them in again.
    m_filter = filter;
    // Everything that a narrower filter accepts is already among the results. After a search for
    // "err", "error" keeps them and "warn" goes back to the live lines.
    const bool areResultsEnough = !m_searched.isEmpty() && filter.isWithin(m_searched);
    if (m_state == State::Searching && !areResultsEnough) {
        // In this state the call aborts: the running search looks for too little.
        searchOrAbort();
    } else if (m_state == State::Found && !areResultsEnough) {
        showLines(State::Live, m_live);
    } else if (m_state == State::Live && areResultsEnough) {
        showLines(State::Found, m_found);
    }
    emit filterChanged();
    emit stateChanged();
}

void MessageModel::searchOrAbort()
{
    if (m_state != State::Searching)
        return search();
    m_search.cancel();
    // An aborted search has seen only a part of the log, so its results must not be taken for
    // complete by setFilter().
    m_searched = {};
    m_found.clear();
    showLines(State::Live, m_live);
}

void MessageModel::search()
{
    // The same rule that offer() shows decides here. It also keeps the Loading state out, in which
    // there may be no database.
    if (!offer().isEnabled)
        return;
    // Makes a refresh under way drop its page, which would otherwise move m_newestId and the live
    // lines during the search.
    ++m_turn;
    m_searched = m_filter;
    m_found.clear();
    m_checked = 0;
    m_oldestChecked.clear();
    m_error.clear();
    m_searchError.clear();
    m_isAllFound = false;
    // The state comes before the future, since takeFound() and endSearch() ignore what arrives in
    // any other state.
    showLines(State::Searching, {});
    // The search goes back from the newest known message. Later ones come through takeNew(), so
    // nothing is missed or found twice.
    m_search.setFuture(m_database->search(m_filter, m_newestId));
}

void MessageModel::takeFound(const LogPage &page)
{
    // Pages of a cancelled search may still arrive.
    if (m_state != State::Searching)
        return;
    if (!page.error.isEmpty()) {
        m_searchError = page.error;
        return;
    }
    // Assigned, not added, since the page carries the count of the whole search so far.
    m_checked = page.checked;
    m_isAllFound = page.isAll;
    m_oldestChecked = page.oldest;
    emit aboutToGrow();
    // Each page is older than the one before, so it goes on top to keep the oldest line first.
    insert(0, page.lines);
    emit hasGrown();
}

void MessageModel::endSearch()
{
    // A cancelled future finishes too, but by then the state is another one.
    if (m_state != State::Searching)
        return;
    // Also after an error, so the lines found until then stay.
    m_found = m_lines;
    m_state = State::Found;
    // A failed search is forgotten, so that it can be tried again.
    if (!m_searchError.isEmpty())
        m_searched = {};
    emit stateChanged();
}

QString MessageModel::statusText(int shownRows) const
{
    if (m_state == State::Searching) {
        const int total = m_search.progressMaximum();
        const int checked = m_search.progressValue();
        // The total is 0 until the reading thread has found the oldest id and set the range.
        if (total <= 0)
            return tr("Searching database: initializing...");
        // 100LL makes the product 64 bits wide; with 30 million checked it would not fit into an
        // int.
        return tr("Searching database: %1% (%2 out of %3 checked)...")
            .arg(100LL * checked / total)
            .arg(inDigits(checked), inDigits(total));
    }
    const bool isFound = m_state == State::Found;
    if (isFound && !m_searchError.isEmpty())
        return tr("Searching error: %1").arg(m_searchError);
    if (!m_error.isEmpty())
        return tr("Error loading messages: %1").arg(m_error);
    // A search without matches still gets its status, "0 out of" what was checked. Beyond this
    // line the live list has a first line to take the time from.
    if (m_state == State::Loading || (m_lines.isEmpty() && !isFound))
        return {};
    // For a search the total is what was checked, not what was found.
    const int all = isFound ? m_checked : int(m_lines.size());
    return tr("Showing %1 messages out of %2 since %3")
        .arg(inDigits(shownRows), inDigits(all), dayAndTime(isFound ? m_oldestChecked : m_lines.first().record.itemtime));
}

bool MessageModel::hasAll() const
{
    return m_state == State::Found ? m_isAllFound : m_isAllLive;
}

MessageModel::Offer MessageModel::offer() const
{
    const QString searchAll = tr("Search all");
    switch (m_state) {
    case State::Loading:
        return {.text = searchAll};
    case State::Searching:
        return {tr("Abort"), tr("Abort the on-going search"), true};
    case State::Live:
        if (m_filter.isEmpty())
            return {searchAll, tr("To enable searching, enter search terms in the filter fields at the top")};
        if (m_lines.isEmpty())
            return {searchAll, tr("The database is empty"), true};
        if (m_isAllLive)
            return {searchAll, tr("All messages in the database are shown"), true};
        return {searchAll, tr("Search for more messages matching the current filter"), true};
    case State::Found:
        // The same search again would bring nothing: it either saw everything or stopped at the
        // limit. After a failed one m_searched is empty and differs from the filter, so trying
        // again is offered.
        if (m_filter.isSameAs(m_searched))
            return {searchAll, m_isAllFound
                                   ? tr("All messages in the database have been searched")
                                   : tr("To enable searching, adjust the filter so that a smaller number of messages match")};
        return {searchAll,
                m_isAllFound ? tr("All messages in the database have been searched")
                             : tr("The database may contain more messages matching current filter"),
                true};
    }
    return {};
}

MessageRows::MessageRows(MessageModel &messages, QObject *parent) : QSortFilterProxyModel(parent), m_messages(messages)
{
    setSourceModel(&messages);
    // The rows are filtered by a filter that the proxy does not own, so it has to be told when
    // that changes.
    connect(&messages, &MessageModel::filterChanged, this, [this] { invalidateFilter(); });
}

bool MessageRows::filterAcceptsRow(int row, const QModelIndex &) const
{
    // Results are filtered as well, since the filter may have become narrower since the search.
    return m_messages.filter().isEmpty() || m_messages.filter().matches(m_messages.line(row));
}

bool MessageRows::lessThan(const QModelIndex &one, const QModelIndex &other) const
{
    const LogLine &first = m_messages.line(one.row());
    const LogLine &second = m_messages.line(other.row());
    const auto column = LogColumn(one.column());
    // Time goes by id alone, and equal texts fall back to the id, so messages with the same text
    // stay in the order of the log.
    const int order = column == LogColumn::Time ? 0 : first.text(column).compare(second.text(column), Qt::CaseInsensitive);
    return order ? order < 0 : first.record.id < second.record.id;
}

} // namespace GuiLib
