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
    void keepColumns(const QString &key); // of the settings
    void resetColumns();
    void showSelectedOrFirst(); // scrolls there
    void copyRow() const, copyField() const;

protected:
    void resizeEvent(QResizeEvent *event) override;

private:
    void notePlace();
    void keepPlace();
    void fitVisibleRows();
    void setOwnWidths(bool hasOwn);
    void fitColumns();

    MessageRows &m_rows;
    FilterHeader *m_header;
    PaneFrame *m_notice;
    QPersistentModelIndex m_topRow;
    QString m_widthsKey; // of the settings
    bool m_isAtTop = true, m_isAtBottom = false, m_isWrapped = false, m_hasOwnWidths = false, m_isFitting = false;
};

} // namespace GuiLib
