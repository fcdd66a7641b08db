#pragma once

#include <QTreeView>

class QFileSystemModel;

namespace Pictora {

class FoldersExplorer : public QTreeView // the folders of the machine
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
    QFileSystemModel *m_folders;
};

} // namespace Pictora
