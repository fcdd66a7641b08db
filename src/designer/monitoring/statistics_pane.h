#pragma once

#include "designer/connection/ostrel_connection.h"
#include "designer/monitoring/log_database.h"

#include <QWidget>

class QComboBox;
class QLabel;

namespace GuiLib {
class PaneFrame;
}

namespace Pictora {

// How long jobs stay in folders and states.
class StatisticsPane : public QWidget
{
    Q_OBJECT

public:
    StatisticsPane(int number, OstrelConnection &connection, QWidget *parent = nullptr);
    ~StatisticsPane() override;

    QFuture<void> refresh();

protected:
    void showEvent(QShowEvent *event) override;

private:
    class Bars;
    QComboBox *makeChoice(const QString &key, const QStringList &entries, int first);
    void showSummary(const QList<GuiLib::LogStatistic> &folders);
    void showChart(const QList<GuiLib::LogStatistic> &statistics);

    OstrelConnection &m_connection;
    std::unique_ptr<GuiLib::LogDatabase> m_database;
    QComboBox *m_subject;
    QComboBox *m_order;
    QLabel *m_summary;
    Bars *m_bars;
    GuiLib::PaneFrame *m_frame;
};

} // namespace Pictora
