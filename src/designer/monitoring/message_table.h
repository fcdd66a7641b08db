#pragma once

#include "designer/monitoring/message_model.h"

#include <QTableView>

namespace GuiLib {

class FilterHeader;
class FittedColumns;
class PaneFrame;

// The rows of the messages pane. While messages come in it follows at its top and bottom, and in between stays on its rows.
class MessageTable : public QTableView
{
    Q_OBJECT

public:
    MessageTable(MessageModel &messages, MessageRows &rows, QWidget *parent = nullptr);

    FilterHeader &header() { return *m_header; }

    // Stands in the place of the rows when there are none. The filter fields stay.
    PaneFrame &notice() { return *m_notice; }

    void showNotice(const QString &sentence, QAction *whatToDo = nullptr);

    void setWrapped(bool wrapped);
    bool isWrapped() const { return m_isWrapped; }

    FittedColumns &columns() { return *m_columns; }

    // Scrolls to the selected row, or to the top.
    void showSelectedOrFirst();

    void copyRow() const;
    void copyField() const;

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    void notePlace();
    void keepPlace();
    void fitVisibleRows();

    MessageRows &m_rows;
    FilterHeader *m_header;
    FittedColumns *m_columns;
    PaneFrame *m_notice;
    QPersistentModelIndex m_topRow;
    bool m_isAtTop = true;
    bool m_isAtBottom = false;
    bool m_isWrapped = false;
};

} // namespace GuiLib
