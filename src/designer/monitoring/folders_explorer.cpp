#include "designer/monitoring/folders_explorer.h"

#include <QFileSystemModel>
#include <QHeaderView>

namespace Pictora {

FoldersExplorer::FoldersExplorer(QWidget *parent) : QTreeView(parent), m_folders(new QFileSystemModel(this))
{
    m_folders->setFilter(QDir::Dirs | QDir::Drives | QDir::NoDotAndDotDot);
    m_folders->setRootPath(QDir::rootPath());
    setModel(m_folders);
    setFrameShape(QFrame::NoFrame);
    setHeaderHidden(true);
    setUniformRowHeights(true);
    for (int column = 1; column < m_folders->columnCount(); ++column)
        hideColumn(column);
    selectPath(QDir::homePath());
    auto *untilThere = new QObject(this); // folders are read later: only then the one selected has a place
    connect(m_folders, &QFileSystemModel::directoryLoaded, untilThere, [this, untilThere](const QString &path) {
        if (path != m_folders->filePath(currentIndex().parent()))
            return;
        scrollTo(currentIndex(), PositionAtCenter);
        untilThere->deleteLater();
    });
    connect(this, &QTreeView::clicked, this,
            [this](const QModelIndex &index) { emit folderSelected(m_folders->filePath(index)); });
}

void FoldersExplorer::showEvent(QShowEvent *event)
{
    QTreeView::showEvent(event);
    scrollTo(currentIndex());
}

void FoldersExplorer::selectPath(const QString &path)
{
    const QModelIndex folder = m_folders->index(path);
    setCurrentIndex(folder);
    expand(folder);
    scrollTo(folder);
}

} // namespace Pictora
