/*
 * Shows the managed flows as a tree of rows and nested groups that can be sorted, renamed, marked,
 * copied and dragged. load() turns the stored layout into rows and adds the flows it lacks;
 * refreshRows() later updates names, states and markers, skipping flows listed in m_upToDate. Code
 * that fills rows sets m_isFilling, or the tree's signals would be taken for the user's changes.
 * Changes start a timer, after which store() writes the layout on a worker thread. A flow being
 * replaced or copied holds its place through a row whose id starts with keptFor.
 */
#include "designer/flows/flow_tree.h"

#include "corekit/xml/xml_node.h"
#include "designer/flows/flow_layout.h"
#include "designer/flows/flow_manager.h"
#include "designer/flows/flow_row.h"
#include "designer/properties/property.h"
#include "designer/widgets/fitted_columns.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/tones.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QApplication>
#include <QClipboard>
#include <QHeaderView>
#include <QMimeData>
#include <QMouseEvent>
#include <QScopedValueRollback>
#include <QTimer>

using namespace Qt::StringLiterals;
using GuiLib::PropertyCollection;
using ZECore::XMLKey;
using ZECore::XmlNode;
using ZECore::XMLValues;

namespace Pictora {

namespace {

// Added to the double-click interval in isClickOnName(): with an interval of 400 ms, the tree must
// have had the focus for more than 650 ms.
constexpr int renameDelayMilliseconds = 250;
constexpr int saveMilliseconds = 300;

QStringList packagesIn(const QMimeData &data)
{
    QStringList paths;
    for (const QUrl &url : data.urls())
        if (url.isLocalFile() && url.path().endsWith(".sflow"_L1, Qt::CaseInsensitive))
            paths << url.toLocalFile();
    return paths;
}

// The prefix also keeps the id from being empty, so a reserved row is not taken for a group.
const QString keptFor = u"kept for "_s; // before the id of a flow whose successor will come

const QString rowsFormat = u"application/x-flowspanemodeldatalist"_s;

} // namespace

FlowTree::FlowTree(FlowManager &flows, QWidget *parent)
    : GroupedTree(parent), m_flows(flows), m_saving(new QTimer(this)), m_markerColumn(new QAction(tr("Marker column"), this))
{
    setObjectName(u"flowTree"_s);
    setFrameShape(NoFrame);
    setHeaderLabels({tr("Name"), {}});
    headerItem()->setIcon(MarkerColumn, GuiLib::icon(u"marker"_s));
    headerItem()->setData(MarkerColumn, Qt::AccessibleTextRole, tr("Marker"));
    headerItem()->setToolTip(NameColumn,
                             tr("Shows the names of the managed flows and flow groups\ndecorated with the appropriate "
                                "status icon."));
    headerItem()->setToolTip(MarkerColumn, tr("Shows the current flow or flow group marker (if any)."));
    prepareHeader();
    setUniformRowHeights(true);
    setEditTriggers(SelectedClicked | EditKeyPressed);
    setDragDropMode(DragDrop);
    setDefaultDropAction(Qt::MoveAction);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // itemChanged comes for every change of a row's data, also for those made by code, which the
    // flag keeps from being treated as renamings.
    connect(this, &QTreeWidget::itemChanged, this, [this](QTreeWidgetItem *item, int column) {
        if (!m_isFilling && column == NameColumn)
            renamed(item);
    });
    // Which groups are open is part of the stored layout.
    for (const auto signal : {&QTreeWidget::itemExpanded, &QTreeWidget::itemCollapsed})
        connect(this, signal, this, &FlowTree::save);
    connect(&flows, &FlowManager::flowTouched, this, [this](const QString &id) { m_upToDate.remove(id); });
    m_saving->setSingleShot(true);
    m_saving->setInterval(saveMilliseconds);
    connect(m_saving, &QTimer::timeout, this, &FlowTree::store);
    // With a single thread the layouts are written in the order in which they were handed over, so
    // an older one cannot overwrite a newer one.
    m_writer.setMaxThreadCount(1);
}

FlowTree::~FlowTree()
{
    // A save that still waits for the timer would be lost with it.
    if (m_saving->isActive())
        store();
}

void FlowTree::store()
{
    // The layout is built here, on the tree's own thread, because rows must not be read from
    // another. Only the writing is left to the worker.
    m_writer.start([layout = flowLayoutOf(*invisibleRootItem(), m_flows)] { saveFlowLayout(layout); });
}

void FlowTree::prepareHeader()
{
    header()->setMinimumSectionSize(GuiLib::space(5));
    (new GuiLib::FittedColumns(*header(), NameColumn, {{}, {}}))->keep(u"FlowsPane"_s);
    header()->setSectionsMovable(false);
    header()->setSectionResizeMode(QHeaderView::Fixed);

    m_markerColumn->setCheckable(true);
    m_markerColumn->setChecked(!isColumnHidden(MarkerColumn));
    connect(m_markerColumn, &QAction::toggled, this, [this](bool shown) { setColumnHidden(MarkerColumn, !shown); });
    header()->setContextMenuPolicy(Qt::ActionsContextMenu);
    header()->addAction(m_markerColumn);
}

QTreeWidgetItem *FlowTree::makeGroup(const QString &name) const
{
    // A group is simply a row that never gets an id.
    auto *group = new FlowRow(QStringList(name));
    group->setFlags(group->flags() | Qt::ItemIsEditable | Qt::ItemIsDropEnabled);
    QFont font = this->font();
    font.setWeight(QFont::DemiBold);
    group->setFont(NameColumn, font);
    return group;
}

QTreeWidgetItem *FlowTree::makeFlow(const QString &id) const
{
    auto *flow = new FlowRow(QStringList(m_flows.flowNameById(id)));
    flow->setData(NameColumn, IdRole, id);
    // Without the drop flag nothing can be dropped onto a flow, only between rows or into a group.
    flow->setFlags((flow->flags() | Qt::ItemIsEditable) & ~Qt::ItemIsDropEnabled);
    return flow;
}

void FlowTree::load()
{
    const auto stored = loadFlowLayout();
    // Without a stored layout an empty node is read, which gives no rows, and addMissing() then
    // adds every flow.
    readLayout(stored.value_or(XmlNode()));
    addMissing();
    if (!stored && topLevelItemCount() == 1) // a newcomer sees the first flow at once
        setCurrentItem(topLevelItem(0));
    else if (const QList<QTreeWidgetItem *> selected = selectedItems(); !selected.isEmpty()) {
        setCurrentItem(selected.first(), NameColumn, QItemSelectionModel::NoUpdate);
        scrollToItem(selected.first());
    }
}

void FlowTree::readLayout(const XmlNode &layout)
{
    // The rollback restores the value it found, not false. Where such guards are nested, as with
    // addMissing() and refreshRows(), the flag stays set until the outermost one ends.
    const QScopedValueRollback filling(m_isFilling, true);
    clear();
    // Ids that already have a row, so that a flow listed twice in the layout appears once.
    QSet<QString> placed;
    read(layout, invisibleRootItem(), placed);
}

// Flows that have no row yet.
void FlowTree::addMissing()
{
    const QScopedValueRollback filling(m_isFilling, true);
    const QHash<QString, QTreeWidgetItem *> present = flowRows();
    // Closes gaps in the top-level places, keeping the user's order, before further rows are
    // appended.
    numberPlaces(rowsOf(*invisibleRootItem()));
    for (const FlowView *view : m_flows.flows())
        if (!present.contains(view->flowId()))
            append(makeFlow(view->flowId()), invisibleRootItem());
    refresh();
}

void FlowTree::read(const XmlNode &node, QTreeWidgetItem *parent, QSet<QString> &placed)
{
    for (const XmlNode &child : node.children) {
        QTreeWidgetItem *item = nullptr;
        if (isGroupEntry(child)) {
            item = makeGroup(child.attribute(XMLKey::NAME));
            // Appended before it is expanded or selected, because a row outside a tree ignores
            // both.
            append(item, parent);
            item->setData(NameColumn, DescriptionRole, child.attribute(XMLKey::DESCRIPTION));
            read(child, item, placed);
            // A group without this attribute is opened, as only an explicit "no" closes it.
            item->setExpanded(child.attribute(XMLKey::FP_EXPANDED) != XMLValues::NO);
        } else if (m_flows.flow(child.text) && !placed.contains(child.text)) {
            placed.insert(child.text);
            item = makeFlow(child.text);
            append(item, parent);
            setMarker(item, child.attribute(XMLKey::FP_MARKER));
        }
        if (item)
            item->setSelected(child.attribute(XMLKey::FP_SELECTED) == XMLValues::YES);
    }
}

// Each call restarts the timer, so a burst of changes leads to one write, 300 ms after the last of
// them.
void FlowTree::save()
{
    if (!m_isFilling)
        m_saving->start();
}

// Forgets what is up to date, so every row is read again; refreshChanged() reads again only the
// groups and the flows touched since.
void FlowTree::refresh()
{
    m_upToDate.clear();
    refreshRows();
    sortRows();
}

void FlowTree::refreshChanged()
{
    refreshRows();
    if (isSorted())
        sortRows();
}

void FlowTree::refreshRows()
{
    const QScopedValueRollback filling(m_isFilling, true);
    bool hasGroups = false;
    for (int i = 0; i < topLevelItemCount(); ++i) {
        refreshRow(*topLevelItem(i));
        // Looking at the top level is enough, since a nested group always has a top-level group
        // above it.
        hasGroups |= isGroup(topLevelItem(i));
    }
    setRootIsDecorated(hasGroups);
}

ShownState FlowTree::refreshRow(QTreeWidgetItem &row)
{
    const QString id = idOfRow(&row);
    // Only ids of flows get into this set, so a group, whose id is empty, is always worked out
    // again from its rows.
    if (m_upToDate.contains(id))
        return stateOfRow(row);
    const FlowView *view = m_flows.flow(id);
    // A group starts as Undefined and takes the lowest state value among its rows, nested groups
    // included. A flow has no children and keeps the state of its view.
    ShownState shown = view ? view->shownState() : ShownState::Undefined;
    for (int i = 0; i < row.childCount(); ++i)
        shown = std::min(shown, refreshRow(*row.child(i)));
    // The id has not been added to m_upToDate yet, so the row is caught up by the next refresh
    // after editing.
    if (state() == EditingState && &row == currentItem())
        return shown; // a change would undo what is being typed
    if (view) {
        m_upToDate.insert(id);
        row.setText(NameColumn, view->flowName());
        row.setData(NameColumn, DescriptionRole, view->flow()->getHeader().getFieldAsString(XMLKey::DESCRIPTION));
    } else {
        // Groups and reserved rows come here. Only the display changes, so a marker shared by a
        // group's flows is not stored on the group.
        showMarker(&row, markerOf(row));
    }
    showState(row, shown);
    return shown;
}

QHash<QString, QTreeWidgetItem *> FlowTree::flowRows() const
{
    QHash<QString, QTreeWidgetItem *> rows;
    // The iterator takes only a non-const tree, hence the cast; the rows are just read. Reserved
    // rows are included, under their prefixed ids.
    for (QTreeWidgetItemIterator it(const_cast<FlowTree *>(this)); *it; ++it)
        if (!isGroup(*it))
            rows.insert(idOfRow(*it), *it);
    return rows;
}

// Expects an id that is not empty, as an empty one would match the first group.
QTreeWidgetItem *FlowTree::findFlow(const QString &id) const
{
    for (QTreeWidgetItemIterator it(const_cast<FlowTree *>(this)); *it; ++it)
        if (idOfRow(*it) == id)
            return *it;
    return nullptr;
}

void FlowTree::addFlow(const QString &id, FlowMaker maker)
{
    changeRows([&] {
        // The reserved row takes over the new id and so keeps its place and marker. If "a" is
        // awaited and "b" arrives, the row "kept for a" becomes "b".
        if (QTreeWidgetItem *kept = findFlow(keptFor + m_awaited))
            kept->setData(NameColumn, IdRole, id);
        else
            put(makeFlow(id), maker == FlowMaker::ThisDesigner ? placeForNew() : placeAt(nullptr));
    });
}

void FlowTree::changeRows(const std::function<void()> &change)
{
    {
        const QScopedValueRollback filling(m_isFilling, true);
        change();
    }
    // Comes after the inner block because save() does nothing while m_isFilling is set.
    refresh();
    save();
}

void FlowTree::removeFlow(const QString &id)
{
    QTreeWidgetItem *item = findFlow(id);
    // The awaited flow's row stays and is only renamed to a reserved id, which addFlow() looks
    // for.
    if (item && id == m_awaited) {
        // Without this, the change of the id would be reported as itemChanged and taken for a
        // renaming.
        const QSignalBlocker quiet(this);
        item->setData(NameColumn, IdRole, keptFor + id);
        return;
    }
    delete item;
    save();
}

void FlowTree::awaitSuccessor(const QString &id)
{
    // An empty id ends the waiting and clears away what is left of it.
    m_awaited = id;
    if (!id.isEmpty())
        return;
    // The reserved rows whose flows never arrived.
    QList<QTreeWidgetItem *> left;
    // Gathered first and deleted afterwards, so the iterator does not walk over rows that vanish.
    for (QTreeWidgetItemIterator it(this); *it; ++it)
        if (idOfRow(*it).startsWith(keptFor))
            left << *it;
    qDeleteAll(left);
    save();
}

void FlowTree::addGroup()
{
    QTreeWidgetItem *group = makeGroup(tr("New group"));
    changeRows([&] { put(group, placeForNew()); });
    // Naming starts only now, because changeRows() may still move the row when it sorts.
    editAlone(group);
}

void FlowTree::editName(const QString &id)
{
    QTreeWidgetItem *item = findFlow(id);
    if (item)
        editAlone(item);
}

// Whatever key is still down: with Ctrl, the row would only join those that are selected.
void FlowTree::editAlone(QTreeWidgetItem *row)
{
    setCurrentItem(row, NameColumn, QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows);
    editItem(row);
}

// Their flows are about to be deleted, which changes the selection.
void FlowTree::rememberSelectedGroups()
{
    // Persistent indexes follow their rows while others are deleted, and turn invalid when their
    // own row goes.
    m_leaving.clear();
    for (const QTreeWidgetItem *item : selectedItems())
        if (isGroup(item))
            m_leaving << QPersistentModelIndex(indexFromItem(item));
}

// Those that have ended up empty, from the inside out.
void FlowTree::removeRememberedGroups()
{
    const auto isEmpty = [this](const QPersistentModelIndex &group) { return !group.isValid() || !model()->rowCount(group); };
    // Starts from the front after each deletion, since removing an inner group can empty the outer
    // one. If A holds only an empty B, then B goes first and A next. An invalid index gives a null
    // item, whose deletion does nothing.
    for (auto next = m_leaving.begin(); (next = std::find_if(m_leaving.begin(), m_leaving.end(), isEmpty)) != m_leaving.end();) {
        delete itemFromIndex(*next);
        m_leaving.erase(next);
    }
    m_leaving.clear();
    save();
}

void FlowTree::renamed(QTreeWidgetItem *item)
{
    // A group's name exists only in the layout, so saving that is enough. A flow is renamed by the
    // manager, and refresh() then reads the name back from its view.
    if (isGroup(item)) {
        emit groupChanged();
        return save();
    }
    m_flows.renameFlow(idOfRow(item), item->text(NameColumn));
    refresh();
}

std::unique_ptr<PropertyCollection> FlowTree::groupProperties()
{
    // Null unless exactly one top of the selection exists and is a group; isGroup() also rejects
    // the null pointer.
    QTreeWidgetItem *group = selectedTops().size() == 1 ? selectedTops().first() : nullptr;
    if (!isGroup(group))
        return nullptr;
    const QString name = group->text(NameColumn);
    const QString description = group->data(NameColumn, DescriptionRole).toString();
    const QList<GuiLib::PropertyDefinition> fields{{.tag = XMLKey::NAME,
                                                    .name = u"Name"_s,
                                                    .type = XMLValues::EDITORTYPE_STRING,
                                                    .editors = XMLValues::EDITOR_INLINE,
                                                    .toolTip = u"Name of the flow"_s,
                                                    .value = name,
                                                    .editor = XMLValues::EDITOR_INLINE},
                                                   {.tag = XMLKey::DESCRIPTION,
                                                    .name = u"Description"_s,
                                                    .type = XMLValues::EDITORTYPE_STRING,
                                                    .editors = XMLValues::EDITOR_DESCRIPTION,
                                                    .toolTip = u"Description of the flow"_s,
                                                    .value = description,
                                                    .editor = XMLValues::EDITOR_DESCRIPTION}};
    auto properties = std::make_unique<PropertyCollection>(name, fields, std::make_shared<GuiLib::IPropertyParent>());
    connect(properties.get(), &PropertyCollection::propertyChanged, this,
            [this, row = QPersistentModelIndex(indexFromItem(group))](const GuiLib::IProperty *property) {
                if (QTreeWidgetItem *group = itemFromIndex(row))
                    changeGroup(group, property->tag(), property->value());
            });
    return properties;
}

void FlowTree::changeGroup(QTreeWidgetItem *group, const QString &tag, const QString &value)
{
    // Setting the text raises itemChanged, so renamed() announces and saves it. A description
    // takes the other way, where m_isFilling keeps that handler quiet.
    if (tag == XMLKey::NAME)
        return group->setText(NameColumn, value); // as if typed here
    changeRows([&] { group->setData(NameColumn, DescriptionRole, value); });
}

XmlNode FlowTree::selectedRows() const
{
    XmlNode rows = emptyFlowLayout();
    for (const QTreeWidgetItem *item : selectedTops())
        addToLayout(rows, *item, m_flows);
    return rows;
}

void FlowTree::copySelection() const
{
    auto *data = new QMimeData;
    // Two formats: the rows as XML for pasting into this tree, and the names as plain text for
    // other programs. The clipboard takes ownership of the data.
    data->setData(rowsFormat, selectedRows().toXml());
    data->setText(selectedText());
    QGuiApplication::clipboard()->setMimeData(data);
}

bool FlowTree::canPaste() const
{
    const QMimeData *data = QGuiApplication::clipboard()->mimeData();
    return data && data->hasFormat(rowsFormat);
}

// Call only when canPaste() is true, because the clipboard's data may be null. Content that cannot
// be parsed adds nothing.
void FlowTree::paste()
{
    if (const auto rows = XmlNode::parse(QGuiApplication::clipboard()->mimeData()->data(rowsFormat)))
        addCopies(*rows, placeForNew());
}

// Groups are copied at once. Each flow gets a reserved row until its copy arrives.
void FlowTree::addCopies(const XmlNode &rows, Place place)
{
    QStringList ids;
    // The places are reserved before the signal goes out, so that arriving copies find their rows
    // in addFlow().
    changeRows([&] { ids = keepPlaces(rows, place); });
    if (!ids.isEmpty())
        emit copiesWanted(ids);
}

QStringList FlowTree::keepPlaces(const XmlNode &rows, Place place)
{
    QStringList ids;
    for (const XmlNode &entry : rows.children) {
        const bool isGroup = isGroupEntry(entry);
        if (!isGroup && !m_flows.flow(entry.text))
            continue; // deleted since
        QTreeWidgetItem *item = isGroup ? makeGroup(entry.attribute(XMLKey::NAME)) : makeFlow(entry.text);
        put(item, place);
        // The next entry goes below this one, so the copied rows keep their order.
        ++place.row;
        if (isGroup) {
            item->setData(NameColumn, DescriptionRole, entry.attribute(XMLKey::DESCRIPTION));
            // The group's own entries start at row 0 inside it, whatever the place of the group
            // itself.
            ids += keepPlaces(entry, {item, 0});
            item->setExpanded(entry.attribute(XMLKey::FP_EXPANDED) != XMLValues::NO);
        } else {
            // Made with the real id first, which supplies the name, and then turned into a
            // reserved row.
            item->setData(NameColumn, IdRole, keptFor + entry.text);
            setMarker(item, entry.attribute(XMLKey::FP_MARKER));
            ids << entry.text;
        }
    }
    return ids;
}

QStringList FlowTree::selectedFlowIds() const
{
    QStringList ids;
    // A lambda cannot name itself, so it is handed to itself as an argument to go down into nested
    // groups.
    const auto collect = [&](auto &self, const QTreeWidgetItem *item) -> void {
        if (!isGroup(item))
            ids << idOfRow(item);
        for (int i = 0; i < item->childCount(); ++i)
            self(self, item->child(i));
    };
    for (const QTreeWidgetItem *item : selectedItems())
        collect(collect, item);
    // A flow that is selected together with its group has been collected twice.
    ids.removeDuplicates();
    return ids;
}

void FlowTree::selectFlows(const QStringList &ids)
{
    const QStringList before = selectedFlowIds();
    // Leaves the selection alone if it already stands for these flows, so a selected group is not
    // replaced by its single rows.
    if (ids == before)
        return;
    const QHash<QString, QTreeWidgetItem *> rows = flowRows();
    QItemSelection wanted;
    for (const QString &id : ids)
        if (const QTreeWidgetItem *item = rows.value(id))
            wanted.select(indexFromItem(item, NameColumn), indexFromItem(item, MarkerColumn));
    clearSelection();
    selectionModel()->select(wanted, QItemSelectionModel::Select);
    QTreeWidgetItem *first = rows.value(ids.value(0));
    // For an empty list no row is found, as no flow has an empty id, so ids.first() is not
    // reached. If the flow was selected before, the list does not scroll.
    if (!first || before.contains(ids.first()))
        return;
    // Keys act on the current row.
    setCurrentItem(first, NameColumn, QItemSelectionModel::NoUpdate);
    scrollToItem(first);
}

void FlowTree::markSelection(const QString &marker)
{
    changeRows([&] {
        for (QTreeWidgetItem *item : selectedItems())
            setMarker(item, marker);
    });
}

QString FlowTree::selectedText() const
{
    QStringList names;
    for (const QTreeWidgetItem *item : selectedItems())
        names << item->text(NameColumn);
    return names.join(u'\n');
}

void FlowTree::dragEnterEvent(QDragEnterEvent *event)
{
    if (!packagesIn(*event->mimeData()).isEmpty())
        event->acceptProposedAction();
    else if (event->source() == this)
        GroupedTree::dragEnterEvent(event);
    else
        event->ignore(); // rows of other lists would come as groups
}

void FlowTree::dragMoveEvent(QDragMoveEvent *event)
{
    if (!packagesIn(*event->mimeData()).isEmpty())
        event->acceptProposedAction();
    else
        GroupedTree::dragMoveEvent(event);
}

void FlowTree::dropEvent(QDropEvent *event)
{
    const QStringList packages = packagesIn(*event->mimeData());
    if (!packages.isEmpty()) {
        event->acceptProposedAction();
        clearSelection(); // they come to where they were dropped
        if (QTreeWidgetItem *target = itemAt(event->position().toPoint()))
            setCurrentItem(target);
        return emit packagesDropped(packages);
    }
    // The comparison is exact, so Ctrl with Shift goes on to the move below.
    if (event->modifiers() == Qt::ControlModifier) { // copies, where they were dropped
        // Tells the drag that this was a copy; after a move Qt would remove the dragged rows.
        event->setDropAction(Qt::CopyAction);
        event->accept();
        return addCopies(selectedRows(), placeAt(itemAt(event->position().toPoint())));
    }
    // Qt proposes to copy with Ctrl+Shift or Alt, too, which would leave a nameless group.
    event->setDropAction(Qt::MoveAction);
    GroupedTree::dropEvent(event);
    // Has to follow the base class, which moves the rows.
    rememberPlaces();
}

// What was moved stays selected, and no flow leaves the list with a drop elsewhere.
void FlowTree::startDrag(Qt::DropActions actions)
{
    // Remembered before the drag, because the base class returns only after the drop, when the
    // dragged rows may have been replaced.
    const QStringList ids = selectedFlowIds();
    GroupedTree::startDrag(actions);
    if (!ids.isEmpty() && selectedItems().isEmpty())
        selectFlows(ids);
    // A flow whose row went away with a drop outside the tree gets a new one here.
    addMissing();
    save();
}

void FlowTree::focusInEvent(QFocusEvent *event)
{
    // isClickOnName() measures from here, so the click that brings the focus comes too early to
    // start a renaming.
    m_atRest.start();
    GroupedTree::focusInEvent(event);
}

// Where another view leaves less room for the list, the current flow stays in sight.
void FlowTree::resizeEvent(QResizeEvent *event)
{
    // Measured against the old size before the base class lays the rows out anew. Without a
    // current row the rectangle is empty and nothing scrolls.
    const bool wasInSight = QRect({}, event->oldSize()).intersects(visualItemRect(currentItem()));
    GroupedTree::resizeEvent(event);
    if (wasInSight)
        scrollToItem(currentItem());
}

// True when a click hits the name, and was not the one that gave the tree the focus. In a selected group it chooses a flow.
bool FlowTree::isClickOnName(const QModelIndex &index, const QEvent *event) const
{
    if (!event || !event->isSinglePointEvent() || !selectedTops().contains(itemFromIndex(index)) ||
        !m_atRest.hasExpired(QApplication::doubleClickInterval() + renameDelayMilliseconds))
        return false;
    const auto *click = static_cast<const QSinglePointEvent *>(event);
    const QRect row = visualRect(index);
    // Skips a square as high as the row at its left edge: with left 20 and height 24, a click
    // counts from beyond 44.
    return click->modifiers() == Qt::NoModifier && click->position().x() > row.left() + row.height();
}

bool FlowTree::edit(const QModelIndex &index, EditTrigger trigger, QEvent *event)
{
    // A group has no view and may always be renamed; a flow only if its view is editable.
    const FlowView *view = m_flows.flow(idOfRow(itemFromIndex(index)));
    const bool mayRename = selectedTops().size() <= 1 && (!view || view->isEditable());
    // NoEditTriggers opens no editor and only passes the event on, so it is let through. Other
    // triggers fail while several rows are selected, which is why editAlone() selects its row
    // first.
    if (trigger != NoEditTriggers && (!mayRename || (trigger == SelectedClicked && !isClickOnName(index, event))))
        return false;
    return GroupedTree::edit(index, trigger, event);
}

// While the tree has the focus, these keys override the main window's shortcuts.
bool FlowTree::event(QEvent *event)
{
    // Accepting this event makes Qt deliver the key as an ordinary key press, which then reaches
    // keyPressEvent().
    if (event->type() == QEvent::ShortcutOverride) {
        const auto &key = *static_cast<QKeyEvent *>(event);
        if (key.matches(QKeySequence::Copy) || key.matches(QKeySequence::Paste) || key.matches(QKeySequence::SelectAll) ||
            key.key() == Qt::Key_Delete || key.key() == Qt::Key_Backspace)
            event->accept();
    }
    return GroupedTree::event(event);
}

void FlowTree::keyPressEvent(QKeyEvent *event)
{
    if (event->matches(QKeySequence::Copy))
        copySelection();
    else if (event->matches(QKeySequence::Paste) && canPaste())
        paste();
    else if (event->key() == Qt::Key_Delete || event->key() == Qt::Key_Backspace)
        emit deletionWanted();
    else
        GroupedTree::keyPressEvent(event);
}

void FlowTree::mouseDoubleClickEvent(QMouseEvent *event)
{
    const QTreeWidgetItem *item = itemAt(event->pos());
    // DoubleClicked is not among the edit triggers set in the constructor, so the call below opens
    // no editor. Groups are left to the base class.
    if (item && !isGroup(item) && event->button() == Qt::LeftButton) {
        // Cancels the renaming that the first click has scheduled.
        GroupedTree::edit(indexFromItem(item), DoubleClicked, event);
        // Keeps the second click from scheduling one.
        m_atRest.start();
        return emit activated();
    }
    GroupedTree::mouseDoubleClickEvent(event);
}

} // namespace Pictora
