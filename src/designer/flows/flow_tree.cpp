#include "designer/flows/flow_tree.h"

#include "corekit/xml/xml_node.h"
#include "designer/flows/flow_manager.h"
#include "designer/properties/property.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/tones.h"
#include "env/env_manager.h"

#include <QClipboard>
#include <QFile>
#include <QGuiApplication>
#include <QHeaderView>
#include <QMimeData>
#include <QMouseEvent>

using namespace Qt::StringLiterals;
using GuiLib::PropertyCollection;
using ZECore::XmlNode;

namespace Pictora {

namespace {

enum Column { NameColumn, MarkerColumn };
enum Role { IdRole = Qt::UserRole, MarkerRole, DescriptionRole }; // a group has no id

QString layoutFile()
{
    return ZECore::EnvManager::applicationDataPath() + u"/flowsPaneLayout.xml"_s;
}

QString idOf(const QTreeWidgetItem *item)
{
    return item ? item->data(NameColumn, IdRole).toString() : QString();
}

bool isGroup(const QTreeWidgetItem *item)
{
    return item && idOf(item).isEmpty();
}

QString yesOrNo(bool value)
{
    return value ? u"Yes"_s : u"No"_s;
}

void showMarker(QTreeWidgetItem *item, const QString &marker)
{
    item->setIcon(MarkerColumn, marker.isEmpty() ? QIcon() : GuiLib::icon(u"markers/"_s + marker));
}

void setMarker(QTreeWidgetItem *item, const QString &marker)
{
    item->setData(NameColumn, MarkerRole, marker);
    showMarker(item, marker);
}

QStringList packagesIn(const QMimeData &data)
{
    QStringList paths;
    for (const QUrl &url : data.urls())
        if (url.isLocalFile() && url.path().endsWith(".sflow"_L1, Qt::CaseInsensitive))
            paths << url.toLocalFile();
    return paths;
}

// A group shows the first of these that one of its flows is in.
const QStringList stateOrder{u"Invalid"_s, u"Starting"_s,   u"Running"_s, u"Stopping"_s,
                             u"Locked"_s,  u"CheckedOut"_s, u"Ready"_s,   u"Undefined"_s};

QIcon stateIcon(const QString &state)
{
    const bool isAtRest = state == "CheckedOut"_L1 || state == "Ready"_L1;
    return GuiLib::icon(u"states/"_s + (isAtRest ? u"inactive"_s : state.toLower()));
}

const QString placeOf = u"place of "_s; // before the id of a flow whose successor will come

const QString rowsFormat = u"application/x-flowspanemodeldatalist"_s;

bool isInside(const QTreeWidgetItem *item, const QTreeWidgetItem *group)
{
    while (item && item != group)
        item = item->parent();
    return item;
}

void selectContent(const QTreeWidgetItem &item, bool selected)
{
    for (int i = 0; i < item.childCount(); ++i) {
        item.child(i)->setSelected(selected);
        selectContent(*item.child(i), selected);
    }
}

// Of a group: the one that all its flows have.
QString markerOf(const QTreeWidgetItem &item)
{
    if (!isGroup(&item) || !item.childCount())
        return item.data(NameColumn, MarkerRole).toString();
    const QString first = markerOf(*item.child(0));
    for (int i = 1; i < item.childCount(); ++i)
        if (markerOf(*item.child(i)) != first)
            return {};
    return first;
}

QString tipFor(const QString &name, const QString &state, const QString &description)
{
    const QString more =
        description.isEmpty() ? QString() : u"<br><br>"_s + description.toHtmlEscaped().replace(u'\n', u"<br>"_s);
    return u"<b>%1</b> <i>(%2)</i>%3"_s.arg(name.toHtmlEscaped(), state, more);
}

} // namespace

FlowTree::FlowTree(FlowManager &flows, QWidget *parent) : QTreeWidget(parent), m_flows(flows)
{
    setObjectName(u"flowTree"_s);
    setFrameShape(NoFrame);
    setColumnCount(2);
    header()->hide();
    header()->setMinimumSectionSize(GuiLib::space(5));
    header()->setStretchLastSection(false);
    header()->setSectionResizeMode(NameColumn, QHeaderView::Stretch);
    header()->resizeSection(MarkerColumn, GuiLib::space(7));
    setSelectionMode(ExtendedSelection);
    setEditTriggers(SelectedClicked | EditKeyPressed);
    setDragDropMode(DragDrop);
    setDefaultDropAction(Qt::MoveAction);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    connect(this, &QTreeWidget::itemChanged, this, [this](QTreeWidgetItem *item, int column) {
        if (!m_isFilling && column == NameColumn)
            renamed(item);
    });
    for (const auto signal : {&QTreeWidget::itemExpanded, &QTreeWidget::itemCollapsed})
        connect(this, signal, this, &FlowTree::save);
}

QTreeWidgetItem *FlowTree::makeGroup(const QString &name) const
{
    auto *group = new QTreeWidgetItem({name});
    group->setFlags(group->flags() | Qt::ItemIsEditable | Qt::ItemIsDropEnabled);
    QFont font = this->font();
    font.setWeight(QFont::DemiBold);
    group->setFont(NameColumn, font);
    return group;
}

QTreeWidgetItem *FlowTree::makeFlow(const QString &id) const
{
    auto *flow = new QTreeWidgetItem({m_flows.flowNameById(id)});
    flow->setData(NameColumn, IdRole, id);
    flow->setFlags((flow->flags() | Qt::ItemIsEditable) & ~Qt::ItemIsDropEnabled);
    return flow;
}

void FlowTree::load()
{
    m_isFilling = true;
    clear();
    QFile file(layoutFile());
    if (file.open(QIODevice::ReadOnly))
        if (const auto layout = XmlNode::parse(file.readAll()))
            read(*layout, invisibleRootItem());
    for (const FlowView *view : m_flows.flows())
        if (!findFlow(view->flowId()))
            addTopLevelItem(makeFlow(view->flowId()));
    m_isFilling = false;
    refresh();
}

void FlowTree::read(const XmlNode &node, QTreeWidgetItem *parent)
{
    for (const XmlNode &child : node.children) {
        QTreeWidgetItem *item = nullptr;
        if (child.name == "Group"_L1) {
            item = makeGroup(child.attribute(u"Name"_s));
            parent->addChild(item);
            item->setData(NameColumn, DescriptionRole, child.attribute(u"Description"_s));
            read(child, item);
            item->setExpanded(child.attribute(u"Expanded"_s) != "No"_L1);
        } else if (m_flows.flow(child.text)) {
            item = makeFlow(child.text);
            parent->addChild(item);
            setMarker(item, child.attribute(u"Marker"_s));
        }
        if (item)
            item->setSelected(child.attribute(u"Selected"_s) == "Yes"_L1);
    }
}

void FlowTree::save() const
{
    if (m_isFilling)
        return;
    XmlNode layout{u"FlowsPaneLayout"_s};
    for (int i = 0; i < topLevelItemCount(); ++i)
        write(layout, topLevelItem(i));
    if (!layout.save(layoutFile()))
        qWarning("The arrangement of the flows cannot be stored");
}

void FlowTree::write(XmlNode &node, const QTreeWidgetItem *item) const
{
    const FlowView *view = m_flows.flow(idOf(item));
    XmlNode &entry = node.add(isGroup(item) ? u"Group"_s : u"Flow"_s, idOf(item));
    if (isGroup(item))
        entry.setAttribute(u"Name"_s, item->text(NameColumn)).setAttribute(u"Expanded"_s, yesOrNo(item->isExpanded()));
    entry.setAttribute(u"Selected"_s, yesOrNo(item->isSelected()));
    if (isGroup(item)) {
        entry.setAttribute(u"Description"_s, item->data(NameColumn, DescriptionRole).toString());
        for (int i = 0; i < item->childCount(); ++i)
            write(entry, item->child(i));
    } else {
        entry.setAttribute(u"Running"_s, yesOrNo(view && view->state() == "Running"_L1));
        entry.setAttribute(u"Marker"_s, item->data(NameColumn, MarkerRole).toString());
    }
}

void FlowTree::refresh()
{
    m_isFilling = true;
    const auto show = [this](auto &self, QTreeWidgetItem *item) -> QString {
        const bool isNamed = this->state() == EditingState && item == currentItem(); // a change would undo what is being typed
        QString state = u"Undefined"_s, description = item->data(NameColumn, DescriptionRole).toString();
        if (const FlowView *view = m_flows.flow(idOf(item))) {
            state = view->stateText();
            description = view->flow()->getHeader().getFieldAsString(u"Description"_s);
            if (!isNamed && item->text(NameColumn) != view->flowName())
                item->setText(NameColumn, view->flowName());
        }
        for (int i = 0; i < item->childCount(); ++i)
            if (const QString inside = self(self, item->child(i)); stateOrder.indexOf(inside) < stateOrder.indexOf(state))
                state = inside;
        if (item == invisibleRootItem() || isNamed)
            return state;
        if (const QString tip = tipFor(item->text(NameColumn), state, description); item->toolTip(NameColumn) != tip) {
            item->setIcon(NameColumn, isGroup(item) && !item->childCount() ? GuiLib::icon(u"folder"_s) : stateIcon(state));
            item->setToolTip(NameColumn, tip);
        }
        if (isGroup(item))
            showMarker(item, markerOf(*item));
        return state;
    };
    show(show, invisibleRootItem());
    m_isFilling = false;
}

QTreeWidgetItem *FlowTree::findFlow(const QString &id) const
{
    for (QTreeWidgetItemIterator it(const_cast<FlowTree *>(this)); *it; ++it)
        if (idOf(*it) == id)
            return *it;
    return nullptr;
}

// New things go into the selected group, or behind the selected flow.
std::pair<QTreeWidgetItem *, int> FlowTree::placeForNew() const
{
    QTreeWidgetItem *root = invisibleRootItem(), *item = selectedTops().size() == 1 ? selectedTops().first() : nullptr;
    if (!item || isGroup(item))
        return {item ? item : root, item ? item->childCount() : root->childCount()};
    QTreeWidgetItem *group = item->parent() ? item->parent() : root;
    return {group, group->indexOfChild(item) + 1};
}

void FlowTree::addFlow(const QString &id)
{
    m_isFilling = true;
    if (QTreeWidgetItem *place = findFlow(placeOf + m_awaited)) {
        place->setData(NameColumn, IdRole, id);
    } else {
        const auto [group, row] = placeForNew();
        group->insertChild(row, makeFlow(id));
    }
    m_isFilling = false;
    refresh();
    save();
}

void FlowTree::removeFlow(const QString &id)
{
    QTreeWidgetItem *item = findFlow(id);
    if (item && id == m_awaited) {
        const QSignalBlocker quiet(this);
        item->setData(NameColumn, IdRole, placeOf + id);
        return;
    }
    delete item;
    save();
}

void FlowTree::awaitSuccessor(const QString &id)
{
    m_awaited = id;
    if (!id.isEmpty())
        return;
    QList<QTreeWidgetItem *> left; // nobody came
    for (QTreeWidgetItemIterator it(this); *it; ++it)
        if (idOf(*it).startsWith(placeOf))
            left << *it;
    qDeleteAll(left);
    save();
}

void FlowTree::addGroup()
{
    m_isFilling = true;
    const auto [parent, row] = placeForNew();
    QTreeWidgetItem *group = makeGroup(tr("New group"));
    parent->insertChild(row, group);
    m_isFilling = false;
    refresh();
    setCurrentItem(group);
    editItem(group);
    save();
}

void FlowTree::editName(const QString &id)
{
    QTreeWidgetItem *item = findFlow(id);
    if (!item)
        return;
    setCurrentItem(item);
    editItem(item);
}

void FlowTree::removeSelectedGroups()
{
    for (QTreeWidgetItem *item : selectedItems())
        if (isGroup(item) && !item->childCount())
            delete item;
    save();
}

void FlowTree::renamed(QTreeWidgetItem *item)
{
    const QString name = item->text(NameColumn).trimmed();
    if (isGroup(item)) {
        emit groupChanged();
        return save();
    }
    m_flows.renameFlow(idOf(item), name);
    refresh();
}

std::unique_ptr<PropertyCollection> FlowTree::groupProperties()
{
    QTreeWidgetItem *group = selectedTops().size() == 1 ? selectedTops().first() : nullptr;
    if (!isGroup(group))
        return nullptr;
    const QString name = group->text(NameColumn), description = group->data(NameColumn, DescriptionRole).toString();
    auto properties = std::make_unique<PropertyCollection>(
        name,
        QList<GuiLib::PropertyDefinition>{
            {u"Name"_s, u"Name"_s, u"string"_s, u"inline"_s, u"Name of the flow"_s, name, u"inline"_s},
            {u"Description"_s, u"Description"_s, u"string"_s, u"description"_s, u"Description of the flow"_s, description,
             u"description"_s},
        },
        std::make_shared<GuiLib::IPropertyParent>());
    connect(properties.get(), &PropertyCollection::propertyChanged, this,
            [this, row = QPersistentModelIndex(indexFromItem(group))](const GuiLib::IProperty *property) {
                if (QTreeWidgetItem *group = itemFromIndex(row))
                    changeGroup(group, property->tag(), property->value());
            });
    return properties;
}

void FlowTree::changeGroup(QTreeWidgetItem *group, const QString &tag, const QString &value)
{
    if (tag == "Name"_L1)
        return group->setText(NameColumn, value); // as if typed here
    m_isFilling = true;
    group->setData(NameColumn, DescriptionRole, value);
    m_isFilling = false;
    refresh();
    save();
}

QList<QTreeWidgetItem *> FlowTree::selectedTops() const
{
    QList<QTreeWidgetItem *> tops = selectedItems();
    const QSet<QTreeWidgetItem *> selected(tops.begin(), tops.end()); // while it changes, isSelected tells the old state
    tops.removeIf([&](const QTreeWidgetItem *item) { return selected.contains(item->parent()); });
    return tops;
}

void FlowTree::selectionChanged(const QItemSelection &selected, const QItemSelection &deselected)
{
    if (!m_isFilling && !std::exchange(m_isSelecting, true)) {
        keepGroupsWhole(selected, deselected);
        m_isSelecting = false;
    }
    QTreeWidget::selectionChanged(selected, deselected);
}

// A group is selected with all that is in it. One that loses a part is no longer whole; a click on a row in it leaves that row.
void FlowTree::keepGroupsWhole(const QItemSelection &selected, const QItemSelection &deselected)
{
    const auto itemsOf = [this](const QItemSelection &selection) {
        QList<QTreeWidgetItem *> items;
        for (const QModelIndex &index : selection.indexes())
            if (index.column() == NameColumn)
                items << itemFromIndex(index);
        return items;
    };
    QList<QTreeWidgetItem *> added = itemsOf(selected), gone = itemsOf(deselected);
    const QList<QTreeWidgetItem *> left = selectedTops();
    if (added.isEmpty() && left.size() == 1 && gone.contains(left.first()->parent()))
        added = left;
    gone.removeIf([&](const QTreeWidgetItem *item) {
        return std::any_of(added.begin(), added.end(), [&](const QTreeWidgetItem *other) { return isInside(other, item); });
    });
    for (const QTreeWidgetItem *item : gone) {
        selectContent(*item, false);
        for (QTreeWidgetItem *group = item->parent(); group; group = group->parent())
            group->setSelected(false);
    }
    for (const QTreeWidgetItem *item : added)
        selectContent(*item, true);
}

XmlNode FlowTree::selectedRows() const
{
    XmlNode rows{u"FlowsPaneLayout"_s};
    for (const QTreeWidgetItem *item : selectedTops())
        write(rows, item);
    return rows;
}

void FlowTree::copySelection() const
{
    auto *data = new QMimeData;
    data->setData(rowsFormat, selectedRows().toXml());
    data->setText(selectedText());
    QGuiApplication::clipboard()->setMimeData(data);
}

bool FlowTree::canPaste() const
{
    const QMimeData *data = QGuiApplication::clipboard()->mimeData();
    return data && data->hasFormat(rowsFormat);
}

void FlowTree::paste()
{
    if (const auto rows = XmlNode::parse(QGuiApplication::clipboard()->mimeData()->data(rowsFormat)))
        addCopies(*rows);
}

// Groups are there at once; each flow's place is kept until its copy comes.
void FlowTree::addCopies(const XmlNode &rows)
{
    m_isFilling = true;
    const auto [parent, row] = placeForNew();
    const QStringList ids = keepPlaces(rows, parent, row);
    m_isFilling = false;
    refresh();
    save();
    if (!ids.isEmpty())
        emit copiesWanted(ids);
}

QStringList FlowTree::keepPlaces(const XmlNode &rows, QTreeWidgetItem *parent, int row) const
{
    QStringList ids;
    for (const XmlNode &entry : rows.children) {
        const bool isGroup = entry.name == "Group"_L1;
        if (!isGroup && !m_flows.flow(entry.text))
            continue; // deleted since
        QTreeWidgetItem *item = isGroup ? makeGroup(entry.attribute(u"Name"_s)) : makeFlow(entry.text);
        parent->insertChild(row++, item);
        if (isGroup) {
            item->setData(NameColumn, DescriptionRole, entry.attribute(u"Description"_s));
            ids += keepPlaces(entry, item, 0);
            item->setExpanded(entry.attribute(u"Expanded"_s) != "No"_L1);
        } else {
            item->setData(NameColumn, IdRole, placeOf + entry.text);
            setMarker(item, entry.attribute(u"Marker"_s));
            ids << entry.text;
        }
    }
    return ids;
}

QStringList FlowTree::selectedFlowIds() const
{
    QStringList ids;
    const auto collect = [&](auto &self, const QTreeWidgetItem *item) -> void {
        if (!isGroup(item) && !ids.contains(idOf(item)))
            ids << idOf(item);
        for (int i = 0; i < item->childCount(); ++i)
            self(self, item->child(i));
    };
    for (const QTreeWidgetItem *item : selectedItems())
        collect(collect, item);
    return ids;
}

void FlowTree::selectFlows(const QStringList &ids)
{
    if (ids == selectedFlowIds())
        return;
    clearSelection();
    for (const QString &id : ids)
        if (QTreeWidgetItem *item = findFlow(id)) {
            item->setSelected(true);
            scrollToItem(item);
        }
}

void FlowTree::markSelection(const QString &marker)
{
    m_isFilling = true;
    for (QTreeWidgetItem *item : selectedItems())
        setMarker(item, marker);
    m_isFilling = false;
    refresh();
    save();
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
    else
        QTreeWidget::dragEnterEvent(event);
}

void FlowTree::dragMoveEvent(QDragMoveEvent *event)
{
    if (!packagesIn(*event->mimeData()).isEmpty())
        event->acceptProposedAction();
    else
        QTreeWidget::dragMoveEvent(event);
}

void FlowTree::dropEvent(QDropEvent *event)
{
    const QStringList packages = packagesIn(*event->mimeData());
    if (!packages.isEmpty()) {
        event->acceptProposedAction();
        return emit packagesDropped(packages);
    }
    if (event->source() == this && event->modifiers() == Qt::ControlModifier) { // copies, where they were dropped
        const XmlNode rows = selectedRows();
        event->setDropAction(Qt::CopyAction);
        event->accept();
        if (QTreeWidgetItem *target = itemAt(event->position().toPoint()))
            setCurrentItem(target);
        return addCopies(rows);
    }
    QTreeWidget::dropEvent(event);
    refresh();
    save();
}

// What was moved stays selected.
void FlowTree::startDrag(Qt::DropActions actions)
{
    const QStringList ids = selectedFlowIds();
    QTreeWidget::startDrag(actions);
    if (!ids.isEmpty() && selectedItems().isEmpty())
        selectFlows(ids);
    refresh();
    save();
}

// A click renames only the one row that is selected.
bool FlowTree::edit(const QModelIndex &index, EditTrigger trigger, QEvent *event)
{
    const bool isClick = trigger == SelectedClicked;
    if (isClick && (selectedItems().size() > 1 ||
                    (event && event->isInputEvent() && static_cast<QInputEvent *>(event)->modifiers() != Qt::NoModifier)))
        return false;
    return QTreeWidget::edit(index, trigger, event);
}

// These keys are ours while the keyboard is here.
bool FlowTree::event(QEvent *event)
{
    if (event->type() == QEvent::ShortcutOverride) {
        const auto &key = *static_cast<QKeyEvent *>(event);
        if (key.matches(QKeySequence::Copy) || key.matches(QKeySequence::Paste) || key.matches(QKeySequence::SelectAll) ||
            key.key() == Qt::Key_Delete || key.key() == Qt::Key_Backspace)
            event->accept();
    }
    return QTreeWidget::event(event);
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
        QTreeWidget::keyPressEvent(event);
}

void FlowTree::mouseDoubleClickEvent(QMouseEvent *event)
{
    const QTreeWidgetItem *item = itemAt(event->pos());
    if (item && !isGroup(item) && event->button() == Qt::LeftButton)
        return emit activated();
    QTreeWidget::mouseDoubleClickEvent(event);
}

} // namespace Pictora
