#pragma once

#include "designer/canvas/flow_view.h"
#include "designer/monitoring/files_columns.h"
#include "designer/monitoring/folder_lister.h"
#include "designer/monitoring/folder_watch.h"

#include <QAbstractItemModel>
#include <QIcon>

class RequestCollector;

namespace Pictora {

class JobQuestions;

// Folders as top rows, with their files and jobs below them, sorted by value. A folder is listed and watched while it is open.
// The server is asked about a job when its row is first painted, or about all jobs when they are sorted by one of its columns,
// so a folder of many thousand jobs costs little.
class FilesModel : public QAbstractItemModel
{
    Q_OBJECT

public:
    using enum FilesColumns::Column;
    static constexpr int columns = FilesColumns::columns;

    explicit FilesModel(RequestCollector &requests, QObject *parent);
    ~FilesModel() override;

    QModelIndex index(int row, int column, const QModelIndex &parent = {}) const override;
    QModelIndex parent(const QModelIndex &index) const override;
    int rowCount(const QModelIndex &parent = {}) const override;
    int columnCount(const QModelIndex & = {}) const override { return columns; }
    bool hasChildren(const QModelIndex &parent = {}) const override;
    Qt::ItemFlags flags(const QModelIndex &index) const override;
    QVariant data(const QModelIndex &index, int role = Qt::DisplayRole) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role = Qt::DisplayRole) const override;
    void sort(int column, Qt::SortOrder order) override;

    // Plain folders belong to no element. In them names are whole, since no column tells jobs of the same name apart.
    void setFolders(const QList<BackingFolderInfo> &folders);
    void open(const QModelIndex &folder);
    void close(const QModelIndex &folder);

    // Lists all open folders again, and asks the server anew about their jobs.
    void refresh();

    // Lists the folder again where it is open.
    void listAgain(const QString &path);

    // False while a folder is closed or being listed, so that rows may be missing.
    bool isListed(const QModelIndex &index) const;

    // Empty for a backing folder that has not been created.
    QString path(const QModelIndex &index) const;

    bool isFolder(const QModelIndex &index) const;

    // The row of the path, or else of the deepest folder on the way to it that has a row.
    QModelIndex nearestIndex(const QString &path) const;

    const FilesColumns &titles() const { return m_columns; }
    void setCustomTitle(int column, const QString &title);
    void setCustomValue(int column, const ZECore::JobInfoPair &value);

signals:
    // Rows of a folder are about to come, go or move. listed() follows.
    void aboutToList();

    // The rows of a folder are up to date.
    void listed();

private:
    struct Node;

    Node &nodeOf(const QModelIndex &index) const;
    QModelIndex indexOf(const Node &node, int column = 0) const;
    QString textOf(const Node &node, int column) const;
    QIcon iconOf(const Node &node, int column) const;
    void followChange(const QString &path);
    QFuture<void> list(int folderId);
    void apply(Node &folder, const GuiLib::FolderChanges &changes);
    void arrange(const QList<Node *> &folders);
    void sortRows(Node &folder) const;
    void removeGoneRows(Node &folder);
    void setSortKey(Node &node) const;
    void forget(Node &node);
    void wantInfo(Node &node) const;
    void wantInfoForSorting(Node &folder) const;
    QList<Node *> jobsAt(const QString &path) const;
    void takeJobs(const QList<ZECore::JobInfoRecord> &records);

    std::unique_ptr<Node> m_root;

    // By their folders, without the slash at the end of a root folder. Of several with the same folder, the first.
    QHash<QString, Node *> m_topRows;

    // By ids, which outlast the wait for a listing where pointers might not.
    QHash<int, Node *> m_openFolders;
    int m_lastFolderId = 0;
    bool m_isOfElements = true;

    GuiLib::FolderWatch m_watch;
    FilesColumns m_columns;
    std::unique_ptr<JobQuestions> m_questions;
    int m_sortColumn = Name;
    Qt::SortOrder m_sortOrder = Qt::AscendingOrder;
};

} // namespace Pictora
