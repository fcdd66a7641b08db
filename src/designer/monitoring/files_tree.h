#pragma once

#include <QTreeView>

class QRubberBand;
class QTimer;

namespace Pictora {

class FilesModel;
struct BackingFolderInfo;

// The rows of the files pane and what the mouse does with them. A drag from a name takes the files along, a drag from anywhere
// else selects with a rubber band.
class FilesTree : public QTreeView
{
    Q_OBJECT

public:
    explicit FilesTree(FilesModel &files);

    // Makes the folders the top rows. What was open and selected in them comes back, until folders of another flow are shown.
    void showFolders(const QList<BackingFolderInfo> &folders);

    // The selected files and folders, without the top rows and without what lies in a selected folder.
    QStringList selectedPaths() const;

    // The folder that the row stands for or lies in. Without a row it is the last top row's, when that is open.
    QString targetFolder(const QModelIndex &index) const;

signals:
    // With Shift the files are to be moved, else copied.
    void dropped(const QStringList &paths, const QString &folder, bool isMove);

protected:
    void doItemsLayout() override;
    bool viewportEvent(QEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void startDrag(Qt::DropActions actions) override;
    void dragEnterEvent(QDragEnterEvent *event) override;
    void dragMoveEvent(QDragMoveEvent *event) override;
    void dropEvent(QDropEvent *event) override;

private:
    void openTopRows();
    void restoreRows();
    void deselectBelow(const QModelIndex &folder);

    // The nearest row above the current one that stays when the selected ones are deleted.
    QModelIndex rowAboveSelection() const;

    // Empty where the files cannot be dropped.
    QString dropFolder(const QDropEvent &event) const;

    FilesModel &m_files;
    QRubberBand *m_band;
    std::optional<QPoint> m_bandOrigin;
    QString m_flowId;

    // How many top rows have been opened. The timer opens the next ones.
    int m_opened = 0;
    QTimer *m_openMore;
    QTimer *m_restoring;

    // The first row in sight while rows change, unless the tree is not scrolled.
    QPersistentModelIndex m_firstInSight;

    // The current row before rows change, and the one that takes its place should it go.
    QPersistentModelIndex m_current;
    QPersistentModelIndex m_aboveCurrent;

    // The folders that were opened or closed, by their paths.
    QHash<QString, bool> m_isOpen;

    // The paths to open and to select as soon as they have rows.
    QSet<QString> m_awaitedFolders;
    QSet<QString> m_awaitedSelection;
};

} // namespace Pictora
