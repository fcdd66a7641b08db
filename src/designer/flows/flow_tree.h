#pragma once

#include "designer/flows/grouped_tree.h"

#include <QElapsedTimer>
#include <QSet>
#include <QThreadPool>

namespace ZECore {
struct XmlNode;
}

namespace GuiLib {
class PropertyCollection;
}

namespace Pictora {

class FlowManager;
class FlowView;
enum class FlowMaker;
enum class ShownState;

// Groups and flows as the user has arranged them. Groups may hold groups. The arrangement is stored after each change.
class FlowTree : public GroupedTree
{
    Q_OBJECT

public:
    explicit FlowTree(FlowManager &flows, QWidget *parent = nullptr);
    ~FlowTree() override;

    // Loads the stored arrangement and adds the flows that have no place in it.
    void load();

    // Stores the arrangement soon, and once for many changes: the disk may take its time.
    void save();

    // Shows the names and states of all flows again.
    void refresh();

    // Does the same for those flows only that have changed since they were shown.
    void refreshChanged();

    // A flow of ours comes beside the selection, that of another designer to the end.
    void addFlow(const QString &id, FlowMaker maker);

    void removeFlow(const QString &id);

    // The next flow that is added takes the place kept for this id.
    void awaitSuccessor(const QString &id);

    void addGroup();
    void editName(const QString &id);
    void rememberSelectedGroups();

    // Removes those of the remembered groups that have become empty.
    void removeRememberedGroups();

    // Includes the flows of selected groups.
    QStringList selectedFlowIds() const;

    void copySelection() const;
    bool canPaste() const;

    // Pastes beside the selection.
    void paste();

    void selectFlows(const QStringList &ids);
    void markSelection(const QString &marker);
    QString selectedText() const;

    // The properties of the selected group, or null unless exactly one is selected.
    std::unique_ptr<GuiLib::PropertyCollection> groupProperties();

    QAction *markerColumnAction() const { return m_markerColumn; }

signals:
    void groupChanged();
    void packagesDropped(const QStringList &paths);
    void copiesWanted(const QStringList &flowIds);
    void deletionWanted();

    // The user has double-clicked a flow.
    void activated();

protected:
    void dragEnterEvent(QDragEnterEvent *event) override;
    void dragMoveEvent(QDragMoveEvent *event) override;
    void dropEvent(QDropEvent *event) override;
    void focusInEvent(QFocusEvent *event) override;
    void resizeEvent(QResizeEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    bool event(QEvent *event) override;
    bool edit(const QModelIndex &index, EditTrigger trigger, QEvent *event) override;
    void startDrag(Qt::DropActions actions) override;

private:
    void prepareHeader();
    void addMissing();
    void readLayout(const ZECore::XmlNode &layout);

    // Makes a change that is not the user's typing, then shows and stores the result.
    void changeRows(const std::function<void()> &change);

    // Brings a row and those inside it up to date, touching only what differs. Returns the state that it shows.
    ShownState refreshRow(QTreeWidgetItem &row);

    void refreshRows();

    bool isClickOnName(const QModelIndex &index, const QEvent *event) const;
    void read(const ZECore::XmlNode &node, QTreeWidgetItem *parent, QSet<QString> &placed);
    ZECore::XmlNode selectedRows() const;
    void addCopies(const ZECore::XmlNode &rows, Place place);
    QStringList keepPlaces(const ZECore::XmlNode &rows, Place place);

    // Makes a row that is not in the tree yet.
    QTreeWidgetItem *makeGroup(const QString &name) const;

    QTreeWidgetItem *makeFlow(const QString &id) const;
    QTreeWidgetItem *findFlow(const QString &id) const;
    QHash<QString, QTreeWidgetItem *> flowRows() const;
    void editAlone(QTreeWidgetItem *row);
    void renamed(QTreeWidgetItem *item);
    void changeGroup(QTreeWidgetItem *group, const QString &tag, const QString &value);

    // Stores the arrangement as it is now.
    void store();

    FlowManager &m_flows;
    QTimer *m_saving;

    // One thread, which waits for the disk. It is done when this object goes.
    QThreadPool m_writer;

    QAction *m_markerColumn;

    // The ids of the flows that have not changed since their rows were filled.
    QSet<QString> m_upToDate;

    // The time since the focus came here or since the last double click.
    QElapsedTimer m_atRest;

    QList<QPersistentModelIndex> m_leaving;

    // The id of the flow whose successor is added next.
    QString m_awaited;
};

} // namespace Pictora
