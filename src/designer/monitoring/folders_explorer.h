#pragma once

#include "designer/monitoring/folder_watch.h"

#include <QFuture>
#include <QTreeWidget>

namespace Pictora {

class FoldersExplorer : public QTreeWidget // the folders of the machine, read when they are opened
{
    Q_OBJECT

public:
    explicit FoldersExplorer(QWidget *parent = nullptr);

    void selectPath(const QString &path);

signals:
    void folderSelected(const QString &path); // the files pane shows it

protected:
    void showEvent(QShowEvent *event) override;

private:
    QFuture<void> load(QString folder);

    GuiLib::FolderWatch m_watch;
};

} // namespace Pictora
