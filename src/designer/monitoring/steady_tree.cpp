#include "designer/monitoring/steady_tree.h"

namespace GuiLib {

void SteadyTree::rowsAboutToBeRemoved(const QModelIndex &parent, int first, int last)
{
    QModelIndex row = currentIndex();
    while (row.isValid() && row.parent() != parent)
        row = row.parent();
    if (row.isValid() && row.row() >= first && row.row() <= last)
        selectionModel()->clear();
    QTreeWidget::rowsAboutToBeRemoved(parent, first, last);
}

} // namespace GuiLib
