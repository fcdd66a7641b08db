#pragma once

#include "designer/monitoring/log_database.h"
#include "designer/widgets/await.h"

#include <QAbstractTableModel>
#include <QSortFilterProxyModel>

#include <memory>

namespace GuiLib {

// The messages of the log as a table, the oldest first: the newest of them, kept up to date by refresh(), or what a search
// through the whole log has found, with later ones below. It holds what the filter could want; MessageRows shows what it wants.
class MessageModel : public QAbstractTableModel
{
    Q_OBJECT

public:
    enum class State { Loading, Live, Searching, Found };
    struct Offer // the button under the table
    {
        QString text, hint;
        bool isEnabled = false;
    };

    explicit MessageModel(QObject *parent = nullptr);
    ~MessageModel() override;

    int rowCount(const QModelIndex &parent = {}) const override { return parent.isValid() ? 0 : int(m_lines.size()); }
    int columnCount(const QModelIndex &parent = {}) const override { return parent.isValid() ? 0 : logColumns; }
    QVariant data(const QModelIndex &index, int role = Qt::DisplayRole) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role = Qt::DisplayRole) const override;
    Qt::ItemFlags flags(const QModelIndex &index) const override;

    const LogLine &line(int row) const { return m_lines[row]; }
    const LogFilter &filter() const { return m_filter; }
    State state() const { return m_state; }
    QString error() const { return m_error; }

    void setDatabase(const QString &path);
    QFuture<void> refresh();
    void setFilter(const LogFilter &filter);
    void searchOrAbort();

    QString statusText(int shownRows) const;
    Offer offer() const;
    bool hasAll() const; // the log has no more

signals:
    void filterChanged();
    void aboutToGrow(); // new messages come, rows above them may go
    void hasGrown();
    void stateChanged(); // and whatever statusText() and offer() tell

private:
    void showLines(State state, const QList<LogLine> &lines);
    void takeNew(const LogPage &page);
    void drop(int first, int count);
    void insert(int first, const QList<LogLine> &lines);
    void search();
    void takeFound(const LogPage &page);
    void endSearch();

    std::unique_ptr<LogDatabase> m_database;
    State m_state = State::Loading;
    LogFilter m_filter, m_searched;
    QList<LogLine> m_lines, m_live, m_found; // shown; the newest; the results of the last search
    int m_newestId = 0, m_searchedId = 0;    // the newest one read, and that when the search began
    QFuture<LogPage> m_reading;              // one at a time: however slow the disk is, it is shown
    int m_turn = 0;                          // an answer to an earlier one comes too late
    int m_checked = 0;
    QString m_oldestChecked, m_error;
    bool m_isAllLive = false, m_isAllFound = false;
    QFutureWatcher<LogPage> m_search;
};

// Sorted, and only what the filter wants.
class MessageRows : public QSortFilterProxyModel
{
    Q_OBJECT

public:
    MessageRows(MessageModel &messages, QObject *parent);
    const LogLine &line(int row) const { return m_messages.line(mapToSource(index(row, 0)).row()); }

protected:
    bool filterAcceptsRow(int row, const QModelIndex &parent) const override;
    bool lessThan(const QModelIndex &one, const QModelIndex &other) const override;

private:
    const MessageModel &m_messages;
};

} // namespace GuiLib
