#pragma once

#include "designer/connection/ostrel_connection.h"

#include <QMap>
#include <QTreeWidget>

#include <utility>

namespace GuiLib {

// What is in trouble: jobs, transfers and programs, and retries. Asked every 2500 ms, seen or not: the canvas shows it, too.
class DashboardPane : public QTreeWidget
{
    Q_OBJECT

public:
    explicit DashboardPane(OstrelConnection &connection, QWidget *parent = nullptr);

    QMap<std::pair<QString, QString>, QString> processProblems() const; // flow and element id: message
    void retryProcess(const QString &flowId, const QString &elementId);
    void retryCurrentSelection();
    bool canRetrySelection() const;

signals:
    void showFlowElement(const QString &flowId, const QString &elementId);
    void showJob(const QString &flowId, const QString &elementId, const QString &path);
    void problemsChanged();

protected:
    void timerEvent(QTimerEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;

private:
    QFuture<void> refresh();
    void showProblems(const QString &dashboardXml);
    QTreeWidgetItem *groupFor(QTreeWidgetItem *category, const QString &flowId, const QString &flowName);
    void showCounts();
    void retry(const QStringList &ids);
    QFuture<void> askForRetry(QStringList ids, QStringList jobs);

    OstrelConnection &m_connection;
    QTreeWidgetItem *m_categories[3];
    QMap<QString, QTreeWidgetItem *> m_problems; // by their ids
    QStringList m_retried;                       // failures of jobs that are on their way back, not shown any more
    bool m_isGrouped, m_isAsking = false;
};

} // namespace GuiLib
