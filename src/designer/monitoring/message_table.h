#pragma once

#include "designer/monitoring/message_model.h"

#include <QTableView>

namespace GuiLib {

class FilterHeader;
class PaneFrame;

// The rows of the messages pane. While messages come in it follows at its top and bottom, and in between stays on its rows.
class MessageTable : public QTableView
{
    Q_OBJECT

public:
    MessageTable(MessageModel &messages, MessageRows &rows, QWidget *parent = nullptr);

    FilterHeader &header() { return *m_header; }
    PaneFrame &notice() { return *m_notice; } // stands in the place of the rows when there are none; the fields stay
    void showNotice(const QString &sentence, QAction *whatToDo = nullptr);

    void setWrapped(bool wrapped);
    bool isWrapped() const { return m_isWrapped; }
    void resetColumns();
    void copyRow() const, copyField() const;

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    void notePlace();
    void keepPlace();
    void fitVisibleRows();

    MessageRows &m_rows;
    FilterHeader *m_header;
    PaneFrame *m_notice;
    QPersistentModelIndex m_topRow;
    bool m_isAtTop = true, m_isAtBottom = false, m_isWrapped = false;
};

} // namespace GuiLib
