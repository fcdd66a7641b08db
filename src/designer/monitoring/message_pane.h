#pragma once

#include "designer/connection/ostrel_connection.h"
#include "designer/monitoring/polled_pane.h"
#include "designer/widgets/await.h"

class QAction;
class QLabel;
class QMenu;
class QPushButton;

namespace GuiLib {

class MessageModel;
class MessageRows;
class MessageTable;

// The server's log. While it can be seen it shows new messages as they come; whatever is typed above the columns narrows
// them at once, and one button looks through the whole log for more. The window's own commands for logs, given to it with
// addAction, stand in its context menu.
class MessagePane : public PolledPane
{
    Q_OBJECT

public:
    // The number keeps the settings of several panes apart.
    MessagePane(int number, OstrelConnection &connection, QWidget *parent = nullptr);

    // Writes what is shown into a file that the user chooses.
    QFuture<void> exportLogs();

protected:
    void poll() override { refresh(); }
    void contextMenuEvent(QContextMenuEvent *event) override;

private:
    QFuture<void> refresh();
    void showState();
    void showNotice();
    void openMenu(QMenu *menu, QPoint place);

    OstrelConnection &m_connection;

    // The group of this pane in the settings.
    const QString m_key;

    // The path of the database.
    QString m_path;

    MessageModel *m_messages;
    MessageRows *m_rows;
    MessageTable *m_table;
    QLabel *m_status;
    QPushButton *m_button;
    QAction *m_searchAll;
    QAction *m_resetFilters;
    bool m_isAsking = false;
};

} // namespace GuiLib
