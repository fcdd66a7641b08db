#pragma once

#include "designer/canvas/flow_view.h"
#include "designer/connection/request_collector.h"
#include "designer/monitoring/folder_watch.h"

#include <QTreeWidget>

class QTimer;

namespace GuiLib {
class PaneFrame;
}

namespace Pictora {

// Jobs in the folders of the selected elements, or a plain folder. Folders are read when they are opened, and watched.
class FilesView : public QWidget
{
    Q_OBJECT

public:
    FilesView(RequestCollector &requests, OstrelConnection &connection, QWidget *parent = nullptr);

    void showBackingFolders(const QList<BackingFolderInfo> &folders);
    void showFolder(const QString &path);
    void showJob(const QString &path); // opens its folder and selects it

signals:
    void folderChosen(const QString &path); // the folders pane goes there

protected:
    void showEvent(QShowEvent *event) override;
    void contextMenuEvent(QContextMenuEvent *event) override;

private:
    class Tree;
    void showRoots(const QList<BackingFolderInfo> &folders);
    QFuture<void> load(QString folder);
    void fill(QTreeWidgetItem &row, const QFileInfo &file);
    void showJobInfo(QTreeWidgetItem &row) const;
    QTreeWidgetItem *rowOf(const QString &path) const;
    void reload(); // all open folders
    QFuture<void> askForJobs();
    QFuture<void> bring(QStringList paths, QString folder, bool move);
    QFuture<void> remove(QStringList paths);
    QFuture<void> retry(QStringList jobs);
    void newFolder(const QString &parent);
    QStringList selectedPaths() const;

    RequestCollector &m_requests;
    OstrelConnection &m_connection;
    Tree *m_tree;
    GuiLib::PaneFrame *m_frame;
    GuiLib::FolderWatch m_watcher;
    QTimer *m_jobsDue, *m_returnDue;
    QList<BackingFolderInfo> m_folders;
    QMap<QString, ZECore::JobInfoRecord> m_jobs; // by path; what the server has told
    QString m_wanted;                            // to be selected when it is there
    bool m_isAsking = false;
};

} // namespace Pictora
