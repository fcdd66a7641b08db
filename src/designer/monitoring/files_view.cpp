#include "designer/monitoring/files_view.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/job_name.h"
#include "designer/canvas/backing_folders.h"
#include "designer/canvas/clipboard_formats.h"
#include "designer/monitoring/folder_lister.h"
#include "designer/monitoring/polled_pane.h"
#include "designer/widgets/await.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/dialogs.h"
#include "designer/widgets/file_copier.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/pane_frame.h"
#include "designer/widgets/tones.h"
#include "platform/shell.h"

#include <QClipboard>
#include <QContextMenuEvent>
#include <QDir>
#include <QGuiApplication>
#include <QHeaderView>
#include <QMenu>
#include <QMimeData>
#include <QTimer>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;
using GuiLib::FileOrder, GuiLib::space;
using ZECore::JobInfoRecord, ZECore::JobName;

namespace Pictora {

namespace {

enum Column { Name, Size, Type, Modified, Prefix, WaitingSince, State, EnteredState, SubmitPoint, Submitted, User, Columns };
enum Role { Path = Qt::UserRole, IsFolder, SortKey };

class Row : public QTreeWidgetItem // sorted by value, folders first
{
public:
    using QTreeWidgetItem::QTreeWidgetItem;

    bool operator<(const QTreeWidgetItem &other) const override
    {
        const int column = treeWidget()->sortColumn();
        if (data(0, IsFolder) != other.data(0, IsFolder))
            return data(0, IsFolder).toBool();
        const QVariant key = data(column, SortKey);
        return key.isValid() ? QVariant::compare(key, other.data(column, SortKey)) < 0
                             : text(column).localeAwareCompare(other.text(column)) < 0;
    }
};

bool isProblemJob(const QString &path, const QString &problems)
{
    return !problems.isEmpty() && path.startsWith(problems + u'/') && !JobName::getPrefix(QFileInfo(path).fileName()).isEmpty();
}

QStringList problemJobsIn(const QString &folder, const QString &problems)
{
    if (problems.isEmpty() || !(folder + u'/').startsWith(problems + u'/'))
        return {};
    QStringList jobs;
    for (const QString &name : QDir(folder).entryList(QDir::AllEntries | QDir::NoDotAndDotDot))
        if (const QString path = folder + u'/' + name; isProblemJob(path, problems))
            jobs << path;
    return jobs;
}

QList<QUrl> urlsOf(const QStringList &paths)
{
    QList<QUrl> urls;
    for (const QString &path : paths)
        urls << QUrl::fromLocalFile(path);
    return urls;
}

// A folder brings what is in it; nothing may come twice.
QStringList pathsOf(const QList<QTreeWidgetItem *> &items)
{
    const QSet<const QTreeWidgetItem *> all(items.begin(), items.end());
    QStringList paths;
    for (const QTreeWidgetItem *item : items) {
        const QTreeWidgetItem *above = item->parent();
        while (above && !all.contains(above))
            above = above->parent();
        if (!above)
            paths << item->data(0, Path).toString();
    }
    return paths;
}

QStringList localPaths(const QMimeData *content)
{
    QStringList paths;
    for (const QUrl &url : content ? content->urls() : QList<QUrl>())
        if (url.isLocalFile())
            paths << url.toLocalFile();
    return paths;
}

} // namespace

class FilesView::Tree : public QTreeWidget
{
public:
    explicit Tree(FilesView &view) : m_view(view)
    {
        setDragEnabled(true);
        setAcceptDrops(true);
        setDropIndicatorShown(true);
    }

    QString folderAt(const QPoint &point) const
    {
        QTreeWidgetItem *item = itemAt(point);
        while (item && !item->data(0, IsFolder).toBool())
            item = item->parent();
        return item ? item->data(0, Path).toString() : QString();
    }

protected:
    QMimeData *mimeData(const QList<QTreeWidgetItem *> &items) const override
    {
        auto *content = new QMimeData;
        content->setUrls(urlsOf(pathsOf(items)));
        content->setData(formats::fromOurPanes, "files");
        return content;
    }
    void dragEnterEvent(QDragEnterEvent *event) override { event->setAccepted(event->mimeData()->hasUrls()); }
    void dragMoveEvent(QDragMoveEvent *event) override
    {
        event->setAccepted(event->mimeData()->hasUrls() && !folderAt(event->position().toPoint()).isEmpty());
    }
    void dropEvent(QDropEvent *event) override
    {
        event->acceptProposedAction();
        m_view.bring(localPaths(event->mimeData()), folderAt(event->position().toPoint()), event->dropAction() == Qt::MoveAction);
    }

private:
    FilesView &m_view;
};

FilesView::FilesView(RequestCollector &requests, OstrelConnection &connection, QWidget *parent)
    : QWidget(parent), m_requests(requests), m_connection(connection), m_tree(new Tree(*this)),
      m_frame(new GuiLib::PaneFrame(m_tree)), m_jobsDue(new QTimer(this)), m_returnDue(new QTimer(this))
{
    m_tree->setObjectName(u"files"_s);
    m_tree->setFrameShape(QFrame::NoFrame);
    m_tree->setUniformRowHeights(true);
    m_tree->setSelectionMode(QAbstractItemView::ExtendedSelection);
    m_tree->setSortingEnabled(true);
    m_tree->sortByColumn(Name, Qt::AscendingOrder);
    m_tree->setHeaderLabels({tr("Name"), tr("Size"), tr("Type"), tr("Modified"), tr("Job prefix"), tr("Waiting since"),
                             tr("State"), tr("Entered state"), tr("Submit point"), tr("Submitted"), tr("User name")});
    const int time = fontMetrics().horizontalAdvance(QLocale().toString(QDateTime::currentDateTime(), QLocale::ShortFormat));
    for (const Column column : {Modified, WaitingSince, EnteredState, Submitted})
        m_tree->header()->resizeSection(column, time + space(5));
    m_tree->header()->resizeSection(Name, space(65));
    GuiLib::keepHeader(m_tree->header(), u"FilesPane"_s);
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(m_frame);

    m_jobsDue->setSingleShot(true);
    m_jobsDue->setInterval(500);
    connect(m_jobsDue, &QTimer::timeout, this, &FilesView::askForJobs);
    m_returnDue->setSingleShot(true);
    m_returnDue->setInterval(3000);
    connect(m_returnDue, &QTimer::timeout, this, &FilesView::reload);
    connect(&m_watcher, &GuiLib::FolderWatch::folderChanged, this, &FilesView::load);
    connect(m_tree, &QTreeWidget::itemExpanded, this,
            [this](const QTreeWidgetItem *item) { load(item->data(0, Path).toString()); });
    connect(m_tree, &QTreeWidget::itemCollapsed, this,
            [this](const QTreeWidgetItem *item) { m_watcher.removePath(item->data(0, Path).toString()); });
    connect(m_tree, &QTreeWidget::itemActivated, this, [](const QTreeWidgetItem *item) {
        if (!item->data(0, IsFolder).toBool())
            platform::openDocument(item->data(0, Path).toString());
    });
    showRoots({});
}

void FilesView::showBackingFolders(const QList<BackingFolderInfo> &folders)
{
    if (folders != m_folders)
        showRoots(folders);
}

void FilesView::showFolder(const QString &path)
{
    showRoots({{.folderPath = path, .flowId = {}, .elementId = {}, .elementName = QFileInfo(path).fileName()}});
}

void FilesView::showJob(const QString &path)
{
    m_wanted = path;
    const QFileInfo job(path);
    if (QTreeWidgetItem *folder = rowOf(job.path())) {
        folder->setExpanded(true);
        load(job.path());
        return;
    }
    showFolder(job.path());
}

void FilesView::showRoots(const QList<BackingFolderInfo> &folders)
{
    m_folders = folders;
    m_tree->clear();
    if (const QStringList shown = m_watcher.directories(); !shown.isEmpty())
        m_watcher.removePaths(shown);
    for (const BackingFolderInfo &folder : folders) {
        const bool exists = ZECore::FileHandler::isReachable(folder.folderPath) && QFileInfo(folder.folderPath).isDir();
        auto *row = new Row(m_tree);
        row->setText(Name, exists ? u"%1 (%2)"_s.arg(folder.elementName, folder.folderPath)
                                  : folder.elementName + u": "_s + tr("Backing folder not created"));
        row->setIcon(Name, GuiLib::icon(u"elements/Folder"_s));
        row->setFirstColumnSpanned(true);
        row->setData(0, IsFolder, true);
        row->setData(0, Path, folder.folderPath);
        if (!exists)
            continue;
        row->setChildIndicatorPolicy(QTreeWidgetItem::ShowIndicator);
        row->setExpanded(true);
    }
    m_frame->setEmptyText(folders.isEmpty() ? tr("Select a folder in the flow to see its jobs.") : QString());
}

QTreeWidgetItem *FilesView::rowOf(const QString &path) const
{
    for (QTreeWidgetItemIterator row(m_tree); *row; ++row)
        if ((*row)->data(0, Path) == path)
            return *row;
    return nullptr;
}

// Rows are kept by their names, so what is selected and open stays.
QFuture<void> FilesView::load(QString folder)
{
    if (const QTreeWidgetItem *row = rowOf(folder); !row || !row->isExpanded())
        co_return;
    if (!m_watcher.watch(folder))
        m_returnDue->start(); // a share that is gone may come back
    const auto files = co_await GuiLib::filesIn(folder);
    QTreeWidgetItem *parent = rowOf(folder);
    if (!parent || !files)
        co_return;
    QMap<QString, QTreeWidgetItem *> gone;
    for (int i = 0; i < parent->childCount(); ++i)
        gone.insert(parent->child(i)->data(0, Path).toString(), parent->child(i));
    m_tree->setSortingEnabled(false); // once at the end, not with each row
    QList<QTreeWidgetItem *> added;
    bool isBusy = false;
    for (const QFileInfo &file : *files) {
        QTreeWidgetItem *row = gone.take(file.filePath());
        if (row && row->data(Modified, SortKey) == file.lastModified() && row->data(Size, SortKey) == file.size())
            continue;
        if (!row)
            added << (row = new Row);
        fill(*row, file);
        isBusy = true;
    }
    for (const auto &[path, row] : gone.asKeyValueRange()) {
        m_jobs.remove(path);
        delete row;
    }
    parent->addChildren(added);
    m_tree->setSortingEnabled(true);
    if (QTreeWidgetItem *wanted = m_wanted.isEmpty() ? nullptr : rowOf(m_wanted)) {
        m_wanted.clear();
        m_tree->setCurrentItem(wanted);
        m_tree->scrollToItem(wanted);
    }
    m_jobsDue->start();
    if (isBusy)
        m_watcher.lookAgain(folder);
}

void FilesView::fill(QTreeWidgetItem &row, const QFileInfo &file)
{
    const QLocale locale;
    row.setData(0, Path, file.filePath());
    row.setData(0, IsFolder, file.isDir());
    row.setText(Name, JobName::fileNameWithoutPrefix(file.fileName()));
    row.setIcon(Name, file.isDir() ? GuiLib::icon(u"folder"_s) : GuiLib::icon(u"file"_s));
    row.setToolTip(Name, u"<p>"_s + file.filePath().toHtmlEscaped() + u"</p>"_s);
    row.setText(Size, file.isDir() ? QString() : locale.formattedDataSize(file.size()));
    row.setData(Size, SortKey, file.size());
    row.setTextAlignment(Size, Qt::AlignRight | Qt::AlignVCenter);
    row.setText(Type, file.isDir() ? tr("Folder") : file.suffix().toUpper());
    row.setText(Modified, locale.toString(file.lastModified(), QLocale::ShortFormat));
    row.setData(Modified, SortKey, file.lastModified());
    row.setText(Prefix, JobName::getPrefix(file.fileName()));
    row.setChildIndicatorPolicy(file.isDir() ? QTreeWidgetItem::ShowIndicator : QTreeWidgetItem::DontShowIndicator);
    showJobInfo(row);
}

void FilesView::showJobInfo(QTreeWidgetItem &row) const
{
    const auto known = m_jobs.constFind(row.data(0, Path).toString());
    if (known == m_jobs.constEnd())
        return;
    const JobInfoRecord &job = *known;
    const QString texts[] = {job.waitingSince, job.jobState, job.enteredState, job.submitPoint, job.submitted, job.userName};
    for (int i = 0; i < int(std::size(texts)); ++i)
        row.setText(WaitingSince + i, texts[i]);
}

void FilesView::showEvent(QShowEvent *event)
{
    QWidget::showEvent(event);
    m_jobsDue->start();
}

void FilesView::reload()
{
    QStringList open;
    for (QTreeWidgetItemIterator row(m_tree); *row; ++row)
        if ((*row)->isExpanded())
            open << (*row)->data(0, Path).toString();
    for (const QString &folder : std::as_const(open))
        load(folder);
}

// One request for all jobs that the server has not told about yet.
QFuture<void> FilesView::askForJobs()
{
    if (m_isAsking)
        m_jobsDue->start();
    if (m_isAsking || !isVisible())
        co_return;
    QStringList unknown;
    for (QTreeWidgetItemIterator row(m_tree); *row; ++row) // those with a prefix
        if (const QString path = (*row)->data(0, Path).toString(); !(*row)->text(Prefix).isEmpty() && !m_jobs.contains(path))
            unknown << path;
    if (unknown.isEmpty())
        co_return;
    m_isAsking = true;
    const auto jobs = co_await m_requests.jobsInfo(unknown, {});
    m_isAsking = false;
    for (const JobInfoRecord &job : jobs.value_or(QList<JobInfoRecord>()))
        m_jobs.insert(job.jobPath, job);
    m_tree->setSortingEnabled(false);
    for (QTreeWidgetItemIterator row(m_tree); *row; ++row)
        showJobInfo(**row);
    m_tree->setSortingEnabled(true);
}

QFuture<void> FilesView::bring(QStringList paths, QString folder, bool move)
{
    if (paths.isEmpty() || folder.isEmpty())
        co_return;
    const FileOrder order = move ? FileOrder::Move : FileOrder::Copy;
    co_await GuiLib::carryOut(order, paths, folder);
    load(folder);
    for (const BackingFolderInfo &place : m_folders)
        if (!place.elementId.isEmpty() && (folder == place.folderPath || folder.startsWith(place.folderPath + u'/')))
            m_connection.scanNow(place.flowId, place.elementId);
}

QFuture<void> FilesView::remove(QStringList paths)
{
    const GuiLib::Question question{tr("Confirm delete"),
                                    tr("Are you sure you want to delete %n selected item(s)?", nullptr, int(paths.size())),
                                    {tr("Delete"), tr("Cancel")},
                                    {}};
    const auto answer = co_await GuiLib::ask(question);
    if (answer == 0)
        co_await GuiLib::carryOut(FileOrder::Trash, paths);
}

QFuture<void> FilesView::retry(QStringList jobs)
{
    const auto answer = co_await m_connection.retryJobs(jobs);
    if (answer != true)
        GuiLib::tell(tr("Retry failed"), jobs.size() < 2 ? tr("Failed to retry the specified job")
                                                         : tr("Failed to retry some of the specified jobs"));
}

void FilesView::newFolder(const QString &parent)
{
    QString name = tr("New Folder");
    for (int number = 1; QFileInfo::exists(parent + u'/' + name); ++number)
        name = tr("New Folder") + u' ' + QString::number(number);
    if (!QDir(parent).mkdir(name))
        return GuiLib::tell(tr("Cannot create folder"), tr("The folder '%1' cannot be created.").arg(name));
    showJob(parent + u'/' + name);
}

QStringList FilesView::selectedPaths() const
{
    QList<QTreeWidgetItem *> items = m_tree->selectedItems();
    items.removeIf([](const QTreeWidgetItem *item) { return !item->parent(); }); // the folders of the elements themselves
    return pathsOf(items);
}

void FilesView::contextMenuEvent(QContextMenuEvent *event)
{
    const QStringList paths = selectedPaths();
    const QTreeWidgetItem *current = m_tree->currentItem();
    const QString path = current ? current->data(0, Path).toString() : QString();
    const QString folder = m_tree->folderAt(m_tree->viewport()->mapFromGlobal(event->globalPos()));
    const QStringList copied = localPaths(QGuiApplication::clipboard()->mimeData());
    auto *menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    const auto add = [menu, this](const char *icon, const QString &text, bool isEnabled, const std::function<void()> &run) {
        menu->addAction(GuiLib::icon(QLatin1String(icon)), text, this, run)->setEnabled(isEnabled);
    };
    add("file", tr("Open"), paths.size() == 1, [path] { platform::openDocument(path); });
    add("open-outside", tr("Open in Finder/Explorer"), !path.isEmpty(),
        [path] { platform::openFolder(QFileInfo(path).isDir() ? path : QFileInfo(path).path()); });
    add("folder", tr("Select in folders pane"), !folder.isEmpty(), [this, folder] { emit folderChosen(folder); });
    menu->addSeparator();
    const QString problems = problemJobsFolder();
    const auto isJob = [&problems](const QString &path) { return isProblemJob(path, problems); };
    if (const QStringList jobs = problemJobsIn(isJob(path) ? QFileInfo(path).path() : folder, problems); !jobs.isEmpty()) {
        const bool areJobs = !paths.isEmpty() && std::all_of(paths.begin(), paths.end(), isJob);
        add("retry", tr("Retry all"), true, [this, jobs] { retry(jobs); });
        add("retry", tr("Retry job"), areJobs, [this, paths] { retry(paths); });
        menu->addSeparator();
    }
    add("copy", tr("Copy"), !paths.isEmpty(), [paths] {
        auto *content = new QMimeData;
        content->setUrls(urlsOf(paths));
        QGuiApplication::clipboard()->setMimeData(content);
    });
    add("paste", tr("Paste"), !copied.isEmpty() && !folder.isEmpty(), [this, copied, folder] { bring(copied, folder, false); });
    add("delete", tr("Delete"), !paths.isEmpty(), [this, paths] { remove(paths); });
    add("folder-new", tr("New Folder"), !folder.isEmpty(), [this, folder] { newFolder(folder); });
    menu->addSeparator();
    add("", tr("Copy path"), !path.isEmpty(), [path] { QGuiApplication::clipboard()->setText(path); });
    GuiLib::addCopyCommands(*menu, *m_tree);
    menu->addSeparator();
    add("select-all", tr("Select all"), current, [this] { m_tree->selectAll(); });
    add("refresh", tr("Refresh"), true, [this] {
        m_jobs.clear();
        reload();
    });
    menu->popup(event->globalPos());
}

} // namespace Pictora
