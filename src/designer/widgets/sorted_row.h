#pragma once

#include "designer/widgets/name_order.h"

#include <QTreeWidgetItem>

namespace GuiLib {

// A row that sorts by the key of a cell, such as a size or a time, and by the text where the cell has no key.
class SortedRow : public QTreeWidgetItem
{
public:
    static constexpr int keyRole = Qt::UserRole + 100;

    using QTreeWidgetItem::QTreeWidgetItem;

    bool operator<(const QTreeWidgetItem &other) const override
    {
        const int column = treeWidget() ? treeWidget()->sortColumn() : 0;
        const QVariant key = data(column, keyRole);
        if (key.isValid())
            return QVariant::compare(key, other.data(column, keyRole)) < 0;
        return nameOrder().compare(text(column), other.text(column)) < 0;
    }
};

} // namespace GuiLib
