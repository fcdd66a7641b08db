#pragma once

#include <QListWidget>

namespace GuiLib {

// A list in which one row is always chosen: a click beside the rows changes nothing.
class ChoiceList : public QListWidget
{
public:
    using QListWidget::QListWidget;

protected:
    QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex &index, const QEvent *) const override
    {
        return index.isValid() ? QItemSelectionModel::ClearAndSelect : QItemSelectionModel::NoUpdate;
    }
};

} // namespace GuiLib
