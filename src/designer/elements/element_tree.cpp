/*
 * Shows element types as a tree of groups or as a flat list, and edits the favourites and two
 * display options. Element rows hold their type id and headings the untranslated group name as
 * item data, and the handlers go by these. Favourites and options live in the designer settings: a
 * command or a drop writes the setting and emits settingsChanged, and the listener has to call
 * showGroups or showList to rebuild the rows. A drag carries the type id as mime data, which
 * dropEvent reads back to add, move or remove a favourite.
 */
#include "designer/elements/element_tree.h"

#include "designer/elements/application_commands.h"
#include "designer/elements/drag_formats.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/languages.h"
#include "designer/widgets/tones.h"
#include "env/xml_values.h"

#include <QContextMenuEvent>
#include <QDrag>
#include <QHeaderView>
#include <QMenu>
#include <QMimeData>
#include <QPainter>
#include <QUrl>

using namespace Qt::StringLiterals;
using ZECore::XMLValues;

namespace Pictora {

namespace {

constexpr QSize largePicture(32, 32);
constexpr QSize smallPicture(20, 20);

const QString favouritesKey = u"ElementsPane/Favorites"_s;
const QString largeKey = u"UserInterface/LargeIconsInElementsPane"_s;
const QString hideKey = u"UserInterface/HideUnavailableConfigurators"_s;
const QString favouritesGroup = u"Favorites"_s;
// Element rows have typeRole and headings have groupRole. The placeholder among the favourites has
// neither, so idOf gives an empty id for it as for a heading.
constexpr int typeRole = Qt::UserRole;
constexpr int groupRole = Qt::UserRole + 1;

// Any value other than "yes", in whatever case, counts as off, an empty one too.
bool isSet(const QString &key)
{
    return GuiLib::readDesignerSetting(key).toString().compare("yes"_L1, Qt::CaseInsensitive) == 0;
}

// Ids that the server has not declared today stay in the setting.
QStringList favourites()
{
    return GuiLib::readDesignerSetting(favouritesKey).toString().split(u';', Qt::SkipEmptyParts);
}

void keepFavourites(const QStringList &ids)
{
    GuiLib::writeDesignerSetting(favouritesKey, ids.join(u';'));
}

QString idOf(const QTreeWidgetItem *item)
{
    return item ? item->data(0, typeRole).toString() : QString();
}

// True for the heading, the rows below it and the placeholder, so that a drop on any of them
// counts. A row of the flat list has no parent and no group name, and gives false, as does null.
bool isFavouriteRow(const QTreeWidgetItem *item)
{
    const QTreeWidgetItem *group = item && item->parent() ? item->parent() : item;
    return group && group->data(0, groupRole) == favouritesGroup;
}

} // namespace

// A favourite is listed twice, among the favourites in the stored order and again in its own
// group. A group whose types are all hidden stays in the result with an empty list.
QList<ElementGroup> shownElements(const ElementCatalogue &catalogue)
{
    const bool hides = isSet(hideKey);
    QList<ElementGroup> groups{{favouritesGroup, {}}};
    for (const QString &id : favourites())
        if (const ElementType *type = catalogue.find(id); type && (type->available || !hides))
            groups.first().types << *type;
    for (const QString &name : catalogue.groups()) {
        groups << ElementGroup{name, catalogue.elements()};
        groups.last().types.removeIf([&](const ElementType &type) { return type.group != name || (hides && !type.available); });
    }
    return groups;
}

ElementTree::ElementTree(ElementCatalogue &catalogue, ApplicationCommands &applications, QWidget *parent)
    : QTreeWidget(parent), m_catalogue(catalogue), m_applications(applications)
{
    setObjectName(u"elementTree"_s);
    setFrameShape(NoFrame);
    header()->hide();
    setIndentation(GuiLib::space(3));
    setUniformRowHeights(false);
    setDragEnabled(true);
    setAcceptDrops(true);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // A click already toggles a group, so the view must not toggle it on a double click as well.
    setExpandsOnDoubleClick(false);
    connect(this, &QTreeWidget::itemActivated, this, [this](const QTreeWidgetItem *item) {
        if (!idOf(item).isEmpty())
            emit elementChosen(idOf(item));
    });
    connect(this, &QTreeWidget::itemClicked, this, [](QTreeWidgetItem *item) {
        if (item->childCount())
            item->setExpanded(!item->isExpanded());
    });
    // Remembered by name, because the items are deleted at the next rebuild.
    connect(this, &QTreeWidget::itemCollapsed, this,
            [this](const QTreeWidgetItem *item) { m_collapsed << item->data(0, groupRole).toString(); });
    connect(this, &QTreeWidget::itemExpanded, this,
            [this](const QTreeWidgetItem *item) { m_collapsed.removeAll(item->data(0, groupRole).toString()); });
}

QTreeWidgetItem *ElementTree::addGroup(const QString &name)
{
    // The title is translated, while the data keeps the name as it is, so comparisons and the
    // collapsed state do not depend on the language.
    auto *group = new QTreeWidgetItem(this, {GuiLib::translateWithContext("ElementName", name)});
    group->setData(0, groupRole, name);
    // A heading can take a drop, but it can't be selected or dragged.
    group->setFlags(Qt::ItemIsEnabled | Qt::ItemIsDropEnabled);
    QFont font = this->font();
    font.setWeight(QFont::DemiBold);
    group->setFont(0, font);
    group->setSizeHint(0, {0, GuiLib::space(7)});
    return group;
}

// An available type that is not being searched for keeps its icon unchanged. Otherwise the icon is
// drawn into a pixmap of the current icon size, greyed when unavailable, with a magnifier on top
// during a search.
QIcon ElementTree::pictureFor(const ElementType &type) const
{
    if (type.available && !type.isSearched)
        return type.picture();
    QPixmap picture = type.picture().pixmap(iconSize(), devicePixelRatio(), type.available ? QIcon::Normal : QIcon::Disabled);
    if (type.isSearched) {
        // On a disc, because the pictures have all colours.
        const QSize size = iconSize() * 2 / 3;
        // Puts the mark into the lower right corner. With 32 pixel icons it is 21 wide and starts
        // at 11, with 20 pixel icons it is 13 wide and starts at 7.
        const QRect mark(QPoint(iconSize().width() - size.width(), iconSize().height() - size.height()), size);
        QPainter painter(&picture);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(Qt::NoPen);
        painter.setBrush(palette().base());
        painter.drawEllipse(mark);
        painter.drawPixmap(mark.topLeft(), GuiLib::icon(u"search"_s).pixmap(size, devicePixelRatio()));
    }
    return picture;
}

void ElementTree::addRow(QTreeWidgetItem *group, const ElementType &type)
{
    // Needed for the flat list; shownElements has already left out the hidden types for the
    // groups.
    if (!type.available && isSet(hideKey))
        return;
    auto *row = group ? new QTreeWidgetItem(group) : new QTreeWidgetItem(this);
    row->setText(0, type.shownName());
    row->setIcon(0, pictureFor(type));
    // The span makes Qt treat the tip as rich text, which wraps long descriptions. Escaping keeps
    // characters such as "<" in them from being read as markup.
    row->setToolTip(0, u"<span>"_s + GuiLib::translateWithContext("ElementTooltip", type.description).toHtmlEscaped() +
                           u"</span>"_s);
    row->setData(0, typeRole, type.id);
    row->setSizeHint(0, {0, iconSize().height() + GuiLib::space(2)});
    if (!type.available)
        row->setForeground(0, palette().color(QPalette::Disabled, QPalette::Text));
}

void ElementTree::showGroups()
{
    const QStringList collapsed = m_collapsed;
    clear();
    // Must come before the rows are added, because addRow takes the row height and the marked
    // pictures from the icon size.
    setIconSize(isSet(largeKey) ? largePicture : smallPicture);
    setRootIsDecorated(true);
    for (const auto &[name, types] : shownElements(m_catalogue)) {
        QTreeWidgetItem *group = addGroup(name);
        for (const ElementType &type : types)
            addRow(group, type);
        // This row invites the first drop, and as a child it also keeps the empty favourites from
        // being hidden below.
        if (types.isEmpty() && name == favouritesGroup)
            (new QTreeWidgetItem(group, {tr("Drag elements here")}))->setFlags(Qt::NoItemFlags);
        group->setHidden(!group->childCount());
    }
    // Expanding a group runs the handler that edits m_collapsed, so the loop reads the copy, which
    // is put back afterwards.
    for (int i = 0; i < topLevelItemCount(); ++i)
        topLevelItem(i)->setExpanded(!collapsed.contains(topLevelItem(i)->data(0, groupRole).toString()));
    m_collapsed = collapsed;
}

void ElementTree::showList(const QList<ElementType> &types)
{
    clear();
    setRootIsDecorated(false);
    for (const ElementType &type : types)
        addRow(nullptr, type);
}

// The first element row is the fallback, and the first one with all the words replaces it and ends
// the search. For "zip" with the rows Copy and Unzip, Copy is kept at first and Unzip is selected.
// Without words the first row matches at once.
QString ElementTree::selectFirstElement(const QStringList &words)
{
    QTreeWidgetItem *best = nullptr;
    for (QTreeWidgetItemIterator row(this); *row; ++row) {
        if (idOf(*row).isEmpty())
            continue;
        const QString name = (*row)->text(0);
        const bool hasAll =
            std::ranges::all_of(words, [&](const QString &word) { return name.contains(word, Qt::CaseInsensitive); });
        if (!best || hasAll)
            best = *row;
        if (hasAll)
            break;
    }
    if (best)
        setCurrentItem(best);
    return idOf(best);
}

// Null for a heading, the placeholder or an empty selection, and then startDrag begins no drag.
// Rows of the flat list have no parent, so their data names no group.
QMimeData *ElementTree::mimeData(const QList<QTreeWidgetItem *> &items) const
{
    const QTreeWidgetItem *item = items.value(0);
    if (idOf(item).isEmpty())
        return nullptr;
    auto *data = new QMimeData;
    data->setData(formats::elementType, idOf(item).toUtf8());
    if (item->parent())
        data->setData(formats::elementGroup, item->parent()->text(0).toUtf8());
    return data;
}

// Replaces the drag of the base class, which would remove the selected rows itself after a move.
// Here rows change only when the tree is rebuilt from the settings.
void ElementTree::startDrag(Qt::DropActions)
{
    QMimeData *data = mimeData(selectedItems());
    if (!data)
        return;
    auto *drag = new QDrag(this);
    drag->setMimeData(data);
    const ElementType *type = m_catalogue.find(idOf(currentItem()));
    drag->setPixmap(type ? type->picture().pixmap(largePicture, devicePixelRatio()) : QPixmap());
    drag->setHotSpot({largePicture.width() / 2, largePicture.height() / 2});
    drag->exec(Qt::CopyAction | Qt::MoveAction, Qt::CopyAction);
}

void ElementTree::dragEnterEvent(QDragEnterEvent *event)
{
    event->setAccepted(event->mimeData()->hasFormat(formats::elementType));
}

// An element from anywhere may go onto the favourites. One dragged out of the favourites of this
// tree may be dropped on any place in it, since leaving them means removal.
void ElementTree::dragMoveEvent(QDragMoveEvent *event)
{
    const bool toFavourites = isFavouriteRow(itemAt(event->position().toPoint()));
    const bool fromFavourites = event->source() == this && isFavouriteRow(currentItem());
    event->setAccepted(toFavourites || fromFavourites);
}

// Into the favourites, to another place among them, or out of them.
void ElementTree::dropEvent(QDropEvent *event)
{
    const QString id = QString::fromUtf8(event->mimeData()->data(formats::elementType));
    const QTreeWidgetItem *target = itemAt(event->position().toPoint());
    event->accept();
    if (idOf(target) == id && isFavouriteRow(target))
        return; // dropped on itself
    // Removing the id first avoids a duplicate and makes the index below fit the shortened list.
    // With A;B;C, dropping A on C leaves B;C and inserts at 2, giving B;C;A. The heading and the
    // placeholder have no id, so indexOf gives -1 and the element goes to the front. A target
    // outside the favourites just removes it.
    QStringList ids = favourites();
    ids.removeAll(id);
    if (isFavouriteRow(target))
        ids.insert(ids.indexOf(idOf(target)) + 1, id);
    keepFavourites(ids);
    // Queued, because the listener rebuilds the tree and would delete its items while the drop is
    // still being handled.
    QMetaObject::invokeMethod(this, &ElementTree::settingsChanged, Qt::QueuedConnection);
}

void ElementTree::toggleSetting(const QString &key)
{
    GuiLib::writeDesignerSetting(key, isSet(key) ? XMLValues::NO : XMLValues::YES);
    emit settingsChanged();
}

void ElementTree::contextMenuEvent(QContextMenuEvent *event)
{
    auto *menu = new QMenu(this);
    menu->setObjectName(u"elementsMenu"_s);
    // popup returns at once, so the menu has to delete itself when it closes. The actions
    // therefore capture copies, not the item or the type pointer.
    menu->setAttribute(Qt::WA_DeleteOnClose);
    const QString id = idOf(itemAt(event->pos()));
    const ElementType *type = m_catalogue.find(id);
    const bool hasApplication = type && type->hasApplication();
    if (const QUrl page = hasApplication ? ApplicationCommands::infoPage(*type) : QUrl(); !page.isEmpty()) {
        menu->addAction(GuiLib::icon(u"info"_s), tr("Info on third-party application..."), this,
                        [page] { ApplicationCommands::showInfo(page); });
        menu->addSeparator();
    }
    if (!id.isEmpty())
        addFavouriteCommands(*menu, id);
    menu->addAction(tr("Collapse all categories"), this, &QTreeWidget::collapseAll);
    menu->addAction(tr("Expand all categories"), this, &QTreeWidget::expandAll);
    menu->addSeparator();
    menu->addAction(isSet(largeKey) ? tr("Show as small icons") : tr("Show as large icons"), this,
                    [this] { toggleSetting(largeKey); });
    menu->addAction(isSet(hideKey) ? tr("Show unavailable configurators") : tr("Hide unavailable configurators"), this,
                    [this] { toggleSetting(hideKey); });
    if (hasApplication)
        addApplicationCommands(*menu, *type);
    menu->popup(event->globalPos());
}

// Each command carries the complete list that it will store, worked out while the menu is built.
// For B in A;B;C, removing stores A;C, moving up B;A;C and moving down A;C;B. The first favourite
// gets no "Move up" and the last no "Move down".
void ElementTree::addFavouriteCommands(QMenu &menu, const QString &id)
{
    const QStringList ids = favourites();
    const qsizetype place = ids.indexOf(id);
    const auto offer = [&](const char *icon, const QString &text, const QStringList &changed) {
        menu.addAction(GuiLib::icon(QLatin1StringView(icon)), text, this, [this, changed] {
            keepFavourites(changed);
            emit settingsChanged();
        });
    };
    const auto moved = [&](qsizetype to) {
        QStringList changed = ids;
        changed.move(place, to);
        return changed;
    };
    if (place < 0) {
        offer("star", tr("Add to favorites"), ids + QStringList(id));
    } else {
        QStringList without = ids;
        without.removeAt(place);
        offer("star-filled", tr("Remove from favorites"), without);
        if (place > 0)
            offer("chevron-up", tr("Move up"), moved(place - 1));
        if (place + 1 < ids.size())
            offer("chevron-down", tr("Move down"), moved(place + 1));
    }
    menu.addSeparator();
}

void ElementTree::addApplicationCommands(QMenu &menu, const ElementType &type)
{
    menu.addSeparator();
    // Copied for the actions, because the type belongs to the catalogue, whose list may change
    // while the menu is open.
    const QString id = type.id;
    if (type.settable) {
        QAction *open = menu.addAction(tr("Open application folder"), this, [this, id] { m_applications.openFolder(id); });
        // Needs a found application with a path such as "/opt/tool"; one that starts with "/:" or
        // without a slash leaves the command disabled.
        open->setEnabled(type.available && type.applicationPath.startsWith(u'/') && !type.applicationPath.startsWith("/:"_L1));
        menu.addAction(tr("Set path to application..."), this, [this, id] { m_applications.choosePath(id); });
    }
    if (!type.searchable)
        return;
    menu.addAction(GuiLib::icon(u"search"_s), tr("Search for application"), this, [this, id] { m_applications.search({id}); });
    menu.addAction(tr("Search for all applications"), this, [this] {
        // Collected at the click, so the list reflects the catalogue at that moment.
        QStringList ids;
        for (const ElementType &other : m_catalogue.elements())
            if (other.searchable)
                ids << other.id;
        m_applications.search(ids);
    });
}

} // namespace Pictora
