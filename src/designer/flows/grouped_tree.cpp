#include "designer/flows/grouped_tree.h"

#include "designer/flows/flow_row.h"

#include <QHeaderView>
#include <QScopedValueRollback>
#include <QSet>

namespace Pictora {

namespace {

bool isInside(const QTreeWidgetItem *item, const QTreeWidgetItem *group)
{
    while (item && item != group)
        item = item->parent();
    return item;
}

void collectOpenGroups(QList<QTreeWidgetItem *> &open, QTreeWidgetItem *row)
{
    if (row->isExpanded())
        open << row;
    for (int i = 0; i < row->childCount(); ++i)
        collectOpenGroups(open, row->child(i));
}

} // namespace

// A click on the header sorts, the third one brings the user's own order back.
GroupedTree::GroupedTree(QWidget *parent) : QTreeWidget(parent)
{
    setSelectionMode(ExtendedSelection);
    header()->setSectionsClickable(true);
    header()->setSortIndicatorShown(true);
    header()->setSortIndicatorClearable(true);
    header()->setSortIndicator(-1, Qt::AscendingOrder);
    connect(header(), &QHeaderView::sortIndicatorChanged, this, &GroupedTree::sortRows);
}

GroupedTree::Place GroupedTree::placeAt(QTreeWidgetItem *row) const
{
    if (!row || isGroup(row)) {
        QTreeWidgetItem *group = row ? row : invisibleRootItem();
        return {group, group->childCount()};
    }
    QTreeWidgetItem *group = row->parent() ? row->parent() : invisibleRootItem();
    return {group, int(rowsOf(*group).indexOf(row)) + 1};
}

GroupedTree::Place GroupedTree::placeForNew() const
{
    const QList<QTreeWidgetItem *> tops = selectedTops();
    return placeAt(tops.size() == 1 ? tops.first() : nullptr);
}

void GroupedTree::append(QTreeWidgetItem *row, QTreeWidgetItem *group)
{
    row->setData(NameColumn, PlaceRole, group->childCount());
    group->addChild(row);
}

void GroupedTree::put(QTreeWidgetItem *row, Place place)
{
    QList<QTreeWidgetItem *> rows = rowsOf(*place.group);
    rows.insert(place.row, row);
    place.group->insertChild(place.row, row);
    numberPlaces(rows);
}

void GroupedTree::sortRows()
{
    if (state() == EditingState)
        return; // the name that is being typed would jump away
    const QScopedValueRollback filling(m_isFilling, true);
    model()->sort(NameColumn, header()->sortIndicatorOrder());
}

bool GroupedTree::isSorted() const
{
    return header()->sortIndicatorSection() >= 0;
}

void GroupedTree::rememberPlaces()
{
    const QList<QTreeWidgetItem *> moved = selectedTops();
    const QScopedValueRollback filling(m_isFilling, true);
    for (QTreeWidgetItemIterator it(this); *it; ++it) {
        const QTreeWidgetItem *group = (*it)->parent() ? (*it)->parent() : invisibleRootItem();
        if (!isSorted())
            (*it)->setData(NameColumn, PlaceRole, group->indexOfChild(*it));
        else if (moved.contains(*it))
            (*it)->setData(NameColumn, PlaceRole, std::numeric_limits<int>::max());
    }
}

QList<QTreeWidgetItem *> GroupedTree::selectedTops() const
{
    QList<QTreeWidgetItem *> tops = selectedItems();
    // While the selection changes, isSelected() still returns the old state.
    const QSet<QTreeWidgetItem *> selected(tops.begin(), tops.end());
    tops.removeIf([&](const QTreeWidgetItem *item) { return selected.contains(item->parent()); });
    return tops;
}

void GroupedTree::selectionChanged(const QItemSelection &selected, const QItemSelection &deselected)
{
    if (!m_isFilling && !m_isSelecting) {
        const QScopedValueRollback selecting(m_isSelecting, true);
        keepGroupsWhole(selected, deselected);
    }
    QTreeWidget::selectionChanged(selected, deselected);
}

// A group is selected with all that is in it. One that loses a part is no longer whole; a click on a row in it leaves that row.
void GroupedTree::keepGroupsWhole(const QItemSelection &selected, const QItemSelection &deselected)
{
    const auto itemsOf = [this](const QItemSelection &selection) {
        QList<QTreeWidgetItem *> items;
        for (const QModelIndex &index : selection.indexes())
            if (index.column() == NameColumn)
                items << itemFromIndex(index);
        return items;
    };
    QList<QTreeWidgetItem *> added = itemsOf(selected);
    QList<QTreeWidgetItem *> gone = itemsOf(deselected);
    const QList<QTreeWidgetItem *> left = selectedTops();
    // True after a click on a group that was selected with all in it.
    const bool isAlone = selectedItems() == QList<QTreeWidgetItem *>{currentItem()};
    if (added.isEmpty() && left.size() == 1 && (isAlone || gone.contains(left.first()->parent())))
        added = left;
    gone.removeIf([&](const QTreeWidgetItem *item) {
        return std::any_of(added.begin(), added.end(),
                           [&](const QTreeWidgetItem *other) { return isInside(other, item) || isInside(item, other); });
    });
    QItemSelection noLonger;
    for (const QTreeWidgetItem *item : gone) {
        addContent(noLonger, *item);
        for (const QTreeWidgetItem *group = item->parent(); group; group = group->parent())
            noLonger.select(indexFromItem(group, 0), indexFromItem(group, columnCount() - 1));
    }
    QItemSelection also;
    for (const QTreeWidgetItem *item : added)
        addContent(also, *item);
    // Each call is one signal, and each signal redraws the canvas.
    selectionModel()->select(noLonger, QItemSelectionModel::Deselect);
    selectionModel()->select(also, QItemSelectionModel::Select);
}

// The base class takes one selected row after the other out of the tree. A row that comes before its group is parted from it, and
// groups are closed.
void GroupedTree::dropEvent(QDropEvent *event)
{
    const QList<QTreeWidgetItem *> tops = selectedTops();
    QItemSelection groupsFirst;
    QList<QTreeWidgetItem *> open;
    for (QTreeWidgetItem *row : tops) {
        groupsFirst.select(indexFromItem(row, 0), indexFromItem(row, columnCount() - 1));
        collectOpenGroups(open, row);
    }
    for (const QTreeWidgetItem *row : tops)
        addContent(groupsFirst, *row);
    {
        const QScopedValueRollback selecting(m_isSelecting, true);
        selectionModel()->select(groupsFirst, QItemSelectionModel::ClearAndSelect);
    }
    QTreeWidget::dropEvent(event);
    for (QTreeWidgetItem *row : open)
        row->setExpanded(true);
}

// Adds all that is inside the row.
void GroupedTree::addContent(QItemSelection &selection, const QTreeWidgetItem &row) const
{
    const int count = row.childCount();
    if (!count)
        return;
    selection.select(indexFromItem(row.child(0), 0), indexFromItem(row.child(count - 1), columnCount() - 1));
    for (int i = 0; i < count; ++i)
        addContent(selection, *row.child(i));
}

} // namespace Pictora
