#pragma once

#include "designer/monitoring/folder_watch.h"
#include "designer/monitoring/steady_tree.h"

#include <QFuture>

namespace GuiLib {
class PaneMenu;
}

namespace Pictora {

// The folders of the machine, each read when it is opened. It starts where the user left it.
class FoldersExplorer : public GuiLib::SteadyTree
{
    Q_OBJECT

public:
    explicit FoldersExplorer(QWidget *parent = nullptr);

    // Does nothing when there is no such folder.
    void selectPath(const QString &path);

    // Sideways the current folder stays in sight, whichever the row.
    void scrollTo(const QModelIndex &index, ScrollHint hint = EnsureVisible) override;

signals:
    // The files pane is to show this folder.
    void folderSelected(const QString &path);

protected:
    void resizeEvent(QResizeEvent *event) override;
    void showEvent(QShowEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;
    void startDrag(Qt::DropActions actions) override;

private:
    // Scrolls sideways as far as the name of the current folder needs, and never beyond its first letter.
    void showNameWhole();

    GuiLib::PaneMenu *makeMenu();
    QFuture<void> load(QString folder);
    QFuture<void> paste(QStringList paths, QString folder);
    QFuture<void> remove(QString folder);
    QFuture<void> makeFolder(QString parentFolder);

    GuiLib::FolderWatch m_watch;
};

} // namespace Pictora
