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

    // The button under the table.
    struct Offer
    {
        QString text;
        QString hint;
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

    // True when the log has no further messages.
    bool hasAll() const;

signals:
    void filterChanged();

    // New messages are about to come, and the oldest rows may go.
    void aboutToGrow();

    void hasGrown();

    // The state has changed, or what statusText() or offer() give.
    void stateChanged();

private:
    void showLines(State state, const QList<LogLine> &lines);
    void takeNew(const LogPage &page);
    void drop(int count);
    void insert(int first, const QList<LogLine> &lines);
    void search();
    void takeFound(const LogPage &page);
    void endSearch();

    std::unique_ptr<LogDatabase> m_database;
    State m_state = State::Loading;
    LogFilter m_filter;
    LogFilter m_searched;

    // The lines shown, the newest lines of the log, and the results of the last search.
    QList<LogLine> m_lines;
    QList<LogLine> m_live;
    QList<LogLine> m_found;

    // The newest id read.
    qint64 m_newestId = 0;

    // Only one read runs at a time, so that a slow disk builds up no queue.
    bool m_isReading = false;

    // Counts the reads. The answer to an earlier one is dropped.
    int m_turn = 0;

    int m_checked = 0;
    QString m_oldestChecked;
    QString m_error;
    QString m_searchError;
    bool m_isAllLive = false;
    bool m_isAllFound = false;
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
