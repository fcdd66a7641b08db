#pragma once

#include <QTreeWidget>

namespace Pictora {

// Rows in groups, which may hold groups. They stand in the user's own order, or sorted as the header says. A group is selected
// with all that is in it.
class GroupedTree : public QTreeWidget
{
    Q_OBJECT

public:
    explicit GroupedTree(QWidget *parent = nullptr);

    // The selected rows, without those inside a selected group.
    QList<QTreeWidgetItem *> selectedTops() const;

protected:
    struct Place
    {
        QTreeWidgetItem *group;

        // The position in the user's own order.
        int row;
    };

    // In a group, behind a flow; without a row, at the end.
    Place placeAt(QTreeWidgetItem *row) const;

    // Inside the selected group, or behind the selected flow.
    Place placeForNew() const;

    void put(QTreeWidgetItem *row, Place place);

    // Appends to a group whose rows are numbered without gaps, as they are while it is filled.
    void append(QTreeWidgetItem *row, QTreeWidgetItem *group);

    void sortRows();
    bool isSorted() const;

    // Takes the order that is shown for the user's own. While the rows are sorted, a moved row becomes the last of its group.
    void rememberPlaces();

    void selectionChanged(const QItemSelection &selected, const QItemSelection &deselected) override;

    // Moves the selected rows. Groups keep what is in them, and stay open.
    void dropEvent(QDropEvent *event) override;

    // True while the program changes rows: the signals that this causes are not edits of the user.
    bool m_isFilling = false;

private:
    void keepGroupsWhole(const QItemSelection &selected, const QItemSelection &deselected);
    void addContent(QItemSelection &selection, const QTreeWidgetItem &row) const;

    bool m_isSelecting = false;
};

} // namespace Pictora
