#include "designer/monitoring/folders_explorer.h"

#include "designer/monitoring/folder_lister.h"
#include "designer/widgets/await.h"
#include "designer/widgets/icons.h"

#include <QDir>

using namespace Qt::StringLiterals;

namespace Pictora {

namespace {

QString folderOf(const QTreeWidgetItem *row)
{
    return row ? row->data(0, Qt::UserRole).toString() : QString();
}

QTreeWidgetItem *addFolder(QTreeWidgetItem *above, const QString &name)
{
    auto *row = new QTreeWidgetItem(above, QStringList(name));
    row->setData(0, Qt::UserRole, QDir(folderOf(above)).filePath(name));
    row->setIcon(0, GuiLib::icon(u"folder"_s));
    row->setChildIndicatorPolicy(QTreeWidgetItem::ShowIndicator); // until it has been read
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

FoldersExplorer::FoldersExplorer(QWidget *parent) : QTreeWidget(parent)
{
    setFrameShape(QFrame::NoFrame);
    setHeaderHidden(true);
    setUniformRowHeights(true);
    addFolder(invisibleRootItem(), QDir::rootPath());
    connect(this, &QTreeWidget::itemExpanded, this, [this](const QTreeWidgetItem *row) {
        m_watch.watch(folderOf(row));
        load(folderOf(row));
    });
    connect(this, &QTreeWidget::itemCollapsed, this, [this](const QTreeWidgetItem *row) { m_watch.removePath(folderOf(row)); });
    connect(&m_watch, &GuiLib::FolderWatch::folderChanged, this, &FoldersExplorer::load);
    connect(this, &QTreeWidget::itemClicked, this, [this](const QTreeWidgetItem *row) { emit folderSelected(folderOf(row)); });
    selectPath(QDir::homePath());
}

void FoldersExplorer::showEvent(QShowEvent *event)
{
    QTreeWidget::showEvent(event);
    scrollToItem(currentItem());
}

// The way there is shown at once; the folders beside it come when they have been read.
void FoldersExplorer::selectPath(const QString &path)
{
    QTreeWidgetItem *row = topLevelItem(0);
    for (const QString &name : QDir::cleanPath(path).split(u'/', Qt::SkipEmptyParts)) {
        QTreeWidgetItem *next = childNamed(row, name);
        if (!next)
            next = addFolder(row, name);
        row->setExpanded(true);
        row = next;
    }
    row->setExpanded(true);
    setCurrentItem(row);
    scrollToItem(row);
}

// Rows are kept by their names, so what is selected and open stays. A hidden folder is there when somebody went to it.
QFuture<void> FoldersExplorer::load(QString folder)
{
    auto names = co_await GuiLib::foldersIn(folder);
    QTreeWidgetItem *row = nullptr;
    for (QTreeWidgetItemIterator it(this); *it && !row; ++it)
        if (folderOf(*it) == folder)
            row = *it;
    if (!row || !names)
        co_return;
    for (int i = row->childCount() - 1; i >= 0; --i)
        if (!names->remove(row->child(i)->text(0)))
            delete row->child(i);
    for (const QString &name : std::as_const(*names))
        if (!name.startsWith(u'.'))
            addFolder(row, name);
    row->sortChildren(0, Qt::AscendingOrder);
    const bool isFirstTime = row->childIndicatorPolicy() == QTreeWidgetItem::ShowIndicator;
    row->setChildIndicatorPolicy(QTreeWidgetItem::DontShowIndicatorWhenChildless);
    if (isFirstTime && folderOf(currentItem()).startsWith(folder))
        scrollToItem(currentItem(), PositionAtCenter); // its neighbours have pushed it away
}

} // namespace Pictora
