#include "designer/monitoring/files_tree.h"

#include "designer/canvas/clipboard_formats.h"
#include "designer/monitoring/file_commands.h"
#include "designer/monitoring/files_model.h"
#include "designer/widgets/file_copier.h"
#include "platform/mounts.h"

#include <QApplication>
#include <QDrag>
#include <QDropEvent>
#include <QMimeData>
#include <QRubberBand>
#include <QScrollBar>
#include <QTimer>
#include <QToolTip>

using namespace Qt::StringLiterals;

namespace Pictora {

namespace {

constexpr auto pauseBeforeRestoring = std::chrono::milliseconds(50);

// Neighbours become one range: a selection of thousands of single rows is slow to paint.
QItemSelection rangesOf(QModelIndexList rows)
{
    std::sort(rows.begin(), rows.end());
    QItemSelection ranges;
    for (const QModelIndex &row : std::as_const(rows)) {
        if (!ranges.isEmpty() && ranges.last().bottomRight() == row.siblingAtRow(row.row() - 1))
            ranges.last() = {ranges.last().topLeft(), row};
        else
            ranges.select(row, row);
    }
    return ranges;
}

} // namespace

FilesTree::FilesTree(FilesModel &files)
    : m_files(files), m_band(new QRubberBand(QRubberBand::Rectangle, viewport())), m_openMore(new QTimer(this)),
      m_restoring(new QTimer(this))
{
    setObjectName(u"files"_s);
    setModel(&files);
    setFrameShape(QFrame::NoFrame);
    setUniformRowHeights(true);
    setTextElideMode(Qt::ElideMiddle);
    setSelectionMode(ExtendedSelection);
    setDragEnabled(true);
    setAcceptDrops(true);
    m_band->hide();
    m_openMore->setSingleShot(true);
    m_restoring->setSingleShot(true);
    connect(m_openMore, &QTimer::timeout, this, &FilesTree::openTopRows);
    connect(m_restoring, &QTimer::timeout, this, &FilesTree::restoreRows);
    connect(this, &QTreeView::expanded, &files, &FilesModel::open);
    connect(this, &QTreeView::collapsed, &files, [&files](const QModelIndex &index) {
        // A closed top row still tells the number of its entries.
        if (index.parent().isValid())
            files.close(index);
    });
    connect(this, &QTreeView::expanded, this, [this](const QModelIndex &index) { m_isOpen.insert(m_files.path(index), true); });
    connect(this, &QTreeView::collapsed, this, [this](const QModelIndex &index) { m_isOpen.insert(m_files.path(index), false); });
    connect(this, &QTreeView::collapsed, this, &FilesTree::deselectBelow);
    connect(&files, &FilesModel::aboutToList, this, [this] {
        if (!m_firstInSight.isValid() && verticalScrollBar()->value() > 0)
            m_firstInSight = indexAt({0, 0});
        m_current = currentIndex();
        m_aboveCurrent = rowAboveSelection();
        // When the current job goes, another row becomes the current one, and the view would scroll there.
        setAutoScroll(false);
    });
    connect(&files, &FilesModel::listed, this, [this] {
        // Rows that go are moved to the end before, where the arrow keys would go on. Only once: when the folder is listed again
        // without a change, the user may be somewhere else.
        if (const QModelIndex above = std::exchange(m_aboveCurrent, {}); !m_current.isValid() && above.isValid())
            selectionModel()->setCurrentIndex(above, QItemSelectionModel::NoUpdate);
        setAutoScroll(true);
        if (m_firstInSight.isValid())
            scheduleDelayedItemsLayout();
        // Thousands of folders may be listed one after the other, and thousands of rows wait for one of them.
        if (!m_restoring->isActive())
            m_restoring->start(pauseBeforeRestoring);
    });
}

QModelIndex FilesTree::rowAboveSelection() const
{
    const QModelIndex current = currentIndex();
    QModelIndex row = current.siblingAtRow(current.row() - 1);
    while (selectionModel()->isSelected(row))
        row = row.siblingAtRow(row.row() - 1);
    return row.isValid() ? row : current.parent();
}

void FilesTree::showFolders(const QList<BackingFolderInfo> &folders)
{
    const QString flowId = folders.value(0).flowId;
    const auto isShown = [this](const QString &path) { return m_files.nearestIndex(path).isValid(); };
    erase_if(m_awaitedSelection, isShown);
    for (const QString &path : selectedPaths())
        m_awaitedSelection.insert(path);
    if (!flowId.isEmpty() && std::exchange(m_flowId, flowId) != flowId) {
        m_isOpen.clear();
        m_awaitedSelection.clear();
    }
    m_files.setFolders(folders);
    m_awaitedFolders.clear();
    for (const auto &[path, isOpen] : m_isOpen.asKeyValueRange())
        if (const QModelIndex top = m_files.nearestIndex(path); isOpen && top.isValid() && m_files.path(top) != path)
            m_awaitedFolders.insert(path);
    for (int row = 0; row < m_files.rowCount(); ++row)
        setFirstColumnSpanned(row, {}, true);
    m_opened = 0;
    openTopRows();
}

// Flows can have thousands of folders. Some are opened now and the others later, so that the window does not stand still.
void FilesTree::openTopRows()
{
    constexpr int rowsAtOnce = 100;
    scheduleDelayedItemsLayout(); // one layout for all of them
    const int end = std::min(m_opened + rowsAtOnce, m_files.rowCount());
    for (; m_opened < end; ++m_opened) {
        const QModelIndex top = m_files.index(m_opened, 0);
        m_files.open(top);
        if (m_isOpen.value(m_files.path(top), true))
            expand(top);
    }
    if (m_opened < m_files.rowCount())
        m_openMore->start();
}

// Opens and selects what was so before, as far as it has got a row by now.
void FilesTree::restoreRows()
{
    const auto rowOf = [this](const QString &path) {
        const QModelIndex nearest = m_files.nearestIndex(path);
        return m_files.path(nearest) == path ? nearest : QModelIndex();
    };
    for (const QString &path : m_awaitedFolders.values()) {
        if (const QModelIndex row = rowOf(path); row.isValid()) {
            m_awaitedFolders.remove(path);
            expand(row);
        }
    }
    QModelIndexList rows;
    for (const QString &path : m_awaitedSelection.values()) {
        if (const QModelIndex row = rowOf(path); row.isValid()) {
            m_awaitedSelection.remove(path);
            rows << row;
        }
    }
    if (rows.isEmpty() || selectionModel()->hasSelection())
        return;
    selectionModel()->select(rangesOf(rows), QItemSelectionModel::Select | QItemSelectionModel::Rows);
    scrollTo(selectionModel()->selection().first().topLeft());
}

// Jobs that come and go above must not put another one under the mouse. One layout serves many folders that have changed.
void FilesTree::doItemsLayout()
{
    QTreeView::doItemsLayout();
    const bool isBeingListed = !hasAutoScroll();
    if (isBeingListed)
        return;
    const int across = horizontalScrollBar()->value();
    scrollTo(std::exchange(m_firstInSight, {}), PositionAtTop);
    horizontalScrollBar()->setValue(across);
}

// The view would keep rows selected that nobody sees, and a command for the others would take them along.
void FilesTree::deselectBelow(const QModelIndex &folder)
{
    QItemSelection hidden;
    for (const QItemSelectionRange &range : selectionModel()->selection()) {
        QModelIndex above = range.parent();
        while (above.isValid() && above != folder)
            above = above.parent();
        if (above.isValid())
            hidden << range;
    }
    selectionModel()->select(hidden, QItemSelectionModel::Deselect);
}

// A cell that shows its whole text needs no tool tip. That of a name tells the path.
bool FilesTree::viewportEvent(QEvent *event)
{
    if (event->type() == QEvent::ToolTip) {
        const QModelIndex cell = indexAt(static_cast<QHelpEvent *>(event)->pos());
        if (cell.column() > FilesModel::Name && sizeHintForIndex(cell).width() <= columnWidth(cell.column())) {
            QToolTip::hideText();
            return true;
        }
    }
    return QTreeView::viewportEvent(event);
}

QStringList FilesTree::selectedPaths() const
{
    QModelIndexList rows;
    for (const QItemSelectionRange &range : selectionModel()->selection())
        for (int row = range.top(); row <= range.bottom() && range.left() == 0 && range.parent().isValid(); ++row)
            rows << m_files.index(row, 0, range.parent());
    const QSet<QModelIndex> all(rows.begin(), rows.end());
    QStringList paths;
    for (const QModelIndex &row : std::as_const(rows)) {
        QModelIndex above = row.parent();
        while (above.isValid() && !all.contains(above))
            above = above.parent();
        if (!above.isValid())
            paths << m_files.path(row);
    }
    paths.removeDuplicates();
    return paths;
}

QString FilesTree::targetFolder(const QModelIndex &index) const
{
    if (index.isValid())
        return m_files.path(m_files.isFolder(index) ? index : index.parent());
    const QModelIndex last = m_files.index(m_files.rowCount() - 1, 0);
    return isExpanded(last) ? m_files.path(last) : QString();
}

void FilesTree::mousePressEvent(QMouseEvent *event)
{
    const QModelIndex pressed = indexAt(event->pos());
    const bool isOnName = pressed.column() == FilesModel::Name && pressed.parent().isValid();
    m_bandOrigin.reset();
    if (event->button() == Qt::LeftButton && !isOnName)
        m_bandOrigin = event->pos();
    QTreeView::mousePressEvent(event);
}

void FilesTree::mouseMoveEvent(QMouseEvent *event)
{
    if (!m_bandOrigin || event->buttons() != Qt::LeftButton)
        return QTreeView::mouseMoveEvent(event);
    if (!m_band->isVisible() && (event->pos() - *m_bandOrigin).manhattanLength() < QApplication::startDragDistance())
        return;
    const QRect area = QRect(*m_bandOrigin, event->pos()).normalized();
    m_band->setGeometry(area);
    m_band->show();

    // Whole rows count, so the band is taken as if it lay over the first column in sight.
    const QModelIndex first = indexAt({0, std::max(0, area.top())});
    if (first.isValid())
        setSelection(QRect(QPoint(0, std::max(0, area.top())), QPoint(1, area.bottom())),
                     QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows);
    else
        clearSelection();
}

void FilesTree::mouseReleaseEvent(QMouseEvent *event)
{
    m_bandOrigin.reset();
    if (!m_band->isVisible())
        return QTreeView::mouseReleaseEvent(event);
    m_band->hide();
    setState(NoState);
}

void FilesTree::startDrag(Qt::DropActions)
{
    const QStringList paths = selectedPaths();
    if (paths.isEmpty())
        return;
    QMimeData *content = mimeDataOf(paths);
    content->setData(formats::fromOurPanes, "tidewell.designer/dragfromfilespanevalue");
    auto *drag = new QDrag(this);
    drag->setMimeData(content);
    drag->setPixmap(currentIndex().siblingAtColumn(0).data(Qt::DecorationRole).value<QIcon>().pixmap(fontMetrics().height()));
    drag->exec(Qt::CopyAction);
}

QString FilesTree::dropFolder(const QDropEvent &event) const
{
    const QString folder = targetFolder(indexAt(event.position().toPoint()));
    const QStringList paths = GuiLib::pathsIn(event.mimeData());
    const auto goesNowhere = [&folder](const QString &path) {
        return platform::isWithin(folder, path) || QFileInfo(path).path() == folder;
    };
    return paths.isEmpty() || std::any_of(paths.begin(), paths.end(), goesNowhere) ? QString() : folder;
}

// A folder dragged from the folders pane is on its way to the canvas; nobody means to copy it here.
void FilesTree::dragEnterEvent(QDragEnterEvent *event)
{
    event->setAccepted(event->mimeData()->hasUrls() && (!event->source() || event->source() == this));
}

void FilesTree::dragMoveEvent(QDragMoveEvent *event)
{
    event->setDropAction(Qt::CopyAction);
    event->setAccepted(!dropFolder(*event).isEmpty());
}

// The source is always told of a copy, so that it never removes what is still being moved.
void FilesTree::dropEvent(QDropEvent *event)
{
    const QString folder = dropFolder(*event);
    event->setDropAction(Qt::CopyAction);
    event->setAccepted(!folder.isEmpty());
    if (folder.isEmpty())
        return;
    expand(indexAt(event->position().toPoint()).siblingAtColumn(0));
    emit dropped(GuiLib::pathsIn(event->mimeData()), folder, event->modifiers() == Qt::ShiftModifier);
}

} // namespace Pictora
