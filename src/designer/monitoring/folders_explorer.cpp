/*
 * Shows the folders of the disk as a tree that is filled as it is opened. Expanding a row watches
 * its folder and has load() read the subfolders in the background; a change reported by the watch
 * leads to load() again. selectPath() opens the way to a folder without waiting for these answers,
 * and paste, delete and new folder end in it. The rest of the program learns of the user's choice
 * through folderSelected(), and the current folder is stored for the next start.
 */
#include "designer/monitoring/folders_explorer.h"

#include "corekit/files/file_handler.h"
#include "designer/monitoring/file_commands.h"
#include "designer/monitoring/folder_lister.h"
#include "designer/monitoring/pane_menus.h"
#include "designer/widgets/await.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/desktop.h"
#include "designer/widgets/file_copier.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/sorted_row.h"
#include "designer/widgets/tones.h"

#include <QContextMenuEvent>
#include <QDir>
#include <QDrag>
#include <QHeaderView>
#include <QScrollBar>

using namespace Qt::StringLiterals;

namespace Pictora {

namespace {

const QString lastFolderKey = u"General/LastFolderBrowserPath"_s;
const QList<QKeySequence> refreshKeys{QKeySequence(Qt::Key_F5)};

QString folderOf(const QTreeWidgetItem *row)
{
    return row ? row->data(0, Qt::UserRole).toString() : QString();
}

// The full path is kept in the row, and folderOf() reads it back. For the root row the name is an
// absolute path, which filePath() returns as it is; "home" below "/" becomes "/home".
QTreeWidgetItem *addFolder(QTreeWidgetItem *above, const QString &name)
{
    auto *row = new GuiLib::SortedRow(above, QStringList(name));
    row->setData(0, Qt::UserRole, QDir(folderOf(above)).filePath(name));
    row->setIcon(0, GuiLib::icon(u"folder"_s));
    // Shows an arrow before anyone knows whether there are subfolders. load() also takes this
    // policy as the sign that the row has not been read yet.
    row->setChildIndicatorPolicy(QTreeWidgetItem::ShowIndicator);
    return row;
}

QTreeWidgetItem *childNamed(const QTreeWidgetItem *row, const QString &name)
{
    for (int i = 0; i < row->childCount(); ++i)
        if (row->child(i)->text(0) == name)
            return row->child(i);
    return nullptr;
}

} // namespace

FoldersExplorer::FoldersExplorer(QWidget *parent) : SteadyTree(parent)
{
    setFrameShape(QFrame::NoFrame);
    setHeaderHidden(true);
    // Deep folders can be scrolled to.
    header()->setStretchLastSection(false);
    header()->setSectionResizeMode(QHeaderView::ResizeToContents);
    setUniformRowHeights(true);
    setDragEnabled(true);
    addFolder(invisibleRootItem(), QDir::rootPath());
    // Connected before selectPath() is called below, so the folders it opens are watched and read
    // as well.
    connect(this, &QTreeWidget::itemExpanded, this, [this](const QTreeWidgetItem *row) {
        m_watch.watch(folderOf(row));
        load(folderOf(row));
    });
    connect(this, &QTreeWidget::itemCollapsed, this, [this](const QTreeWidgetItem *row) { m_watch.forget(folderOf(row)); });
    connect(&m_watch, &GuiLib::FolderWatch::folderChanged, this, &FoldersExplorer::load);
    // The range changes when the column gets wider or narrower, and the right place for the name
    // with it.
    connect(horizontalScrollBar(), &QScrollBar::rangeChanged, this, &FoldersExplorer::showNameWhole);
    // A click on the row that is current already changes no current item, yet shows its folder
    // again.
    for (const auto signal : {&QTreeWidget::itemClicked, &QTreeWidget::itemActivated})
        connect(this, signal, this, [this](const QTreeWidgetItem *row) { emit folderSelected(folderOf(row)); });
    GuiLib::takeMenuKeys(*this, copyKeys + pasteKeys + deleteKeys + refreshKeys, [this] { return makeMenu(); });
    selectPath(GuiLib::readDesignerSetting(lastFolderKey).toString());
    // The last folder may be gone or its share silent, and then selectPath() has selected nothing.
    if (!currentItem())
        selectPath(QDir::homePath());
    // Connected after the first selection, so falling back to the home folder does not overwrite
    // the stored one.
    connect(this, &QTreeWidget::currentItemChanged, this, [this](const QTreeWidgetItem *row) {
        if (!row)
            return;
        // Stored however the row became current. The signal below needs the focus too, so a
        // selection made by code while the user works elsewhere does not send it.
        GuiLib::writeDesignerSetting(lastFolderKey, folderOf(row));
        // A pressed button may begin a drag or open the menu. If it is a click, that is told of its own.
        if (hasFocus() && QGuiApplication::mouseButtons() == Qt::NoButton)
            emit folderSelected(folderOf(row));
    });
}

// The marks of the rows reach from edge to edge.
void FoldersExplorer::resizeEvent(QResizeEvent *event)
{
    SteadyTree::resizeEvent(event);
    header()->setMinimumSectionSize(viewport()->width());
}

// The first row was selected in the constructor, before the tree had its final size.
void FoldersExplorer::showEvent(QShowEvent *event)
{
    SteadyTree::showEvent(event);
    scrollTo(currentIndex());
}

// Only scrollTo() may be called here: scrollToItem() passes by this function.
void FoldersExplorer::scrollTo(const QModelIndex &index, ScrollHint hint)
{
    SteadyTree::scrollTo(index, hint);
    showNameWhole();
}

// Scrolls across only as far as the current name needs. In a view 200 wide, a name from 120 to 270
// gives 70, so its end meets the right edge. One from 120 to 420 doesn't fit and gives 120, so its
// beginning is seen. One that ends at 180 gives 0.
void FoldersExplorer::showNameWhole()
{
    QScrollBar &across = *horizontalScrollBar();
    const int start = visualRect(currentIndex()).left() + across.value();
    const int end = start + sizeHintForIndex(currentIndex()).width();
    across.setValue(std::min(start, std::max(0, end - viewport()->width())));
}

// The way there is shown at once; the folders beside it come when they have been read.
void FoldersExplorer::selectPath(const QString &path)
{
    // An empty path changes nothing, which makeFolder() relies on.
    if (path.isEmpty() || !ZECore::FileHandler::isReachable(path))
        return;
    QTreeWidgetItem *row = topLevelItem(0);
    for (const QString &name : QDir::cleanPath(path).split(u'/', Qt::SkipEmptyParts)) {
        QTreeWidgetItem *next = childNamed(row, name);
        // The row may be missing because its parent has not been read yet. load() finds it by its
        // name later and keeps it.
        if (!next)
            next = addFolder(row, name);
        row->setExpanded(true);
        row = next;
    }
    row->setExpanded(true);
    setCurrentItem(row);
    scrollTo(currentIndex());
}

// Rows are kept by their names, so what is selected and open stays.
QFuture<void> FoldersExplorer::load(QString folder)
{
    // Rows may be deleted during the wait, so the row is looked up by its path only afterwards.
    // The folder is taken by value because the caller's string may be gone by then.
    auto names = co_await GuiLib::foldersIn(folder);
    QTreeWidgetItem *row = nullptr;
    for (QTreeWidgetItemIterator it(this); *it && !row; ++it)
        if (folderOf(*it) == folder)
            row = *it;
    if (!row || !names)
        co_return;
    // A persistent index follows its row while others are added and removed.
    const QPersistentModelIndex topRow = indexAt({0, 0});
    // Goes backwards, as deleting a row moves those after it. remove() takes each name that has a
    // row out of the set, so just the new ones are left: with rows a, b, c and names b, c, d, row
    // a is deleted and d is added.
    for (int i = row->childCount() - 1; i >= 0; --i)
        if (!names->remove(row->child(i)->text(0)))
            delete row->child(i);
    for (const QString &name : std::as_const(*names))
        addFolder(row, name);
    row->sortChildren(0, Qt::AscendingOrder);
    const bool isFirstTime = row->childIndicatorPolicy() == QTreeWidgetItem::ShowIndicator;
    // From now on a folder without subfolders has no arrow.
    row->setChildIndicatorPolicy(QTreeWidgetItem::DontShowIndicatorWhenChildless);
    // The new rows may have pushed the current one out of sight.
    if (isFirstTime && folderOf(currentItem()).startsWith(folder))
        co_return scrollTo(currentIndex(), PositionAtCenter);
    // Folders that come and go above must not put another one under the mouse.
    scrollTo(topRow, PositionAtTop);
}

void FoldersExplorer::contextMenuEvent(QContextMenuEvent *event)
{
    // The menu key acts on the current row wherever the mouse is. A click has to be on a row.
    const bool isOnRow = event->reason() == QContextMenuEvent::Keyboard || itemAt(event->pos());
    if (currentItem() && isOnRow)
        makeMenu()->popup(event->globalPos());
}

// Serves both the opened menu and the keys given to takeMenuKeys(). The commands hold copies of
// the paths, so they keep to the folder that was current when the menu was made. The root can be
// pasted into, but not copied or deleted.
GuiLib::PaneMenu *FoldersExplorer::makeMenu()
{
    const QString folder = folderOf(currentItem());
    const bool exists = !folder.isEmpty();
    const bool isBelowRoot = exists && currentItem()->parent();
    const QStringList copied = pathsOnClipboard();
    auto *menu = new GuiLib::PaneMenu(this);
    const QString openOutside = tr("Open in file manager");
    menu->add("open-outside", openOutside, exists, [openOutside, folder] { GuiLib::openFolder(openOutside, folder); });
    menu->add("file", tr("Show in files pane"), exists, [this, folder] { emit folderSelected(folder); });
    menu->addSeparator();
    menu->add("copy", tr("Copy"), isBelowRoot, [folder] { copyToClipboard({folder}); }, copyKeys);
    menu->add("paste", tr("Paste"), exists && !copied.isEmpty(), [this, copied, folder] { paste(copied, folder); }, pasteKeys);
    menu->add("delete", tr("Delete"), isBelowRoot, [this, folder] { remove(folder); }, deleteKeys);
    menu->addSeparator();
    menu->add("folder-new", tr("New folder"), exists, [this, folder] { makeFolder(folder); });
    menu->addSeparator();
    menu->add("refresh", tr("Refresh"), exists, [this, folder] { load(folder); }, refreshKeys);
    return menu;
}

// On the canvas the folder becomes an element, or the path of one.
void FoldersExplorer::startDrag(Qt::DropActions)
{
    // The root is not dragged, just as the menu does not copy it.
    if (!currentItem() || !currentItem()->parent())
        return;
    auto *drag = new QDrag(this);
    drag->setMimeData(mimeDataOf({folderOf(currentItem())}));
    drag->setPixmap(GuiLib::icon(u"elements/Folder"_s).pixmap(GuiLib::space(8)));
    drag->exec(Qt::CopyAction);
}

QFuture<void> FoldersExplorer::paste(QStringList paths, QString folder)
{
    co_await GuiLib::carryOut(GuiLib::FileOrder::Copy, paths, folder);
    // Waits for the copying to end, then selects and opens the folder that was pasted into.
    selectPath(folder);
}

QFuture<void> FoldersExplorer::remove(QString folder)
{
    const QStringList paths(folder);
    const auto isDeleted = co_await askAndDelete(*this, paths);
    // The row of the deleted folder is about to go, so the folder above becomes current: "/data"
    // after "/data/jobs". With another reply the selection stays.
    if (isDeleted == Reply::Yes)
        selectPath(QFileInfo(folder).path());
}

QFuture<void> FoldersExplorer::makeFolder(QString parentFolder)
{
    const auto made = co_await askForNewFolder(*this, parentFolder);
    // Without a new folder the path is empty, and the selection stays.
    selectPath(made.value_or(QString()));
}

} // namespace Pictora
