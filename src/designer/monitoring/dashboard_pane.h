#pragma once

#include "designer/connection/ostrel_connection.h"
#include "designer/monitoring/dashboard_problems.h"
#include "designer/monitoring/steady_tree.h"

#include <QMap>

#include <array>
#include <utility>

namespace GuiLib {

class FittedColumns;
class PaneMenu;

// What is in trouble: jobs, transfers and programs, with retries. The server is asked every 2500 ms also while the pane is
// hidden, since the canvas shows the problems too.
class DashboardPane : public SteadyTree
{
    Q_OBJECT

public:
    explicit DashboardPane(OstrelConnection &connection, QWidget *parent = nullptr);

    // The messages of failing programs, by flow id and element id.
    QMap<std::pair<QString, QString>, QString> processProblems() const;

    void retryProcess(const QString &flowId, const QString &elementId);
    void retryCurrentSelection();

    // False also when all selected jobs are queued for a retry already.
    bool canRetrySelection() const;

signals:
    void showFlowElement(const QString &flowId, const QString &elementId);

    // The path is empty for the job of a transfer or process.
    void showJob(const QString &flowId, const QString &elementId, const QString &path);

    void problemsChanged();

protected:
    void contextMenuEvent(QContextMenuEvent *event) override;
    void changeEvent(QEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void rowsAboutToBeRemoved(const QModelIndex &parent, int first, int last) override;
    void showEvent(QShowEvent *event) override;

private:
    class Row;

    void makeHeader();
    QFuture<void> refresh();
    void showProblems(const QList<DashboardProblem> &problems);
    void addRows(const QList<Row *> &rows);
    QTreeWidgetItem *parentFor(const DashboardProblem &problem);
    void sortRows();
    void showCounts();
    void setGrouped(bool isGrouped);
    void setWrapped(bool isWrapped);
    void addGroupingOption(PaneMenu &menu);

    // The ids of the problems at or below the row that can be retried; with a flow id, only those of that flow.
    static QStringList retriableIds(const QTreeWidgetItem *item, const std::optional<QString> &flowId = {});

    void retry(const QStringList &ids);

    OstrelConnection &m_connection;
    std::array<QTreeWidgetItem *, 3> m_categories;
    QHash<QString, Row *> m_rows;
    FittedColumns *m_columns = nullptr;

    // Counts the retries. An answer that was asked for before one is dropped, since it still names the retried jobs.
    int m_retries = 0;

    QString m_lastAnswer;
    bool m_isGrouped;
    bool m_isAsking = false;
};

} // namespace GuiLib
