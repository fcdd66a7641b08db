#pragma once

#include "designer/connection/ostrel_connection.h"
#include "designer/monitoring/log_database.h"

#include <QWidget>

class QComboBox;

namespace GuiLib {
class PaneFrame;
}

namespace Pictora {

class StatisticsPane : public QWidget // how long jobs stay in folders and states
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
    QComboBox *makeChoice(const QString &key, const QStringList &entries);

    OstrelConnection &m_connection;
    std::unique_ptr<GuiLib::LogDatabase> m_database;
    QComboBox *m_subject, *m_order;
    Bars *m_bars;
    GuiLib::PaneFrame *m_frame;
};

} // namespace Pictora
