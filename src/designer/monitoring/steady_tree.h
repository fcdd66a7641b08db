#pragma once

#include <QTreeWidget>

namespace GuiLib {

// A tree in which nothing is selected after the selected row has gone. Qt would select the neighbour, and the next click on a
// command would take what nobody has chosen.
class SteadyTree : public QTreeWidget
{
    Q_OBJECT

public:
    using QTreeWidget::QTreeWidget;

protected:
    void rowsAboutToBeRemoved(const QModelIndex &parent, int first, int last) override;
};

} // namespace GuiLib
