#pragma once

#include <QMultiMap>
#include <QWidget>

class OstrelConnection;

namespace GuiLib {

class DashboardPane : public QWidget // what is in trouble, and retries
{
public:
    explicit DashboardPane(OstrelConnection &connection);
    QMultiMap<QString, QString> processProblems() const; // flow id: element ids
    QString processMessage(const QString &flowId, const QString &elementId) const;
    void retryProcess(const QString &flowId, const QString &elementId);
    void retryCurrentSelection();
    bool canRetrySelection() const;
signals:
    void showFlowElement(const QString &flowId, const QString &elementId);
    void showJob(const QString &flowId, const QString &elementId, const QString &path);
    void problemsChanged();
};

} // namespace GuiLib
