#pragma once

#include <QElapsedTimer>
#include <QTreeWidget>

namespace ZECore {
struct XmlNode;
}

namespace GuiLib {
class PropertyCollection;
}

namespace Pictora {

class FlowManager;
class FlowView;

// Groups and flows as the user has arranged them. Groups may hold groups. The arrangement is stored after each change.
class FlowTree : public QTreeWidget
{
    Q_OBJECT

public:
    explicit FlowTree(FlowManager &flows, QWidget *parent = nullptr);

    void load(); // the stored arrangement, and flows that have no place yet
    void save() const;
    void refresh(); // names and states
    void addFlow(const QString &id);
    void removeFlow(const QString &id);
    void awaitSuccessor(const QString &id); // the next flow takes the place kept for it
    void addGroup();
    void editName(const QString &id);
    void rememberSelectedGroups();
    void removeRememberedGroups(); // those that have ended up empty

    QStringList selectedFlowIds() const;           // those of selected groups included
    QList<QTreeWidgetItem *> selectedTops() const; // without what lies in a selected group
    void copySelection() const;
    bool canPaste() const;
    void paste(); // beside what is selected
    void selectFlows(const QStringList &ids);
    void markSelection(const QString &marker);
    QString selectedText() const;
    std::unique_ptr<GuiLib::PropertyCollection> groupProperties(); // of the one group selected, or null
    QAction *markerColumnAction() const { return m_markerColumn; }

signals:
    void groupChanged();
    void packagesDropped(const QStringList &paths);
    void copiesWanted(const QStringList &flowIds);
    void deletionWanted();
    void activated(); // a double click on a flow

protected:
    void dragEnterEvent(QDragEnterEvent *event) override;
    void dragMoveEvent(QDragMoveEvent *event) override;
    void dropEvent(QDropEvent *event) override;
    void focusInEvent(QFocusEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    bool event(QEvent *event) override;
    bool edit(const QModelIndex &index, EditTrigger trigger, QEvent *event) override;
    void startDrag(Qt::DropActions actions) override;
    void selectionChanged(const QItemSelection &selected, const QItemSelection &deselected) override;

private:
    struct Place
    {
        QTreeWidgetItem *group;
        int row; // in the user's own order
    };
    void prepareHeader();
    QList<QTreeWidgetItem *> rowsOf(const QTreeWidgetItem *group) const;
    void put(QTreeWidgetItem *row, Place place);
    void sortRows();
    bool isSorted() const;
    void rememberPlaces();
    void addMissing();
    bool isClickOnName(const QModelIndex &index, const QEvent *event) const;
    void keepGroupsWhole(const QItemSelection &selected, const QItemSelection &deselected);
    void read(const ZECore::XmlNode &node, QTreeWidgetItem *parent);
    void write(ZECore::XmlNode &node, const QTreeWidgetItem *item) const;
    ZECore::XmlNode selectedRows() const;
    void addCopies(const ZECore::XmlNode &rows, Place place);
    QStringList keepPlaces(const ZECore::XmlNode &rows, Place place);
    QTreeWidgetItem *makeGroup(const QString &name) const; // to be placed
    QTreeWidgetItem *makeFlow(const QString &id) const;
    QTreeWidgetItem *findFlow(const QString &id) const;
    Place placeAt(QTreeWidgetItem *row) const;
    Place placeForNew() const; // in the selected group, or behind the selected flow
    void renamed(QTreeWidgetItem *item);
    void changeGroup(QTreeWidgetItem *group, const QString &tag, const QString &value);

    FlowManager &m_flows;
    QAction *m_markerColumn;
    QElapsedTimer m_atRest; // since the keyboard came here, or the last double click
    QList<QPersistentModelIndex> m_leaving;
    QString m_awaited; // the flow whose successor comes next
    bool m_isFilling = false, m_isSelecting = false;
};

} // namespace Pictora
