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
    connect(this, &QTreeView::clicked, this,
            [this](const QModelIndex &index) { emit folderSelected(m_folders->filePath(index)); });
}

void FoldersExplorer::selectPath(const QString &path)
{
    const QModelIndex folder = m_folders->index(path);
    setCurrentIndex(folder);
    expand(folder);
    scrollTo(folder);
}

} // namespace Pictora
