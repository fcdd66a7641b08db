/*
 * Shows the filtered messages, the newest on top at first, and keeps the reader's place while the
 * log grows. The model signals before and after it takes new messages: notePlace() remembers where
 * the view stands, and keepPlace() goes back there. When text is wrapped, row heights are fitted
 * only for the rows in sight, so scrolling, resizing and changes of the rows lead to
 * fitVisibleRows() again. The delegate measures, shortens and explains the cells, and a notice
 * lies over the viewport for when there are no rows.
 */
#include "designer/monitoring/message_table.h"

#include "designer/monitoring/filter_header.h"
#include "designer/widgets/fitted_columns.h"
#include "designer/widgets/labels.h"
#include "designer/widgets/pane_frame.h"
#include "designer/widgets/tones.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QHelpEvent>
#include <QLineEdit>
#include <QScrollBar>
#include <QStyledItemDelegate>
#include <QToolTip>

using namespace Qt::StringLiterals;

namespace GuiLib {

namespace {

// The entries carry no column name and count by their position, so they must stay in the order of
// the log's columns, with the message last.
QList<FittedColumn> usualColumns()
{
    // A filter often says one whole type, and its field has an arrow.
    const int arrow = space(5);
    return {{.usualText = u"28 Dec 2026 08:58:58"_s},
            {.usualText = u"Warning"_s, .leastShare = 0.75, .roomBeside = arrow},
            {.usualText = usualModule, .leastShare = 0.7},
            {.usualText = usualFlow, .leastShare = 0.6},
            {.usualText = usualElement, .leastShare = 0.6},
            {.usualText = usualPrefix, .leastShare = 0.7},
            {.usualText = usualJob, .leastShare = 0.4},
            {.usualText = u"Failed to uncompress file or folder: internal library error"_s}};
}

class MessageCells : public QStyledItemDelegate
{
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    // A read-only editor lets the user select a part of a text and copy it.
    QWidget *createEditor(QWidget *parent, const QStyleOptionViewItem &, const QModelIndex &) const override
    {
        auto *editor = new QLineEdit(parent);
        editor->setReadOnly(true);
        editor->setFrame(false);
        return editor;
    }

    // The base class would write the editor's text into the model when the editor closes.
    void setModelData(QWidget *, QAbstractItemModel *, const QModelIndex &) const override {}

    QSize sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const override
    {
        const QSize size = QStyledItemDelegate::sizeHint(option, index);
        // A row of several lines gets a margin.
        return size.height() < 2 * option.fontMetrics.height() ? size : size + QSize(0, space(2));
    }

    bool helpEvent(QHelpEvent *event, QAbstractItemView *view, const QStyleOptionViewItem &option,
                   const QModelIndex &index) override
    {
        // The tooltip gives the full text only where the cell is too narrow for it. Other cells
        // are left to the base class.
        if (event->type() != QEvent::ToolTip || sizeHint(option, index).width() <= option.rect.width())
            return QStyledItemDelegate::helpEvent(event, view, option, index);
        QToolTip::showText(event->globalPos(), plainToolTip(index.data().toString()), view);
        return true;
    }

protected:
    void initStyleOption(QStyleOptionViewItem *option, const QModelIndex &index) const override
    {
        // Both painting and sizeHint() go through here, so a wrapped text is measured with the
        // same break points with which it is drawn.
        QStyledItemDelegate::initStyleOption(option, index);
        if (option->features & QStyleOptionViewItem::WrapText)
            option->text = breakable(option->text);
        // Jobs of one customer often differ only at the end.
        if (index.column() == int(LogColumn::Job))
            option->textElideMode = Qt::ElideMiddle;
    }
};

} // namespace

// The notice is a child of the viewport and not of the table, so it covers the rows but leaves the
// filter fields of the header within reach.
MessageTable::MessageTable(MessageModel &messages, MessageRows &rows, QWidget *parent)
    : QTableView(parent), m_rows(rows), m_header(new FilterHeader(this)), m_notice(new PaneFrame(new QWidget, viewport()))
{
    setObjectName(u"messages"_s);
    setHorizontalHeader(m_header);
    setModel(&rows);
    setItemDelegate(new MessageCells(this));
    setFrameShape(QFrame::NoFrame);
    setShowGrid(false);
    setAlternatingRowColors(true);
    setWordWrap(false);
    setSelectionBehavior(SelectRows);
    setSelectionMode(SingleSelection);
    setTabKeyNavigation(false);
    setHorizontalScrollMode(ScrollPerPixel);
    // Though hidden, this header still sets the heights of the rows.
    verticalHeader()->hide();
    verticalHeader()->setMinimumSectionSize(fontMetrics().height() + space());
    verticalHeader()->setDefaultSectionSize(fontMetrics().height() + space(2));
    setSortingEnabled(true);
    sortByColumn(int(LogColumn::Time), Qt::DescendingOrder);
    m_columns = new FittedColumns(*m_header, int(LogColumn::Message), usualColumns());

    connect(&messages, &MessageModel::aboutToGrow, this, &MessageTable::notePlace);
    connect(&messages, &MessageModel::hasGrown, this, &MessageTable::keepPlace);
    // Queued, so that row heights change only when the view has finished with the scrolling or the
    // change of rows that sent the signal.
    const auto fitLater = [this] { QMetaObject::invokeMethod(this, &MessageTable::fitVisibleRows, Qt::QueuedConnection); };
    connect(verticalScrollBar(), &QScrollBar::valueChanged, this, fitLater);
    connect(m_header, &QHeaderView::sectionResized, this, fitLater);
    connect(&rows, &QAbstractItemModel::layoutChanged, this, fitLater);
    connect(&rows, &QAbstractItemModel::modelReset, this, fitLater);
    connect(&rows, &QAbstractItemModel::rowsInserted, this, fitLater);
    connect(&rows, &QAbstractItemModel::rowsRemoved, this, fitLater);
}

void MessageTable::showNotice(const QString &sentence, QAction *whatToDo)
{
    m_notice->setEmptyText(sentence, whatToDo);
}

void MessageTable::resizeEvent(QResizeEvent *event)
{
    QTableView::resizeEvent(event);
    // No layout manages the notice inside the viewport, so it has to follow the size by hand.
    m_notice->setGeometry(viewport()->rect());
    fitVisibleRows();
}

void MessageTable::notePlace()
{
    const QScrollBar *bar = verticalScrollBar();
    // When all rows fit, the bar's minimum and maximum are the same, and the table counts as at
    // the top, not at the bottom.
    m_isAtTop = bar->value() == bar->minimum();
    m_isAtBottom = !m_isAtTop && bar->value() == bar->maximum();
    // The index is persistent and moves with its row. If row 40 is at the top and three messages
    // are sorted in above it, it says 43 afterwards. If the row is dropped, it becomes invalid and
    // keepPlace() does not scroll.
    m_topRow = indexAt(QPoint(1, 1));
}

void MessageTable::keepPlace()
{
    // The range of the scroll bar does not include the new rows yet.
    updateGeometries();
    // Scrolling to an index may also move the table sideways to show its column, so the horizontal
    // position is put back at the end.
    const int across = horizontalScrollBar()->value();
    if (m_isAtTop)
        scrollToTop();
    else if (m_isAtBottom)
        scrollToBottom();
    else if (m_topRow.isValid())
        scrollTo(m_topRow, PositionAtTop);
    horizontalScrollBar()->setValue(across);
}

void MessageTable::showSelectedOrFirst()
{
    // The filter may just have changed the number of rows, and the scroll bar must know the new
    // range before anything is scrolled to.
    updateGeometries();
    const QModelIndexList selected = selectionModel()->selectedRows();
    if (selected.isEmpty())
        scrollToTop();
    else
        scrollTo(selected.first(), PositionAtCenter);
}

void MessageTable::setWrapped(bool wrapped)
{
    // Set before the heights are fitted, because fitVisibleRows() does nothing while this is
    // false.
    m_isWrapped = wrapped;
    setWordWrap(wrapped);
    if (wrapped)
        return fitVisibleRows();
    // Wrapping has left rows of different heights, also out of sight, so all of them go back to
    // one line.
    for (int row = 0; row < m_rows.rowCount(); ++row)
        setRowHeight(row, verticalHeader()->defaultSectionSize());
}

// Only the rows in sight are fitted, since measuring thousands would take a second.
void MessageTable::fitVisibleRows()
{
    const int room = viewport()->height();
    const int first = m_isWrapped ? rowAt(0) : -1;
    // Each position is asked for after the rows above have their new heights. In a pane 300 high,
    // rows that grow to 120 stand at 0, 120 and 240; the fourth would begin at 360 and ends the
    // loop. Without any row, rowAt() gives -1 and nothing is done.
    for (int row = first; row >= 0 && row < m_rows.rowCount() && rowViewportPosition(row) < room; ++row) {
        resizeRowToContents(row);
        // Nobody could scroll to the end of a row that is higher than the pane.
        if (rowHeight(row) > room)
            setRowHeight(row, room);
    }
}

void MessageTable::copyRow() const
{
    QStringList texts;
    // The columns go by their number in the model, so the copied order stays the same when the
    // user has moved columns.
    for (int column = 0; column < logColumns; ++column)
        texts << currentIndex().siblingAtColumn(column).data().toString();
    QGuiApplication::clipboard()->setText(texts.join(u','));
}

void MessageTable::copyField() const
{
    QGuiApplication::clipboard()->setText(currentIndex().data().toString());
}

} // namespace GuiLib
