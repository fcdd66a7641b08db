#pragma once

#include "designer/connection/ostrel_connection.h"
#include "designer/monitoring/polled_pane.h"

class QTreeWidget;

namespace GuiLib {
class FittedColumns;
class PaneFrame;
} // namespace GuiLib

namespace Pictora {

// The jobs that are being processed.
class ProgressPane : public GuiLib::PolledPane
{
    Q_OBJECT

public:
    explicit ProgressPane(OstrelConnection &connection, QWidget *parent = nullptr);

protected:
    void poll() override { refresh(); }
    void contextMenuEvent(QContextMenuEvent *event) override;

private:
    QFuture<void> refresh();
    void showJobs(const QString &progressXml);

    OstrelConnection &m_connection;
    QTreeWidget *m_jobs;
    GuiLib::PaneFrame *m_frame;
    GuiLib::FittedColumns *m_columns;
    bool m_isAsking = false;
};

} // namespace Pictora
