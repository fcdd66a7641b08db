#include "designer/flows/flow_tree.h"

#include "corekit/xml/xml_node.h"
#include "designer/flows/flow_manager.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/tones.h"
#include "env/env_manager.h"

#include <QFile>
#include <QHeaderView>
#include <QMimeData>
#include <QMouseEvent>

using namespace Qt::StringLiterals;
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

void setMarker(QTreeWidgetItem *item, const QString &marker)
{
    item->setData(NameColumn, MarkerRole, marker);
    item->setIcon(MarkerColumn, marker.isEmpty() ? QIcon() : GuiLib::icon(u"markers/"_s + marker));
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

QTreeWidgetItem *FlowTree::makeGroup(const QString &name, QTreeWidgetItem *parent)
{
    auto *group = new QTreeWidgetItem({name});
    group->setFlags(group->flags() | Qt::ItemIsEditable | Qt::ItemIsDropEnabled);
    QFont font = this->font();
    font.setWeight(QFont::DemiBold);
    group->setFont(NameColumn, font);
    (parent ? parent : invisibleRootItem())->addChild(group);
    return group;
}

QTreeWidgetItem *FlowTree::makeFlow(const QString &id, QTreeWidgetItem *parent)
{
    auto *flow = new QTreeWidgetItem({m_flows.flowNameById(id)});
    flow->setData(NameColumn, IdRole, id);
    flow->setFlags((flow->flags() | Qt::ItemIsEditable) & ~Qt::ItemIsDropEnabled);
    (parent ? parent : invisibleRootItem())->addChild(flow);
    return flow;
}

void FlowTree::load()
{
    m_isFilling = true;
    clear();
    QFile file(layoutFile());
    if (file.open(QIODevice::ReadOnly))
        if (const auto layout = XmlNode::parse(file.readAll()))
            read(*layout, nullptr);
    for (const FlowView *view : m_flows.flows())
        if (!findFlow(view->flowId()))
            makeFlow(view->flowId(), nullptr);
    m_isFilling = false;
    refresh();
}

void FlowTree::read(const XmlNode &node, QTreeWidgetItem *parent)
{
    for (const XmlNode &child : node.children) {
        QTreeWidgetItem *item = nullptr;
        if (child.name == "Group"_L1) {
            item = makeGroup(child.attribute(u"Name"_s), parent);
            item->setData(NameColumn, DescriptionRole, child.attribute(u"Description"_s));
            read(child, item);
            item->setExpanded(child.attribute(u"Expanded"_s) != "No"_L1);
        } else if (m_flows.flow(child.text)) {
            item = makeFlow(child.text, parent);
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
    write(layout, invisibleRootItem());
    if (!layout.save(layoutFile()))
        qWarning("The arrangement of the flows cannot be stored");
}

void FlowTree::write(XmlNode &node, const QTreeWidgetItem *parent) const
{
    for (int i = 0; i < parent->childCount(); ++i) {
        const QTreeWidgetItem *item = parent->child(i);
        const FlowView *view = m_flows.flow(idOf(item));
        XmlNode &entry = node.add(isGroup(item) ? u"Group"_s : u"Flow"_s, idOf(item));
        if (isGroup(item))
            entry.setAttribute(u"Name"_s, item->text(NameColumn)).setAttribute(u"Expanded"_s, yesOrNo(item->isExpanded()));
        entry.setAttribute(u"Selected"_s, yesOrNo(item->isSelected()));
        if (isGroup(item)) {
            entry.setAttribute(u"Description"_s, item->data(NameColumn, DescriptionRole).toString());
            write(entry, item);
        } else {
            entry.setAttribute(u"Running"_s, yesOrNo(view && view->state() == "Running"_L1));
            entry.setAttribute(u"Marker"_s, item->data(NameColumn, MarkerRole).toString());
        }
    }
}

void FlowTree::refresh()
{
    m_isFilling = true;
    const auto show = [this](auto &self, QTreeWidgetItem *item) -> QString {
        QString state = u"Undefined"_s;
        if (const FlowView *view = m_flows.flow(idOf(item))) {
            state = view->stateText();
            if (item->text(NameColumn) != view->flowName())
                item->setText(NameColumn, view->flowName());
        }
        for (int i = 0; i < item->childCount(); ++i)
            if (const QString inside = self(self, item->child(i)); stateOrder.indexOf(inside) < stateOrder.indexOf(state))
                state = inside;
        if (item != invisibleRootItem() && item->toolTip(MarkerColumn) != state) {
            item->setIcon(NameColumn, isGroup(item) && !item->childCount() ? GuiLib::icon(u"folder"_s) : stateIcon(state));
            item->setToolTip(MarkerColumn, state);
        }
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

// New things go into the selected group, or beside the selected flow.
QTreeWidgetItem *FlowTree::groupForNew() const
{
    QTreeWidgetItem *item = selectedItems().size() == 1 ? selectedItems().first() : nullptr;
    return !item || isGroup(item) ? item : item->parent();
}

void FlowTree::addFlow(const QString &id)
{
    m_isFilling = true;
    makeFlow(id, groupForNew());
    m_isFilling = false;
    refresh();
    save();
}

void FlowTree::removeFlow(const QString &id)
{
    delete findFlow(id);
    save();
}

void FlowTree::addGroup()
{
    m_isFilling = true;
    QTreeWidgetItem *group = makeGroup(tr("New group"), groupForNew());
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
    if (isGroup(item))
        return save();
    m_flows.renameFlow(idOf(item), name);
    refresh();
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
    QTreeWidget::dropEvent(event);
    save();
}

void FlowTree::mouseDoubleClickEvent(QMouseEvent *event)
{
    const QTreeWidgetItem *item = itemAt(event->pos());
    if (item && !isGroup(item) && event->button() == Qt::LeftButton)
        return emit activated();
    QTreeWidget::mouseDoubleClickEvent(event);
}

} // namespace Pictora
