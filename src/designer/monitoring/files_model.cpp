/*
 * Shows folders and their files as a tree and adds what the server knows about the jobs among
 * them. Opening a folder starts a listing in the background, whose differences are applied to the
 * rows, sorted in and reported to the views. Painting a job, or sorting by a job column, queues a
 * question for it, and takeJobs() puts the answer into the rows. Nodes own their children, while
 * m_openFolders finds the open ones by id, so that work that has been waiting can tell whether its
 * folder is still there.
 */
#include "designer/monitoring/files_model.h"

#include "corekit/files/job_name.h"
#include "designer/monitoring/file_commands.h"
#include "designer/monitoring/job_questions.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/labels.h"
#include "designer/widgets/name_order.h"
#include "designer/widgets/tones.h"

#include <QDeadlineTimer>
#include <QDir>

using namespace Qt::StringLiterals;
using ZECore::JobInfoRecord, ZECore::JobName;

namespace Pictora {

namespace {

// A listing that took 200 ms is followed by a rest of 2 s, and from 1 s upwards the rest stays at
// 10 s.
constexpr int timesLongerRest = 10;
constexpr std::chrono::milliseconds longestRest(10000);

QIcon truthIcon(const QString &value)
{
    // The whole value must be one of the four words, in upper or lower case. Anything else gets no
    // picture.
    const QString word = value.toLower();
    if (word == "true"_L1 || word == "yes"_L1)
        return GuiLib::icon(u"marks/true"_s);
    return word == "false"_L1 || word == "no"_L1 ? GuiLib::icon(u"marks/false"_s) : QIcon();
}

} // namespace

// A row of the tree, or its invisible root. The parent holds it by unique_ptr, so sorting moves
// the pointer and not the node. Model indexes and m_openFolders rely on that fixed address.
struct FilesModel::Node
{
    // The order matters: arranging a folder puts its rows into these groups.
    enum Place { Sorted, Unsorted, Gone };

    // Null for the root alone.
    Node *parent = nullptr;
    // The place in the parent's children. Each sort renumbers it, and indexes are made from it.
    int row = 0;
    Place place = Unsorted;

    // For a top row this is the name of the element.
    QString name;
    // Empty for an element that has no backing folder yet.
    QString path;
    // Empty for a top row and for a name without a prefix, and then the server isn't asked.
    QString prefix;
    GuiLib::FileState file;
    double sortNumber = 0;
    // Set for columns that sort by text. It is compared when the numbers are equal.
    std::optional<QCollatorSortKey> sortText;

    // Null until the server has answered. A later question leaves the old answer visible
    // meanwhile.
    std::unique_ptr<JobInfoRecord> job;
    // Keeps repeated painting from asking again. It is cleared by a refresh, a change of the file
    // or a failed question.
    bool isAskedFor = false;

    // What follows is used by folders only. The id is 0 while the folder is closed.
    int id = 0;
    std::vector<std::unique_ptr<Node>> children;
    // Points into children. A row that is gone leaves this map at once, but children a little
    // later.
    QHash<QString, Node *> childrenByName;
    // The content at the last applied listing, with which the next one is compared. It outlives
    // closing, as the rows do.
    GuiLib::FolderListing listing;
    bool isBeingListed = false;
    // Set when a listing is wanted while another is running.
    bool isListingOutdated = false;

    // Until then, changes wait.
    QDeadlineTimer rest;

    bool isTopRow() const { return parent && !parent->parent; }
};

FilesModel::FilesModel(RequestCollector &requests, QObject *parent)
    : QAbstractItemModel(parent), m_root(std::make_unique<Node>()),
      m_questions(std::make_unique<JobQuestions>(requests, m_columns))
{
    connect(m_questions.get(), &JobQuestions::answered, this, &FilesModel::takeJobs);
    // They are asked about again when they are next painted.
    connect(m_questions.get(), &JobQuestions::unanswered, this, [this](const QStringList &paths) {
        // One path can stand for several rows.
        for (const QString &path : paths)
            for (Node *job : jobsAt(path))
                job->isAskedFor = false;
    });
    connect(&m_watch, &GuiLib::FolderWatch::folderChanged, this, &FilesModel::followChange);
}

// Defined here, where Node is complete and can be deleted by its unique_ptr.
FilesModel::~FilesModel() = default;

FilesModel::Node &FilesModel::nodeOf(const QModelIndex &index) const
{
    return index.isValid() ? *static_cast<Node *>(index.internalPointer()) : *m_root;
}

QModelIndex FilesModel::indexOf(const Node &node, int column) const
{
    // The root has no parent and is represented by the invalid index, which nodeOf() turns back
    // into the root.
    return node.parent ? createIndex(node.row, column, &node) : QModelIndex();
}

QModelIndex FilesModel::index(int row, int column, const QModelIndex &parent) const
{
    const auto &children = nodeOf(parent).children;
    const bool exists = row >= 0 && size_t(row) < children.size() && column >= 0 && column < columns;
    return exists ? createIndex(row, column, children[size_t(row)].get()) : QModelIndex();
}

QModelIndex FilesModel::parent(const QModelIndex &index) const
{
    return index.isValid() ? indexOf(*nodeOf(index).parent) : QModelIndex();
}

int FilesModel::rowCount(const QModelIndex &parent) const
{
    // By the convention of Qt's models, children hang on the first column alone.
    return parent.column() > 0 ? 0 : int(nodeOf(parent).children.size());
}

bool FilesModel::hasChildren(const QModelIndex &parent) const
{
    // A closed folder says yes before anything is known of its content, so that views let the user
    // expand it.
    return !parent.isValid() || (parent.column() == 0 && isFolder(parent));
}

Qt::ItemFlags FilesModel::flags(const QModelIndex &index) const
{
    if (!index.isValid())
        return Qt::NoItemFlags;
    const Qt::ItemFlags usual = Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemIsDragEnabled;
    return nodeOf(index).file.isFolder ? usual : usual | Qt::ItemNeverHasChildren;
}

QString FilesModel::path(const QModelIndex &index) const
{
    return nodeOf(index).path;
}

bool FilesModel::isFolder(const QModelIndex &index) const
{
    return nodeOf(index).file.isFolder;
}

// From the path up to a top row, and down again as far as there are rows.
QModelIndex FilesModel::nearestIndex(const QString &path) const
{
    // With the top row "/jobs", the path "/jobs/a/b" is shortened to "/jobs/a" and then to
    // "/jobs". The names a and b are then looked up on the way down.
    qsizetype end = path.size();
    while (end > 0 && !m_topRows.contains(path.first(end)))
        end = path.lastIndexOf(u'/', end - 1);
    // A path without a further slash ends at -1. The empty key that remains is that of a top row
    // for "/", if there is one.
    end = std::max<qsizetype>(end, 0);
    const Node *node = m_topRows.value(path.first(end));
    if (!node)
        return {};
    for (const QString &name : path.mid(end).split(u'/', Qt::SkipEmptyParts)) {
        // The last row found is the answer, even when the rest of the path has no row.
        if (!node->childrenByName.contains(name))
            break;
        node = node->childrenByName.value(name);
    }
    return indexOf(*node);
}

// Cells and titles

QVariant FilesModel::data(const QModelIndex &index, int role) const
{
    Node &node = nodeOf(index);
    const int column = index.column();
    switch (role) {
    case Qt::DisplayRole:
        // Asking on display limits the questions to rows that a view really draws, unless a job
        // column is sorted.
        wantInfo(node);
        return textOf(node, column);
    case Qt::DecorationRole: {
        const QIcon picture = iconOf(node, column);
        return picture.isNull() ? QVariant() : picture;
    }
    case Qt::ToolTipRole:
        return GuiLib::plainToolTip(column == Name ? node.path : textOf(node, column));
    case Qt::ForegroundRole:
        // Without an answer the prefix keeps its usual colour, since nothing is known against the
        // ticket yet.
        return column == Prefix && node.job && !node.job->jobTicketIsValid ? GuiLib::tone(GuiLib::Tone::Problem) : QVariant();
    case Qt::TextAlignmentRole:
        return column == Size ? int(Qt::AlignRight | Qt::AlignVCenter) : QVariant();
    default:
        return {};
    }
}

QString FilesModel::textOf(const Node &node, int column) const
{
    const QLocale locale;
    if (node.isTopRow()) {
        // Reads like "Scan [12] (/backing/1)". The number counts the rows at hand, so it is 0
        // before the first listing.
        const QString where = node.path.isEmpty() ? tr("Backing folder not created") : node.path;
        return column == Name ? u"%1 [%2] (%3)"_s.arg(node.name, locale.toString(qint64(node.children.size())), where)
                              : QString();
    }
    switch (column) {
    case Name:
        // In folders of elements the prefix has its own column. In plain folders the name stays
        // whole.
        return m_isOfElements ? JobName::fileNameWithoutPrefix(node.name) : node.name;
    case Size:
        return node.file.isFolder ? QString() : locale.formattedDataSize(node.file.size);
    case Type:
        return node.file.isFolder ? tr("Folder") : QFileInfo(node.name).suffix().toUpper();
    case Modified:
        return locale.toString(QDateTime::fromMSecsSinceEpoch(node.file.modified), QLocale::ShortFormat);
    case Prefix:
        return node.prefix;
    default:
        break;
    }
    if (!node.job)
        return {};
    const QDateTime time = FilesColumns::jobTime(*node.job, column);
    // Line breaks become blanks, so that the text fits on the row's single line.
    return time.isValid() ? locale.toString(time, QLocale::ShortFormat)
                          : FilesColumns::jobField(*node.job, column).replace(u'\n', u' ');
}

QIcon FilesModel::iconOf(const Node &node, int column) const
{
    if (column >= FirstCustom && node.job)
        return truthIcon(FilesColumns::jobField(*node.job, column));
    if (column != Name)
        return {};
    if (node.isTopRow())
        return GuiLib::icon(u"elements/Folder"_s);
    if (!node.file.isFolder)
        return GuiLib::icon(u"file"_s);
    // A folder with a prefix counts as a job until the server says that its ticket is invalid,
    // which avoids a wrong picture while the answer is on its way.
    const bool isJob = !node.prefix.isEmpty() && (!node.job || node.job->jobTicketIsValid);
    if (!isJob)
        return GuiLib::icon(u"folder"_s);
    const bool isOpen = node.id != 0;
    return GuiLib::icon(isOpen ? u"folder-job-open"_s : u"folder-job"_s);
}

QVariant FilesModel::headerData(int section, Qt::Orientation, int role) const
{
    if (role == Qt::ToolTipRole)
        return FilesColumns::help(section);
    return role == Qt::DisplayRole ? m_columns.title(section) : QVariant();
}

void FilesModel::setCustomTitle(int column, const QString &title)
{
    m_columns.setCustomTitle(column, title);
    emit headerDataChanged(Qt::Horizontal, column, column);
}

void FilesModel::setCustomValue(int column, const ZECore::JobInfoPair &value)
{
    m_columns.setCustomValue(column, value);
    // The jobs' present values belong to the old definition, so they are asked for anew.
    refresh();
}

// Listing

void FilesModel::setFolders(const QList<BackingFolderInfo> &folders)
{
    beginResetModel();
    // Done while the nodes still exist, since the map points to them and they are freed with the
    // old root below.
    for (const Node *folder : std::as_const(m_openFolders))
        m_watch.forget(folder->path);
    // A listing still under way finds its id missing afterwards and drops its result. Ids go on
    // counting and are not used twice.
    m_openFolders.clear();
    m_root = std::make_unique<Node>();
    m_topRows.clear();
    m_questions->forgetAll();
    // The first folder decides for the whole list, so folders of elements and plain ones must not
    // be mixed.
    m_isOfElements = !folders.value(0).elementId.isEmpty();
    for (const BackingFolderInfo &folder : folders) {
        Node &top = *m_root->children.emplace_back(std::make_unique<Node>());
        top.parent = m_root.get();
        top.row = int(m_root->children.size()) - 1;
        top.name = folder.elementName;
        top.path = QDir::cleanPath(folder.folderPath);
        // An element without a folder still gets a row, but one that can't be opened.
        top.file.isFolder = !top.path.isEmpty();
        if (!top.file.isFolder)
            continue;
        // The key has no slash at its end, so "/" is kept under the empty text, as nearestIndex()
        // expects.
        Node *&first = m_topRows[top.path.endsWith(u'/') ? top.path.chopped(1) : top.path];
        // When elements share a folder, the first of them is the one that a path leads to.
        if (!first)
            first = &top;
    }
    endResetModel();
}

void FilesModel::open(const QModelIndex &index)
{
    Node &folder = nodeOf(index);
    if (folder.id != 0 || !folder.file.isFolder)
        return;
    // Each opening gets a new id, so that a listing begun before the folder was closed can't be
    // taken for one of this opening.
    folder.id = ++m_lastFolderId;
    // Such an older listing returns without clearing the flag, and list() would then wait for it
    // forever.
    folder.isBeingListed = false;
    m_openFolders.insert(folder.id, &folder);
    list(folder.id);
}

void FilesModel::close(const QModelIndex &index)
{
    Node &folder = nodeOf(index);
    // The id becomes 0 in the same step. A folder already closed has no entry under 0, so nothing
    // more happens.
    if (!m_openFolders.remove(std::exchange(folder.id, 0)))
        return;
    const auto isSameFolder = [&folder](const Node *other) { return other->path == folder.path; };
    // Another open row may show the same path and still needs the watch.
    if (std::none_of(m_openFolders.begin(), m_openFolders.end(), isSameFolder))
        m_watch.forget(folder.path);
}

void FilesModel::forget(Node &node)
{
    // Must happen before the node is deleted, or m_openFolders would keep a pointer to freed
    // memory.
    if (node.id != 0)
        close(indexOf(node));
    for (const auto &child : node.children)
        forget(*child);
}

void FilesModel::refresh()
{
    m_questions->forgetAll();
    for (Node *folder : m_openFolders.values()) {
        // Clearing the marks and announcing a change makes views paint again, and painting asks
        // the server.
        for (const auto &child : folder->children)
            child->isAskedFor = false;
        wantInfoForSorting(*folder);
        if (!folder->children.empty())
            emit dataChanged(indexOf(*folder->children.front()), indexOf(*folder->children.back(), columns - 1));
    }
    for (const int id : m_openFolders.keys())
        list(id);
}

// To list a folder of many thousand jobs at each change would keep a processor busy.
void FilesModel::followChange(const QString &path)
{
    // A folder at rest is not listed now. The change is passed to lookAgain(), so that it isn't
    // lost.
    const auto isResting = [&path](const Node *folder) { return folder->path == path && !folder->rest.hasExpired(); };
    if (std::any_of(m_openFolders.begin(), m_openFolders.end(), isResting))
        m_watch.lookAgain(path);
    else
        listAgain(path);
}

void FilesModel::listAgain(const QString &path)
{
    // The ids are gathered first, so that list() doesn't run while the map is being walked.
    QList<int> ids;
    for (const Node *folder : std::as_const(m_openFolders)) {
        if (folder->path == path)
            ids << folder->id;
    }
    for (const int id : std::as_const(ids))
        list(id);
}

bool FilesModel::isListed(const QModelIndex &index) const
{
    const Node &node = nodeOf(index);
    // A closed folder counts as not listed even if it still has rows, since these may be old.
    return !node.file.isFolder || (node.id != 0 && !node.isBeingListed && !node.isListingOutdated);
}

QFuture<void> FilesModel::list(int folderId)
{
    // The id and not a pointer is carried across the wait, because the folder may be closed or
    // deleted meanwhile.
    Node *folder = m_openFolders.value(folderId);
    if (!folder)
        co_return;
    // A second call during a listing finds the first flag set, marks the result as outdated and
    // leaves. The running listing then has the watch look again when it ends.
    folder->isListingOutdated = folder->isBeingListed;
    if (std::exchange(folder->isBeingListed, true))
        co_return;
    // Watching begins before reading, so that a change during the listing is noticed.
    const bool isWatched = m_watch.watch(folder->path);
    const auto changes = co_await GuiLib::changesIn(folder->path, folder->listing);
    // The old pointer may be dangling by now and must be looked up again.
    folder = m_openFolders.value(folderId);
    if (!folder)
        co_return;
    folder->isBeingListed = false;

    // A folder that is gone may come back, and a file that has just changed may still be growing.
    if (!isWatched || !changes || !changes->changed.isEmpty() || folder->isListingOutdated)
        m_watch.lookAgain(folder->path);
    if (changes) {
        folder->rest.setRemainingTime(std::min(timesLongerRest * changes->time, longestRest));
        apply(*folder, *changes);
    }
    // Sent also when the listing failed, but not when the folder was closed meanwhile.
    emit listed();
}

void FilesModel::apply(Node &folder, const GuiLib::FolderChanges &changes)
{
    // Without differences no signal goes out, so views needn't lay out their rows again.
    if (changes.changed.isEmpty() && changes.removed.isEmpty())
        return;
    emit aboutToList();
    folder.listing = changes.listing;
    // The row is just marked here and leaves children in removeGoneRows(). A removed name must
    // have a row, or take() gives null.
    for (const QString &name : changes.removed)
        folder.childrenByName.take(name)->place = Node::Gone;
    std::vector<std::unique_ptr<Node>> added;
    for (const QString &name : changes.changed) {
        const GuiLib::FileState file = changes.listing.value(name);
        // A new name gets a null entry here, which is filled through this reference.
        Node *&node = folder.childrenByName[name];
        // When a file has become a folder or the other way round, the old row goes and a new one
        // comes, as a node keeps its kind for life.
        if (node && node->file.isFolder != file.isFolder)
            std::exchange(node, nullptr)->place = Node::Gone;
        if (!node) {
            node = added.emplace_back(std::make_unique<Node>()).get();
            node->parent = &folder;
            // With 5 rows at hand the first new one gets 5 + 1 - 1 = 5, right behind the last.
            node->row = int(folder.children.size() + added.size()) - 1;
            node->name = name;
            node->path = (folder.path.endsWith(u'/') ? folder.path : folder.path + u'/') + name;
            node->prefix = JobName::getPrefix(name);
        }
        node->file = file;
        node->place = Node::Unsorted;
        // A changed job may have changed for the server too, so it is asked about again.
        node->isAskedFor = false;
    }
    if (!added.empty()) {
        // New rows go to the end as one block, which takes one signal, and arrange() then moves
        // them to their places.
        beginInsertRows(indexOf(folder), added.front()->row, added.back()->row);
        std::move(added.begin(), added.end(), std::back_inserter(folder.children));
        endInsertRows();
    }
    // Comes before the removal, because it gathers the gone rows at the end, where one signal can
    // remove them together.
    arrange({&folder});
    removeGoneRows(folder);
    wantInfoForSorting(folder);
}

// Sorting

void FilesModel::sort(int column, Qt::SortOrder order)
{
    // Qt passes -1 for no sorting, which here means by name.
    m_sortColumn = std::max(0, column);
    m_sortOrder = order;
    QList<Node *> folders;
    for (const auto &top : m_root->children)
        folders << top.get();
    // The list grows while it is walked, hence the index. Closed folders that still have rows are
    // included, or they would show the old order when reopened.
    for (qsizetype i = 0; i < folders.size(); ++i) {
        for (const auto &child : folders[i]->children) {
            // Keys of the former column are of no use, so each row gets a new one.
            child->place = Node::Unsorted;
            if (!child->children.empty())
                folders << child.get();
        }
    }
    arrange(folders);
    for (Node *folder : std::as_const(folders))
        wantInfoForSorting(*folder);
}

void FilesModel::setSortKey(Node &node) const
{
    node.sortNumber = 0;
    node.sortText.reset();
    // Stays invalid for a column without times and for a job without an answer. Such rows go by
    // text, with the number 0.
    const QDateTime time = node.job ? FilesColumns::jobTime(*node.job, m_sortColumn) : QDateTime();
    if (m_sortColumn == Size) {
        node.sortNumber = node.file.isFolder ? 0 : double(node.file.size);
    } else if (m_sortColumn == Modified) {
        node.sortNumber = double(node.file.modified);
    } else if (time.isValid()) {
        node.sortNumber = double(time.toMSecsSinceEpoch());
    } else {
        const QString text = textOf(node, m_sortColumn);
        node.sortText = GuiLib::nameOrder().sortKey(text);
        // Custom values that are numbers sort as such, so 9 comes before 10. Other texts count as
        // 0. A value like "nan" is kept out, because it compares with nothing and would upset the
        // sort.
        if (const double number = m_sortColumn >= FirstCustom ? text.toDouble() : 0; std::isfinite(number))
            node.sortNumber = number;
    }
}

// All folders at once, since each change of the layout asks for all rows that views remember.
void FilesModel::arrange(const QList<Node *> &folders)
{
    // Must precede the sorting, so that views can save their selected and expanded rows as
    // persistent indexes.
    emit layoutAboutToBeChanged({}, VerticalSortHint);
    for (Node *folder : folders)
        sortRows(*folder);
    const QModelIndexList before = persistentIndexList();
    QModelIndexList after;
    // The old index still points to its node, and the node already knows its new row.
    for (const QModelIndex &index : before)
        after << indexOf(nodeOf(index), index.column());
    changePersistentIndexList(before, after);
    emit layoutChanged({}, VerticalSortHint);
}

// Sorts only the rows that are new or have changed, and merges them with the others. Rows that are gone move to the end.
void FilesModel::sortRows(Node &folder) const
{
    const auto comesFirst = [isAscending = m_sortOrder == Qt::AscendingOrder](const auto &left, const auto &right) {
        // Folders stay above files in both directions, since this test comes before the two sides
        // are swapped.
        if (left->file.isFolder != right->file.isFolder)
            return left->file.isFolder;
        const Node &one = isAscending ? *left : *right;
        const Node &other = isAscending ? *right : *left;
        if (one.sortNumber != other.sortNumber)
            return one.sortNumber < other.sortNumber;
        const int byText = one.sortText && other.sortText ? one.sortText->compare(*other.sortText) : 0;
        // The name settles a tie, so that rows with equal keys have a fixed order.
        return byText != 0 ? byText < 0 : one.name < other.name;
    };
    auto &rows = folder.children;
    // Stable, because the rows already sorted must keep their order for the merge.
    const auto unsorted =
        std::stable_partition(rows.begin(), rows.end(), [](const auto &row) { return row->place == Node::Sorted; });
    const auto gone = std::partition(unsorted, rows.end(), [](const auto &row) { return row->place == Node::Unsorted; });
    std::for_each(unsorted, gone, [this](const auto &row) {
        setSortKey(*row);
        row->place = Node::Sorted;
    });
    std::sort(unsorted, gone, comesFirst);
    // With 3 new rows among 10000, just the 3 are sorted, followed by a single pass over the
    // whole.
    std::inplace_merge(rows.begin(), unsorted, gone, comesFirst);
    int number = 0;
    // Gone rows are numbered too, since their indexes must stay right until they are removed.
    for (const auto &row : rows)
        row->row = number++;
}

void FilesModel::removeGoneRows(Node &folder)
{
    auto &rows = folder.children;
    // Relies on arrange() having run: from the first gone row on, the others are gone as well.
    const auto gone = std::ranges::find(rows, Node::Gone, [](const auto &row) { return row->place; });
    if (gone == rows.end())
        return;
    // Closes open folders below these rows while their nodes still exist.
    std::for_each(gone, rows.end(), [this](const auto &row) { forget(*row); });
    beginRemoveRows(indexOf(folder), (*gone)->row, rows.back()->row);
    rows.erase(gone, rows.end());
    endRemoveRows();
}

// What the server knows

void FilesModel::wantInfo(Node &node) const
{
    // The mark is set in the same step as it is tested, so a job is passed on once until something
    // clears it.
    if (node.prefix.isEmpty() || std::exchange(node.isAskedFor, true))
        return;
    m_questions->want(node.path);
}

void FilesModel::wantInfoForSorting(Node &folder) const
{
    // A sort by a job column needs the values of rows that no view has painted. For the other
    // columns, painting is enough.
    if (m_sortColumn >= WaitingSince)
        for (const auto &child : folder.children)
            wantInfo(*child);
}

// Where a job is shown: elements can share a folder.
QList<FilesModel::Node *> FilesModel::jobsAt(const QString &path) const
{
    QList<Node *> jobs;
    // The name finds the row quickly. The path is compared afterwards, since other open folders
    // may hold the same name.
    const QString name = path.section(u'/', -1);
    for (const Node *folder : m_openFolders) {
        Node *child = folder->childrenByName.value(name);
        if (child && child->path == path)
            jobs << child;
    }
    return jobs;
}

void FilesModel::takeJobs(const QList<JobInfoRecord> &records)
{
    // New answers can move a row when a job column is sorted. Otherwise it is enough to repaint.
    const bool changesOrder = m_sortColumn >= WaitingSince;
    // A set, so that a folder with many answered jobs is arranged or repainted once.
    QSet<Node *> folders;
    for (const JobInfoRecord &record : records) {
        for (Node *job : jobsAt(record.jobPath)) {
            job->job = std::make_unique<JobInfoRecord>(record);
            job->place = changesOrder ? Node::Unsorted : Node::Sorted;
            folders.insert(job->parent);
        }
    }
    if (changesOrder)
        return arrange(folders.values());
    // Covers all rows from the first to the last. A folder in the set holds at least the answered
    // job, so neither end is missing.
    for (const Node *folder : std::as_const(folders))
        emit dataChanged(indexOf(*folder->children.front()), indexOf(*folder->children.back(), columns - 1));
}

} // namespace Pictora
