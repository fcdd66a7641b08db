/*
 * Puts a file model, its tree and its header into one pane and turns clicks, keys, menu entries
 * and drops into file and server operations. Whichever way folders come in, showRoots() makes them
 * the top rows and drops a job still being waited for. Going to a job takes several steps:
 * showJob() notes the path, and every listing that the model reports brings goToWantedJob() one
 * folder further. Commands that take time are coroutines, which take their paths by value because
 * the caller's may be gone when they resume.
 */
#include "designer/monitoring/files_view.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/job_name.h"
#include "designer/canvas/backing_folders.h"
#include "designer/canvas/flow_samples.h"
#include "designer/connection/server_operation_dialog.h"
#include "designer/monitoring/file_commands.h"
#include "designer/monitoring/files_header.h"
#include "designer/monitoring/files_model.h"
#include "designer/monitoring/files_tree.h"
#include "designer/monitoring/pane_menus.h"
#include "designer/widgets/background.h"
#include "designer/widgets/desktop.h"
#include "designer/widgets/dialogs.h"
#include "designer/widgets/file_copier.h"
#include "designer/widgets/pane_frame.h"
#include "platform/mounts.h"

#include <QClipboard>
#include <QDir>
#include <QGuiApplication>
#include <QVBoxLayout>

using namespace Qt::StringLiterals;
using GuiLib::FileOrder;

namespace Pictora {

namespace {

const QList<QKeySequence> selectAllKeys{QKeySequence(Qt::CTRL | Qt::Key_A)};

// The jobs that the pane shows serve as samples for its custom columns.
class ShownJobs : public FlowSamples
{
public:
    ShownJobs(OstrelConnection &connection, const QList<BackingFolderInfo> &folders) : FlowSamples(connection), m_folders(folders)
    {
    }

protected:
    QList<BackingFolderInfo> sampleFolders() const override { return m_folders; }

private:
    // A copy, so the samples keep to the folders shown when the header asked for them, even if the
    // pane moves on.
    const QList<BackingFolderInfo> m_folders;
};

// Goes by the name alone, without asking the disk, so a folder can count as a job too. makeMenu()
// relies on that.
bool isJobPath(const QString &path)
{
    return !ZECore::JobName::getPrefix(QFileInfo(path).fileName()).isEmpty();
}

// May wait for a share.
QStringList jobPathsIn(const QString &folder)
{
    QStringList jobs;
    // An unreachable folder gives the same empty list as one without jobs, and retry() then ends
    // without a message.
    if (!ZECore::FileHandler::isReachable(folder))
        return jobs;
    for (const QString &name : ZECore::namesIn(folder, ZECore::Names::OfVisible))
        if (isJobPath(name))
            jobs << folder + u'/' + name;
    return jobs;
}

} // namespace

FilesView::FilesView(RequestCollector &requests, OstrelConnection &connection, QWidget *parent)
    : QWidget(parent), m_connection(connection), m_files(new FilesModel(requests, this)), m_tree(new FilesTree(*m_files)),
      m_header(new FilesHeader(*m_tree, *m_files, [this] { return std::make_shared<ShownJobs>(m_connection, m_folders); })),
      m_frame(new GuiLib::PaneFrame(m_tree))
{
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(m_frame);
    setFocusProxy(m_frame);
    m_tree->setContextMenuPolicy(Qt::CustomContextMenu);
    GuiLib::takeMenuKeys(*m_tree, copyKeys + pasteKeys + deleteKeys + selectAllKeys, [this] { return makeMenu(); });
    connect(m_tree, &QWidget::customContextMenuRequested, this,
            [this](QPoint place) { makeMenu()->popup(m_tree->viewport()->mapToGlobal(place)); });
    // Folders are left out because the tree view itself opens and closes them on a double click,
    // and expanding them here would work against that.
    connect(m_tree, &QTreeView::activated, this, [this](const QModelIndex &index) {
        if (!m_files->isFolder(index))
            open(index);
    });
    connect(m_tree, &FilesTree::dropped, this, &FilesView::bring);
    connect(m_files, &FilesModel::listed, this, &FilesView::goToWantedJob);
    showRoots({}, true);
}

void FilesView::showBackingFolders(const QList<BackingFolderInfo> &folders)
{
    // The same folders again change nothing, so a job being waited for is not lost. After
    // showFolder() the lists differ, and the backing folders come back.
    if (folders != m_folders)
        showRoots(folders, true);
}

void FilesView::showFolder(const QString &path)
{
    // With the flow id empty, the tree keeps what it remembers of the flow's open folders. With
    // the element id empty, bring() asks for no scan.
    if (!path.isEmpty())
        showRoots({{.folderPath = path, .flowId = {}, .elementId = {}, .elementName = QFileInfo(path).fileName()}}, false);
}

void FilesView::showJob(const QString &path)
{
    if (path.isEmpty())
        return;
    // The top rows stay if one of them leads to the job. Otherwise the folder of the job becomes
    // the sole top row.
    if (!m_files->nearestIndex(path).isValid())
        showFolder(QFileInfo(path).path());
    // Must come after showFolder(), which clears it by way of showRoots(). The path is cleaned
    // because goToWantedJob() compares it as text.
    m_wanted = QDir::cleanPath(path);
    m_files->listAgain(m_files->path(m_files->nearestIndex(m_wanted)));
    // A closed folder is not listed again by the call above, so no signal would come to start the
    // search.
    goToWantedJob();
}

void FilesView::showRoots(const QList<BackingFolderInfo> &folders, bool areOfElements)
{
    m_folders = folders;
    m_wanted.clear();
    m_tree->showFolders(folders);
    m_header->showJobColumns(areOfElements);
    m_frame->setEmptyText(folders.isEmpty() ? tr("Select a folder in the flow to see its jobs.") : QString());
}

// Is called after each listing, and opens the next folder on the way to the job. A job that has moved on is given up, or its
// folder could not be closed again.
void FilesView::goToWantedJob()
{
    if (m_wanted.isEmpty())
        return;
    const QModelIndex nearest = m_files->nearestIndex(m_wanted);
    const bool isThere = m_files->path(nearest) == m_wanted;
    // For /in/a/job with /in as a closed top row, the first call expands /in, the call after its
    // listing expands /in/a, and the next one finds the job.
    if (!isThere && !m_files->isListed(nearest))
        return m_tree->expand(nearest);
    // Cleared before the row is selected, so that later listings do not pull the user back to it.
    m_wanted.clear();
    if (!isThere)
        return;
    m_tree->setCurrentIndex(nearest);
    m_tree->scrollTo(nearest);
}

GuiLib::PaneMenu *FilesView::makeMenu()
{
    const QItemSelection selection = m_tree->selectionModel()->selection();
    const QPersistentModelIndex first = selection.isEmpty() ? QPersistentModelIndex() : selection.first().topLeft();
    // Persistent, since rows may come and go while the menu is open.
    const QPersistentModelIndex current = m_tree->currentIndex();
    const bool exists = !m_files->path(first).isEmpty();
    // The selection counts ranges, not rows: three neighbouring rows can be one range of height 3,
    // so both tests are needed.
    const bool isOneFolder = selection.size() == 1 && selection.first().height() == 1 && m_files->isFolder(first);
    const QString folder = m_tree->targetFolder(first);
    const QStringList paths = m_tree->selectedPaths();
    const QStringList copied = pathsOnClipboard();

    auto *menu = new GuiLib::PaneMenu(this);
    menu->add("file", tr("Open"), exists && current.isValid(), [this, current] { open(current); });
    menu->addSeparator();
    const QString openOutside = tr("Open in file manager");
    menu->add("open-outside", openOutside, exists, [openOutside, folder] { GuiLib::openFolder(openOutside, folder); });
    menu->add("folder", tr("Select in folders pane"), isOneFolder, [this, folder] { emit folderChosen(folder); });
    menu->addSeparator();
    const bool isJobFolder = m_files->isFolder(first) && isJobPath(folder);
    // For a job that is itself a folder, such as /p/job, "Retry all" means its neighbours in /p
    // and not the contents of the job.
    addRetryCommands(*menu, isJobFolder ? QFileInfo(folder).path() : folder, paths);
    menu->add("", tr("Copy path"), first.isValid(), [this] { copyPaths(); });
    menu->addCopyCommands(*m_tree);
    menu->addSeparator();
    menu->add("copy", tr("Copy"), !paths.isEmpty(), [paths] { copyToClipboard(paths); }, copyKeys);
    menu->add(
        "paste", tr("Paste"), !copied.isEmpty() && !folder.isEmpty(), [this, copied, folder] { bring(copied, folder, false); },
        pasteKeys);
    menu->add("delete", tr("Delete"), !paths.isEmpty(), [this, paths] { askAndDelete(*this, paths); }, deleteKeys);
    menu->addSeparator();
    menu->add("folder-new", tr("New Folder"), isOneFolder, [this, folder] { makeFolder(folder); });
    menu->addSeparator();
    menu->add("select-all", tr("Select all"), true, [this] { m_tree->selectAll(); }, selectAllKeys);
    menu->addSeparator();
    menu->add("refresh", tr("Refresh"), true, [this] { m_files->refresh(); });
    return menu;
}

void FilesView::addRetryCommands(GuiLib::PaneMenu &menu, const QString &folder, const QStringList &paths)
{
    const QString problems = problemJobsFolder();
    if (!platform::isWithin(folder, problems))
        return;
    const auto isProblemJob = [&problems](const QString &path) { return platform::isWithin(path, problems) && isJobPath(path); };
    menu.add("retry", tr("Retry all"), true, [this, folder] { retryAll(folder); });
    // One selected path that is no problem job hides the command. The test for emptiness is needed
    // because all_of() is true of an empty list.
    if (!paths.isEmpty() && std::all_of(paths.begin(), paths.end(), isProblemJob))
        menu.add("retry", tr("Retry job"), true, [this, paths] { retry(paths); });
    menu.addSeparator();
}

void FilesView::open(const QModelIndex &index)
{
    if (m_files->isFolder(index))
        m_tree->expand(index.siblingAtColumn(0));
    else if (const QString path = m_files->path(index); !path.isEmpty())
        GuiLib::openDocument(tr("Open"), path);
}

void FilesView::copyPaths()
{
    QStringList lines;
    // Unlike selectedPaths(), this includes top rows and rows that lie in a selected folder, one
    // line for each.
    for (const QModelIndex &row : m_tree->selectionModel()->selectedRows())
        lines << (m_files->path(row).isEmpty() ? tr("Backing folder not created") : m_files->path(row));
    QGuiApplication::clipboard()->setText(lines.join(u'\n'));
}

QFuture<void> FilesView::bring(QStringList paths, QString folder, bool isMove)
{
    const FileOrder order = isMove ? FileOrder::Move : FileOrder::Copy;
    co_await GuiLib::carryOut(order, paths, folder);
    for (const BackingFolderInfo &place : std::as_const(m_folders))
        if (!place.elementId.isEmpty() && platform::isWithin(folder, QDir::cleanPath(place.folderPath)))
            m_connection.scanNow(place.flowId, place.elementId);
}

QFuture<void> FilesView::retryAll(QString folder)
{
    const auto jobs = co_await GuiLib::inBackground(jobPathsIn, folder);
    retry(jobs.value_or(QStringList()));
}

QFuture<void> FilesView::retry(QStringList jobs)
{
    if (jobs.isEmpty())
        co_return;
    const auto answer = co_await retryJobsInTurn(m_connection, jobs);
    if (answer != Reply::Yes)
        GuiLib::tell(tr("Retry failed"), jobs.size() < 2 ? tr("Failed to retry the specified job")
                                                         : tr("Failed to retry some of the specified jobs"));
    // Done after a failure too, as some of the jobs may have been retried by then.
    m_files->refresh();
}

QFuture<void> FilesView::makeFolder(QString parentFolder)
{
    const auto made = co_await askForNewFolder(*this, parentFolder);
    // Without a new folder the path is empty, and showJob() does nothing. Otherwise it lists the
    // parent again and selects the folder as it would a job.
    showJob(made.value_or(QString()));
}

} // namespace Pictora
