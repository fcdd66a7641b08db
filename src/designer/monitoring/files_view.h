#pragma once

#include "designer/canvas/flow_view.h"
#include "designer/connection/request_collector.h"

#include <QWidget>

namespace GuiLib {
class PaneFrame;
class PaneMenu;
} // namespace GuiLib

namespace Pictora {

class FilesHeader;
class FilesModel;
class FilesTree;

// The files pane: the jobs in the folders of the selected elements, or a plain folder, and the commands for them.
class FilesView : public QWidget
{
    Q_OBJECT

public:
    FilesView(RequestCollector &requests, OstrelConnection &connection, QWidget *parent = nullptr);

    void showBackingFolders(const QList<BackingFolderInfo> &folders);
    void showFolder(const QString &path);

    // Opens the folders on the way to the job, and selects it.
    void showJob(const QString &path);

signals:
    // The folders pane is to show this folder.
    void folderChosen(const QString &path);

private:
    void showRoots(const QList<BackingFolderInfo> &folders, bool areOfElements);
    void goToWantedJob();
    GuiLib::PaneMenu *makeMenu();
    void addRetryCommands(GuiLib::PaneMenu &menu, const QString &folder, const QStringList &paths);
    void open(const QModelIndex &index);
    void copyPaths();
    QFuture<void> bring(QStringList paths, QString folder, bool isMove);
    QFuture<void> retryAll(QString folder);
    QFuture<void> retry(QStringList jobs);
    QFuture<void> makeFolder(QString parentFolder);

    OstrelConnection &m_connection;
    FilesModel *m_files;
    FilesTree *m_tree;
    FilesHeader *m_header;
    GuiLib::PaneFrame *m_frame;
    QList<BackingFolderInfo> m_folders;

    // The path to select as soon as it has a row.
    QString m_wanted;
};

} // namespace Pictora
