/*
 * Shows a tree of properties as rows of names and values, and lets the current row be edited. New
 * properties arrive in showProperties(), and refresh() compares them with the rows on screen,
 * builds the rows again only if they differ, and fills in the values. openCell() keeps one editing
 * cell on the current row. What is typed or ticked, or comes from an editor started by run(), goes
 * through enter(), which finds the property by its tag and queues another refresh. While an editor
 * runs, the tree in hand stays and a newer one waits.
 */
#include "designer/properties/properties_explorer.h"

#include "designer/properties/property_cell.h"
#include "designer/widgets/await.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/languages.h"
#include "designer/widgets/tones.h"
#include "env/xml_values.h"

#include <QGuiApplication>
#include <QHeaderView>
#include <QHelpEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QScopedValueRollback>
#include <QStyledItemDelegate>
#include <QToolTip>

using namespace Qt::StringLiterals;
using ZECore::XMLValues;

namespace GuiLib {

namespace {

// Leaves none of the usual names cut beside a scroll bar.
constexpr double usualNameShare = 0.57;

// Hairlines between the rows, and room for the cell that edits.
class RowPainter : public QStyledItemDelegate
{
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    // The height comes from the font and not from the text, so it suits the uniform row heights
    // that the tree is set to.
    QSize sizeHint(const QStyleOptionViewItem &option, const QModelIndex &index) const override
    {
        return {QStyledItemDelegate::sizeHint(option, index).width(), option.fontMetrics.height() + space(3)};
    }
    void paint(QPainter *painter, const QStyleOptionViewItem &option, const QModelIndex &index) const override
    {
        // The row comes first, since its background would else cover the line.
        QStyledItemDelegate::paint(painter, option, index);
        painter->setPen(tone(Tone::Line));
        painter->drawLine(option.rect.bottomLeft(), option.rect.bottomRight());
    }
    // What tells paths apart stands at their ends.
    void initStyleOption(QStyleOptionViewItem *option, const QModelIndex &index) const override
    {
        QStyledItemDelegate::initStyleOption(option, index);
        if (option->text.startsWith(u'/'))
            option->textElideMode = Qt::ElideMiddle;
        // A tick that can't be changed looks like that.
        if (option->features.testFlag(QStyleOptionViewItem::HasCheckIndicator) &&
            !index.flags().testFlag(Qt::ItemIsUserCheckable))
            option->state.setFlag(QStyle::State_Enabled, false);
    }
    // The cell also covers the row's own tick box, which would else be seen beside that of the cell.
    void updateEditorGeometry(QWidget *cell, const QStyleOptionViewItem &option, const QModelIndex &) const override
    {
        cell->setGeometry(option.rect);
    }
};

// A plain text stays when one goes on typing it; what another editor has made can't be typed.
QString inlineValue(const IProperty &property)
{
    // These editors leave text that one could have typed. Only the part before the bar is
    // compared, so "choosefile|Image files" counts as "choosefile".
    const QStringList plain{XMLValues::EDITOR_INLINE,       XMLValues::EDITOR_DESCRIPTION, XMLValues::EDITOR_CHOOSEDIR,
                            XMLValues::EDITOR_CHOOSEFOLDER, XMLValues::EDITOR_CHOOSEFILE,  XMLValues::EDITOR_ASKPLUGIN,
                            XMLValues::EDITOR_FILETYPE};
    // For any other editor the typing begins with the Inline editor's starting value for this
    // type, and the old value is not carried over.
    return plain.contains(property.editor().section(u'|', 0, 0)) ? property.typedValue()
                                                                 : fixedValue(XMLValues::EDITOR_INLINE, property.type());
}

} // namespace

PropertiesExplorer::PropertiesExplorer(EditorRunner runner, QWidget *parent) : QTreeWidget(parent), m_runner(std::move(runner))
{
    setObjectName(u"properties"_s);
    // A default key and share. An owner that calls keepNameShare() before the first resize
    // replaces both.
    keepNameShare(u"Workspace/Headers/PropertyNames"_s, usualNameShare);
    setHeaderLabels({tr("Property"), tr("Value")});
    setFrameShape(QFrame::NoFrame);
    setItemDelegate(new RowPainter(this));
    setRootIsDecorated(false);
    setItemsExpandable(false);
    // Lets Qt measure one row and use its height for the others.
    setUniformRowHeights(true);
    setIndentation(space(3));
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    header()->setSectionsMovable(false);
    // Only a drag by the user is stored, as a share: 150 of 300 pixels gives 0.5. The left button
    // may also be down while the window is being resized, so m_isFitting keeps out the changes
    // that resizeEvent() makes.
    connect(header(), &QHeaderView::sectionResized, this, [this](int section, int, int width) {
        if (section == 0 && QGuiApplication::mouseButtons() == Qt::LeftButton && !m_isFitting)
            writeDesignerSetting(m_nameShareKey, double(width) / std::max(1, header()->width()));
    });
    // Queued, because the move may come from the cell's own rowWanted signal, and openCell()
    // replaces that cell.
    connect(this, &QTreeWidget::currentItemChanged, this, &PropertiesExplorer::openCell, Qt::QueuedConnection);
    // Qt sends itemChanged for changes made by code too. Without m_isFilling, each fill() would
    // come back as if the user had ticked the box.
    connect(this, &QTreeWidget::itemChanged, this, [this](const QTreeWidgetItem *item, int column) {
        const bool isTicked = item->checkState(column) == Qt::Checked;
        if (!m_isFilling && column == 1)
            enter(item->data(0, Qt::UserRole).toString(), {isTicked ? XMLValues::YES : XMLValues::NO, XMLValues::EDITOR_INLINE});
    });
}

PropertiesExplorer::~PropertiesExplorer() = default;

// Only remembers the two values. They take effect in the next resizeEvent(), which reads the
// stored share under this key.
void PropertiesExplorer::keepNameShare(const QString &key, double usual)
{
    m_nameShareKey = key;
    m_usualNameShare = usual;
}

// Takes over the tree. While an editor runs, only the latest tree is kept waiting, and run() shows
// it afterwards.
void PropertiesExplorer::showProperties(std::unique_ptr<PropertyCollection> properties)
{
    if (m_isRunning) {
        m_waiting = std::move(properties);
        return;
    }
    // The old tree must outlive refresh(), since the rows point into it until they are built again
    // or given their new properties.
    const std::unique_ptr<PropertyCollection> before = std::exchange(m_properties, std::move(properties));
    refresh();
}

// Lists the visible properties depth first, each master directly before its dependents. The items
// stay null until build() makes them.
QList<PropertiesExplorer::Row> PropertiesExplorer::wantedRows() const
{
    QList<Row> rows;
    const std::function<void(const IProperty &, int)> add = [&](const IProperty &parent, int depth) {
        for (IProperty *child : parent.children(true)) {
            rows.append({nullptr, child, depth});
            add(*child, depth + 1);
        }
    };
    if (m_properties)
        add(*m_properties, 0);
    return rows;
}

// Rows count as the same when depth, tag and list of editors agree in the same order. Values don't
// matter here, so a mere change of value keeps the items, the selection and the cell.
void PropertiesExplorer::refresh()
{
    QList<Row> rows = wantedRows();
    const auto isSame = [](const Row &one, const Row &other) {
        return one.depth == other.depth && one.item->data(0, Qt::UserRole) == other.property->tag() &&
               one.item->data(1, Qt::UserRole) == other.property->editorList();
    };
    if (!std::equal(m_rows.begin(), m_rows.end(), rows.begin(), rows.end(), isSame)) {
        build(std::move(rows));
    } else {
        // The items stay but may now stand for another tree, so each pointer must move to the new
        // property before anything reads it.
        for (qsizetype i = 0; i < rows.size(); ++i)
            m_rows[i].property = rows[i].property;
    }
    for (const Row &row : m_rows)
        fill(row);
    // Calling openCell() again shows the new value in the cell, or makes another cell if the value
    // now has a different editor.
    if (m_cell && m_cellItem && property(m_cellItem))
        openCell();
}

// Replaces all items, then goes back to the row with the same tag if there still is one.
void PropertiesExplorer::build(QList<Row> rows)
{
    const QString current = currentItem() ? currentItem()->data(0, Qt::UserRole).toString() : QString();
    // The window's focus widget is asked, since it is remembered even while the window is
    // inactive.
    const bool hadFocus = m_cell && m_cell->isAncestorOf(window()->focusWidget());
    // With the tree's signals blocked, currentItemChanged doesn't arrive, which is why openCell()
    // is called directly further down.
    const QSignalBlocker quiet(this);
    // The view still lays out a cell that it has not been told to forget.
    if (m_cell && m_cellItem)
        removeItemWidget(m_cellItem, 1);
    // The cell goes before the items do. Its QPointer turns null by itself, but m_cellItem is a
    // plain pointer and would be left dangling by clear().
    delete m_cell.data();
    m_cellItem = nullptr;
    clear();
    QList<QTreeWidgetItem *> parents;
    for (Row &row : rows) {
        // Cuts the chain of parents back to the row's depth. For depths 0, 1, 1 the third row
        // shortens it from two items to one, so its parent is the first row. Depth grows by one at
        // most from row to row, so no null parent gets in.
        parents.resize(row.depth);
        row.item = new QTreeWidgetItem(parents.isEmpty() ? invisibleRootItem() : parents.last());
        row.item->setData(0, Qt::UserRole, row.property->tag());
        row.item->setData(1, Qt::UserRole, row.property->editorList());
        row.item->setText(0, translateWithContext("PropertyTagName", row.property->name()));
        QFont font = this->font();
        font.setItalic(row.depth > 0);
        row.item->setFont(0, font);
        parents << row.item;
    }
    m_rows = std::move(rows);
    expandAll();
    if (current.isEmpty())
        return;
    select(current);
    openCell();
    if (hadFocus && m_cell)
        m_cell->takeFocus();
}

// Writes value, tick and colours into the items, and may be called again at any time. The colours
// are stored in the items, so they must be filled in anew when the palette or a mode changes.
void PropertiesExplorer::fill(const Row &row)
{
    const QScopedValueRollback filling(m_isFilling, true);
    const auto state = switchState(*row.property);
    // An empty variant takes the tick box away, where an unchecked state would still show one.
    row.item->setData(1, Qt::CheckStateRole, state ? QVariant(*state) : QVariant());
    row.item->setFlags(row.item->flags().setFlag(Qt::ItemIsUserCheckable, !m_isReadOnly));
    row.item->setText(1, row.property->displayText());
    QBrush ground;
    QBrush text = palette().text();
    if (!row.property->isValueAccepted()) {
        ground = tone(m_isPatient ? Tone::WarningGround : Tone::ProblemGround);
        text = tone(m_isPatient ? Tone::WarningText : Tone::Problem);
    }
    row.item->setBackground(0, ground);
    row.item->setForeground(0, text);
    row.item->setForeground(1, m_isReadOnly ? tone(Tone::Quiet) : palette().text());
}

// Compares addresses only, so an item that is gone can be asked for and gives null, as does a null
// item.
IProperty *PropertiesExplorer::property(const QTreeWidgetItem *item) const
{
    for (const Row &row : m_rows)
        if (row.item == item)
            return row.property;
    return nullptr;
}

// Leaves the current row as it is when no row has the tag. Outside build(), the cell follows
// through the queued signal.
void PropertiesExplorer::select(const QString &tag)
{
    for (const Row &row : m_rows)
        if (row.property->tag() == tag)
            return setCurrentItem(row.item);
}

void PropertiesExplorer::setReadOnly(bool readOnly)
{
    m_isReadOnly = readOnly;
    for (const Row &row : m_rows)
        fill(row);
    // In read-only mode openCell() finds no row to edit: it commits what was being typed and takes
    // the cell away. Otherwise it opens one for the current row.
    openCell();
}

void PropertiesExplorer::setPatient(bool isPatient)
{
    if (std::exchange(m_isPatient, isPatient) == isPatient)
        return;
    for (const Row &row : m_rows)
        fill(row);
}

// One row has a cell: the current one. It is made anew when another editor is in force.
void PropertiesExplorer::openCell()
{
    // Read-only is treated like having no current row, so both end with the old cell removed.
    QTreeWidgetItem *item = m_isReadOnly ? nullptr : currentItem();
    const IProperty *chosen = property(item);
    // The same row with the same editor keeps its cell, so the focus isn't lost when only the
    // value is refreshed.
    if (m_cell && item == m_cellItem && chosen && m_cell->property("editor") == chosen->editor())
        return m_cell->showValue(*chosen);
    // Noted before the old cell goes. The tree itself may also have the focus, for instance after
    // Tab has led into it.
    const bool hadFocus = hasFocus() || (m_cell && m_cell->isAncestorOf(window()->focusWidget()));
    if (m_cell) {
        m_cell->commit();
        // The edit may have changed the rows.
        chosen = property(item);
    }
    if (m_cell && m_cellItem)
        removeItemWidget(m_cellItem, 1);
    m_cellItem = chosen ? item : nullptr;
    if (!chosen)
        return;
    m_cell = new PropertyCell(*chosen);
    m_cell->setProperty("editor", chosen->editor());
    // The handlers hold the tag and not the property, because the cell can outlive the tree it was
    // made from when refresh() keeps the rows.
    const QString tag = chosen->tag();
    connect(m_cell, &PropertyCell::entered, this, [this, tag](const EditedValue &edited) { enter(tag, edited); });
    connect(m_cell, &PropertyCell::editorChosen, this, [this, tag](const QString &id) { run(tag, id); });
    connect(m_cell, &PropertyCell::rowWanted, this, &PropertiesExplorer::moveBy);
    connect(m_cell, &PropertyCell::left, this, &PropertiesExplorer::left);
    setItemWidget(item, 1, m_cell);
    if (hadFocus)
        m_cell->takeFocus();
}

bool PropertiesExplorer::commit()
{
    return m_cell && m_cell->commit();
}

// Moves by one row whatever the number is; only its sign counts. The new cell opens later, through
// the queued currentItemChanged, and takes over the focus from the old one.
bool PropertiesExplorer::moveBy(int rows)
{
    QTreeWidgetItem *next = rows > 0 ? itemBelow(currentItem()) : itemAbove(currentItem());
    if (next)
        setCurrentItem(next);
    return next;
}

void PropertiesExplorer::focusInEvent(QFocusEvent *event)
{
    QTreeWidget::focusInEvent(event);
    // A click or a focus set by code leaves the focus on the tree. focusNextPrevChild() relies on
    // this when it sends the focus back here on its way out.
    if (event->reason() != Qt::TabFocusReason && event->reason() != Qt::BacktabFocusReason)
        return;
    // Qt makes the first row the current one without selecting it.
    setCurrentItem(currentItem());
    if (m_cell)
        m_cell->takeFocus();
}

// Tab goes from value to value, and from the last one on to the next pane.
bool PropertiesExplorer::focusNextPrevChild(bool next)
{
    if (isVisible() && m_cell) {
        if (moveBy(next ? 1 : -1))
            return true;
        // Cells come and go and have no place in the tab order, so the way out starts at the tree.
        setFocus(Qt::OtherFocusReason);
    }
    return QTreeWidget::focusNextPrevChild(next);
}

// Looks the tag up in the present tree. A refused value leaves the rows alone, and with no tree or
// no such tag nothing happens.
void PropertiesExplorer::enter(const QString &tag, const EditedValue &edited)
{
    IProperty *found = m_properties ? findPropertyByTag(m_properties.get(), tag) : nullptr;
    // The refresh is queued, since it may delete the cell whose signal has led here.
    if (found && found->enter(edited))
        QMetaObject::invokeMethod(this, &PropertiesExplorer::refresh, Qt::QueuedConnection);
}

// Takes its strings by value: as a coroutine it goes on after the caller's arguments are gone. A
// second editor isn't started while one is running.
QFuture<void> PropertiesExplorer::run(QString tag, QString editor)
{
    const IProperty *chosen = m_properties ? findPropertyByTag(m_properties.get(), tag) : nullptr;
    const EditorRow *row = editorRow(editor);
    if (!chosen || !row || m_isRunning)
        co_return;
    if (row->kind == EditorRow::Fixed || row->kind == EditorRow::Inline) {
        enter(tag, {row->kind == EditorRow::Inline ? inlineValue(*chosen) : fixedValue(editor, chosen->type()), editor});
        co_return;
    }
    const EditorRequest request = editorRequest(*chosen, editor);
    // From here until the result arrives showProperties() only stores its tree, so the result is
    // entered into the tree for which the editor was opened.
    m_isRunning = true;
    const auto edited = co_await m_runner(request);
    m_isRunning = false;
    // A dismissed editor hands back what it was given, which is not always what one would type.
    const bool isDismissed =
        edited && edited->value == request.value && edited->editor == request.currentEditor && edited->extra.isEmpty();
    // Entered before the waiting tree is shown; the other way round, the value could land in
    // another element that has the same tag.
    if (edited && !isDismissed)
        enter(tag, *edited);
    // The optional tells "nothing waits" from a waiting null, which means that no properties are
    // to be shown. m_isRunning must be false by now, or showProperties() would put the tree back
    // to wait.
    if (auto waiting = std::exchange(m_waiting, {}))
        showProperties(std::move(*waiting));
}

bool PropertiesExplorer::viewportEvent(QEvent *event)
{
    if (event->type() != QEvent::ToolTip)
        return QTreeWidget::viewportEvent(event);
    const auto *help = static_cast<QHelpEvent *>(event);
    const QModelIndex cell = indexAt(help->pos());
    if (const IProperty *pointed = property(itemAt(help->pos()))) {
        const QString name = cell.data().toString();
        // The name heads the tool tip only where the column cuts it off.
        const bool isCut = cell.column() == 0 && fontMetrics().horizontalAdvance(name) > visualRect(cell).width() - space(2);
        QToolTip::showText(help->globalPos(),
                           (isCut ? u"<p><b>%1</b></p>"_s.arg(name.toHtmlEscaped()) : QString()) + pointed->toolTip(),
                           viewport());
    }
    return true;
}

void PropertiesExplorer::mouseDoubleClickEvent(QMouseEvent *event)
{
    setCurrentItem(itemAt(event->pos()));
    // Called directly, since the queued call would come too late for runLastEditor(). That later
    // call finds the same row and at most shows the value again.
    openCell();
    if (m_cell)
        m_cell->runLastEditor();
}

// No arrows: rows can't be closed. The colours of the row go on to the left edge.
void PropertiesExplorer::drawBranches(QPainter *painter, const QRect &rect, const QModelIndex &index) const
{
    // fill() gives a background only to rows whose value is not accepted. For the others Qt holds
    // no value here, and just the line is drawn.
    const QVariant ground = index.data(Qt::BackgroundRole);
    if (ground.isValid() && !selectionModel()->isSelected(index))
        painter->fillRect(rect, ground.value<QBrush>());
    painter->setPen(tone(Tone::Line));
    painter->drawLine(rect.bottomLeft(), rect.bottomRight());
}

// Names and values keep their shares of the width.
void PropertiesExplorer::resizeEvent(QResizeEvent *event)
{
    QTreeWidget::resizeEvent(event);
    constexpr double leastShare = 0.2;
    // Neither column can shrink below a fifth: a stored share of 0.9 counts as 0.8, which is 320
    // of 400 pixels.
    const double share = std::clamp(readDesignerSetting(m_nameShareKey, m_usualNameShare).toDouble(), leastShare, 1 - leastShare);
    const QScopedValueRollback fitting(m_isFitting, true);
    header()->resizeSection(0, int(header()->width() * share));
}

void PropertiesExplorer::changeEvent(QEvent *event)
{
    QTreeWidget::changeEvent(event);
    // The items hold brushes of the old palette until they are filled again.
    if (event->type() == QEvent::PaletteChange)
        refresh();
}

} // namespace GuiLib
