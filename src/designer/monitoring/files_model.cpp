#include "designer/monitoring/files_model.h"

#include "corekit/base/time_text.h"
#include "corekit/files/job_name.h"
#include "designer/connection/request_collector.h"
#include "designer/monitoring/file_commands.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/icons.h"
#include "designer/widgets/labels.h"
#include "designer/widgets/name_order.h"
#include "designer/widgets/tones.h"

#include <QDir>
#include <QTimer>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;
using ZECore::JobInfoRecord, ZECore::JobName;

namespace Pictora {

namespace {

constexpr int mostJobsInRequest = 500;

const char customColumnHelp[] =
    QT_TRANSLATE_NOOP("Pictora::FilesModel", "A user-configurable value calculated through variables or a script expression");

// In the order of FilesModel::Column.
const struct
{
    const char *title;
    const char *help;
} fileColumns[FilesModel::columns] = {
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Name"),
     QT_TRANSLATE_NOOP(
         "Pictora::FilesModel",
         "Name of the file or folder represented by the row\nFor a job file or folder the unique name prefix is removed")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Size"),
     QT_TRANSLATE_NOOP("Pictora::FilesModel", "The file size in bytes for job files and regular files")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Type"),
     QT_TRANSLATE_NOOP("Pictora::FilesModel", "The file type or 'folder' as retrieved from the operating system")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Modified"),
     QT_TRANSLATE_NOOP("Pictora::FilesModel", "The date/time the folder or file was last modified")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Job prefix"),
     QT_TRANSLATE_NOOP("Pictora::FilesModel", "The unique name prefix for job files and job folders; blank otherwise\nThis field "
                                              "is shown in red if there is no corresponding valid job ticket")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Waiting since"),
     QT_TRANSLATE_NOOP("Pictora::FilesModel", "The date/time the job arrived in this backing folder")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "State"),
     QT_TRANSLATE_NOOP("Pictora::FilesModel", "The name of the state currently attached to the job, or blank if there is none")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Entered state"),
     QT_TRANSLATE_NOOP("Pictora::FilesModel",
                       "The date/time the job entered the state currently attached to it, or blank if there is none")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Submit point"),
     QT_TRANSLATE_NOOP("Pictora::FilesModel", "The name of the submit point through which the job was submitted,\nor blank if it "
                                              "wasn't submitted through a submit point")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Submitted"),
     QT_TRANSLATE_NOOP(
         "Pictora::FilesModel",
         "The date/time the job was submitted through a submit point,\nor blank if it wasn't submitted through a submit point")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "User name"),
     QT_TRANSLATE_NOOP("Pictora::FilesModel", "The name of the user associated with the job, or blank if there is none")},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Custom 1"), customColumnHelp},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Custom 2"), customColumnHelp},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Custom 3"), customColumnHelp},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Custom 4"), customColumnHelp},
    {QT_TRANSLATE_NOOP("Pictora::FilesModel", "Custom 5"), customColumnHelp},
};

QString customValueKey(int column, const QString &part)
{
    return u"FilesPane/CustomColumnValues/%1/%2"_s.arg(FilesModel::columnId(column), part);
}

QString customTitleKey(int column)
{
    return u"FilesPane/CustomHeaderNames/"_s + FilesModel::columnId(column);
}

// As the server has sent it.
QString jobField(const JobInfoRecord &job, int column)
{
    constexpr QString JobInfoRecord::*fields[] = {&JobInfoRecord::waitingSince, &JobInfoRecord::jobState,
                                                  &JobInfoRecord::enteredState, &JobInfoRecord::submitPoint,
                                                  &JobInfoRecord::submitted,    &JobInfoRecord::userName};
    return column < FilesModel::FirstCustom ? job.*fields[column - FilesModel::WaitingSince]
                                            : job.custom[column - FilesModel::FirstCustom];
}

// Invalid for a column that holds no time.
QDateTime jobTime(const JobInfoRecord &job, int column)
{
    const bool isTime =
        column == FilesModel::WaitingSince || column == FilesModel::EnteredState || column == FilesModel::Submitted;
    return isTime ? ZECore::fromTicketTime(jobField(job, column)) : QDateTime();
}

QIcon truthIcon(const QString &value)
{
    const QString word = value.toLower();
    if (word == "true"_L1 || word == "yes"_L1)
        return GuiLib::icon(u"marks/true"_s);
    return word == "false"_L1 || word == "no"_L1 ? GuiLib::icon(u"marks/false"_s) : QIcon();
}

} // namespace

struct FilesModel::Node
{
    // The order matters: arranging a folder puts its rows into these groups.
    enum Place { Sorted, Unsorted, Gone };

    Node *parent = nullptr;
    int row = 0;
    Place place = Unsorted;

    // For a top row this is the name of the element.
    QString name;
    QString path;
    QString prefix;
    GuiLib::FileState file;
    double sortNumber = 0;
    std::optional<QCollatorSortKey> sortText;

    std::unique_ptr<JobInfoRecord> job;
    bool isAskedFor = false;

    // What follows is used by folders only. The id is 0 while the folder is closed.
    int id = 0;
    std::vector<std::unique_ptr<Node>> children;
    QHash<QString, Node *> childrenByName;
    GuiLib::FolderListing listing;
    bool isBeingListed = false;
    bool isListingOutdated = false;

    bool isTopRow() const { return parent && !parent->parent; }
};

FilesModel::FilesModel(RequestCollector &requests, QObject *parent)
    : QAbstractItemModel(parent), m_requests(requests), m_root(std::make_unique<Node>()), m_askDue(new QTimer(this))
{
    for (int column = FirstCustom; column < columns; ++column) {
        m_customValues.append({GuiLib::readDesignerSetting(customValueKey(column, u"Editor"_s)).toString(),
                               GuiLib::readDesignerSetting(customValueKey(column, u"Expression"_s)).toString()});
        m_customTitles << GuiLib::readDesignerSetting(customTitleKey(column)).toString();
    }
    m_askDue->setSingleShot(true);
    m_askDue->setInterval(500ms);
    connect(m_askDue, &QTimer::timeout, this, &FilesModel::askForJobs);
    connect(&m_watch, &GuiLib::FolderWatch::folderChanged, this, &FilesModel::listAgain);
}

FilesModel::~FilesModel() = default;

FilesModel::Node &FilesModel::nodeOf(const QModelIndex &index) const
{
    return index.isValid() ? *static_cast<Node *>(index.internalPointer()) : *m_root;
}

QModelIndex FilesModel::indexOf(const Node &node, int column) const
{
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
    return parent.column() > 0 ? 0 : int(nodeOf(parent).children.size());
}

bool FilesModel::hasChildren(const QModelIndex &parent) const
{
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
    qsizetype end = path.size();
    while (end > 0 && !m_topRows.contains(path.first(end)))
        end = path.lastIndexOf(u'/', end - 1);
    end = std::max<qsizetype>(end, 0);
    const Node *node = m_topRows.value(path.first(end));
    if (!node)
        return {};
    for (const QString &name : path.mid(end).split(u'/', Qt::SkipEmptyParts)) {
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
        wantInfo(node);
        return textOf(node, column);
    case Qt::DecorationRole: {
        const QIcon picture = iconOf(node, column);
        return picture.isNull() ? QVariant() : picture;
    }
    case Qt::ToolTipRole:
        return GuiLib::plainToolTip(column == Name ? node.path : textOf(node, column));
    case Qt::ForegroundRole:
        return column == Prefix && node.job && !node.job->jobTicketIsValid ? GuiLib::tone(GuiLib::Tone::Problem) : QVariant();
    case Qt::BackgroundRole:
        return node.isTopRow() ? GuiLib::tone(GuiLib::Tone::GroupRow) : QVariant();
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
        const QString where = node.path.isEmpty() ? tr("Backing folder not created") : node.path;
        return column == Name ? u"%1 [%2] (%3)"_s.arg(node.name, locale.toString(qint64(node.children.size())), where)
                              : QString();
    }
    switch (column) {
    case Name:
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
    const QDateTime time = jobTime(*node.job, column);
    return time.isValid() ? locale.toString(time, QLocale::ShortFormat) : jobField(*node.job, column).replace(u'\n', u' ');
}

QIcon FilesModel::iconOf(const Node &node, int column) const
{
    if (column >= FirstCustom && node.job)
        return truthIcon(jobField(*node.job, column));
    if (column != Name)
        return {};
    if (node.isTopRow())
        return GuiLib::icon(u"elements/Folder"_s);
    if (!node.file.isFolder)
        return GuiLib::icon(u"file"_s);
    const bool isJob = !node.prefix.isEmpty() && (!node.job || node.job->jobTicketIsValid);
    const bool isOpen = node.id != 0;
    return GuiLib::icon(!isJob ? u"folder"_s : isOpen ? u"folder-job-open"_s : u"folder-job"_s);
}

QVariant FilesModel::headerData(int section, Qt::Orientation, int role) const
{
    if (role == Qt::ToolTipRole)
        return tr(fileColumns[section].help);
    if (role != Qt::DisplayRole)
        return {};
    const QString own = section >= FirstCustom ? customTitle(section) : QString();
    return own.isEmpty() ? tr(fileColumns[section].title) : own;
}

QString FilesModel::columnId(int column)
{
    return QLatin1String(fileColumns[column].title);
}

QString FilesModel::customTitle(int column) const
{
    return m_customTitles[column - FirstCustom];
}

void FilesModel::setCustomTitle(int column, const QString &title)
{
    m_customTitles[column - FirstCustom] = title;
    GuiLib::writeDesignerSetting(customTitleKey(column), title);
    emit headerDataChanged(Qt::Horizontal, column, column);
}

void FilesModel::setCustomValue(int column, const ZECore::JobInfoPair &value)
{
    m_customValues[column - FirstCustom] = value;
    GuiLib::writeDesignerSetting(customValueKey(column, u"Editor"_s), value.editorType);
    GuiLib::writeDesignerSetting(customValueKey(column, u"Expression"_s), value.expression);
    refresh();
}

// Listing

void FilesModel::setFolders(const QList<BackingFolderInfo> &folders)
{
    beginResetModel();
    forget(*m_root);
    m_root = std::make_unique<Node>();
    m_topRows.clear();
    m_wanted.clear();
    m_isOfElements = !folders.value(0).elementId.isEmpty();
    for (const BackingFolderInfo &folder : folders) {
        Node &top = *m_root->children.emplace_back(std::make_unique<Node>());
        top.parent = m_root.get();
        top.row = int(m_root->children.size()) - 1;
        top.name = folder.elementName;
        top.path = QDir::cleanPath(folder.folderPath);
        top.file.isFolder = !top.path.isEmpty();
        if (!top.file.isFolder)
            continue;
        Node *&first = m_topRows[top.path.endsWith(u'/') ? top.path.chopped(1) : top.path];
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
    folder.id = ++m_lastFolderId;
    folder.isBeingListed = false;
    m_openFolders.insert(folder.id, &folder);
    list(folder.id);
}

void FilesModel::close(const QModelIndex &index)
{
    Node &folder = nodeOf(index);
    if (!m_openFolders.remove(std::exchange(folder.id, 0)))
        return;
    const auto isSameFolder = [&folder](const Node *other) { return other->path == folder.path; };
    if (std::none_of(m_openFolders.begin(), m_openFolders.end(), isSameFolder))
        m_watch.forget(folder.path);
}

void FilesModel::forget(Node &node)
{
    if (node.id != 0)
        close(indexOf(node));
    for (const auto &child : node.children)
        forget(*child);
}

void FilesModel::refresh()
{
    m_wanted.clear();
    for (Node *folder : m_openFolders.values()) {
        for (const auto &child : folder->children)
            child->isAskedFor = false;
        wantInfoForSorting(*folder);
        if (!folder->children.empty())
            emit dataChanged(indexOf(*folder->children.front()), indexOf(*folder->children.back(), columns - 1));
    }
    for (const int id : m_openFolders.keys())
        list(id);
}

void FilesModel::listAgain(const QString &path)
{
    for (const int id : m_openFolders.keys())
        if (const Node *folder = m_openFolders.value(id); folder && folder->path == path)
            list(id);
}

bool FilesModel::isListed(const QModelIndex &index) const
{
    const Node &node = nodeOf(index);
    return !node.file.isFolder || (node.id != 0 && !node.isBeingListed && !node.isListingOutdated);
}

QFuture<void> FilesModel::list(int folderId)
{
    Node *folder = m_openFolders.value(folderId);
    if (!folder)
        co_return;
    folder->isListingOutdated = folder->isBeingListed;
    if (std::exchange(folder->isBeingListed, true))
        co_return;
    const bool isWatched = m_watch.watch(folder->path);
    const auto changes = co_await GuiLib::changesIn(folder->path, folder->listing);
    folder = m_openFolders.value(folderId);
    if (!folder)
        co_return;
    folder->isBeingListed = false;

    // A folder that is gone may come back, and a file that has just changed may still be growing.
    if (!isWatched || !changes || !changes->changed.isEmpty() || folder->isListingOutdated)
        m_watch.lookAgain(folder->path);
    if (changes)
        apply(*folder, *changes);
    emit listed();
}

void FilesModel::apply(Node &folder, const GuiLib::FolderChanges &changes)
{
    if (changes.changed.isEmpty() && changes.removed.isEmpty())
        return;
    folder.listing = changes.listing;
    for (const QString &name : changes.removed)
        folder.childrenByName.take(name)->place = Node::Gone;
    std::vector<std::unique_ptr<Node>> added;
    for (const QString &name : changes.changed) {
        const GuiLib::FileState file = changes.listing.value(name);
        Node *&node = folder.childrenByName[name];
        if (node && node->file.isFolder != file.isFolder)
            std::exchange(node, nullptr)->place = Node::Gone;
        if (!node) {
            node = added.emplace_back(std::make_unique<Node>()).get();
            node->parent = &folder;
            node->row = int(folder.children.size() + added.size()) - 1;
            node->name = name;
            node->path = (folder.path.endsWith(u'/') ? folder.path : folder.path + u'/') + name;
            node->prefix = JobName::getPrefix(name);
        }
        node->file = file;
        node->place = Node::Unsorted;
        node->isAskedFor = false;
    }
    if (!added.empty()) {
        beginInsertRows(indexOf(folder), added.front()->row, added.back()->row);
        std::move(added.begin(), added.end(), std::back_inserter(folder.children));
        endInsertRows();
    }
    arrange(folder);
    wantInfoForSorting(folder);
}

// Sorting

void FilesModel::sort(int column, Qt::SortOrder order)
{
    m_sortColumn = std::max(0, column);
    m_sortOrder = order;
    QList<Node *> folders;
    for (const auto &top : m_root->children)
        folders << top.get();
    while (!folders.isEmpty()) {
        Node &folder = *folders.takeLast();
        for (const auto &child : folder.children) {
            child->place = Node::Unsorted;
            if (!child->children.empty())
                folders << child.get();
        }
        arrange(folder);
        wantInfoForSorting(folder);
    }
}

void FilesModel::setSortKey(Node &node) const
{
    node.sortNumber = 0;
    node.sortText.reset();
    const QDateTime time = node.job ? jobTime(*node.job, m_sortColumn) : QDateTime();
    if (m_sortColumn == Size) {
        node.sortNumber = node.file.isFolder ? 0 : double(node.file.size);
    } else if (m_sortColumn == Modified) {
        node.sortNumber = double(node.file.modified);
    } else if (time.isValid()) {
        node.sortNumber = double(time.toMSecsSinceEpoch());
    } else {
        const QString text = textOf(node, m_sortColumn);
        node.sortText = GuiLib::nameOrder().sortKey(text);
        if (const double number = m_sortColumn >= FirstCustom ? text.toDouble() : 0; std::isfinite(number))
            node.sortNumber = number;
    }
}

// Sorts only the rows that are new or have changed, and merges them with the others. Rows that are gone move to the end, where
// they are removed in one piece.
void FilesModel::arrange(Node &folder)
{
    const auto comesFirst = [isAscending = m_sortOrder == Qt::AscendingOrder](const auto &left, const auto &right) {
        if (left->file.isFolder != right->file.isFolder)
            return left->file.isFolder;
        const Node &one = isAscending ? *left : *right;
        const Node &other = isAscending ? *right : *left;
        if (one.sortNumber != other.sortNumber)
            return one.sortNumber < other.sortNumber;
        const int byText = one.sortText && other.sortText ? one.sortText->compare(*other.sortText) : 0;
        return byText != 0 ? byText < 0 : one.name < other.name;
    };
    auto &rows = folder.children;
    emit layoutAboutToBeChanged({}, VerticalSortHint);
    const auto unsorted =
        std::stable_partition(rows.begin(), rows.end(), [](const auto &row) { return row->place == Node::Sorted; });
    const auto gone = std::partition(unsorted, rows.end(), [](const auto &row) { return row->place == Node::Unsorted; });
    std::for_each(unsorted, gone, [this](const auto &row) {
        setSortKey(*row);
        row->place = Node::Sorted;
    });
    std::sort(unsorted, gone, comesFirst);
    std::inplace_merge(rows.begin(), unsorted, gone, comesFirst);
    int number = 0;
    for (const auto &row : rows)
        row->row = number++;
    const QModelIndexList before = persistentIndexList();
    QModelIndexList after;
    for (const QModelIndex &index : before)
        after << indexOf(nodeOf(index), index.column());
    changePersistentIndexList(before, after);
    emit layoutChanged({}, VerticalSortHint);

    if (gone == rows.end())
        return;
    std::for_each(gone, rows.end(), [this](const auto &row) { forget(*row); });
    beginRemoveRows(indexOf(folder), (*gone)->row, rows.back()->row);
    rows.erase(gone, rows.end());
    endRemoveRows();
}

// What the server knows

void FilesModel::wantInfo(Node &node) const
{
    if (node.prefix.isEmpty() || std::exchange(node.isAskedFor, true))
        return;
    m_wanted << node.path;
    if (!m_askDue->isActive())
        m_askDue->start();
}

void FilesModel::wantInfoForSorting(Node &folder) const
{
    if (m_sortColumn >= WaitingSince)
        for (const auto &child : folder.children)
            wantInfo(*child);
}

// The jobs wanted last come first: they are the ones in sight.
QFuture<void> FilesModel::askForJobs()
{
    if (std::exchange(m_isAsking, true))
        co_return;
    while (!m_wanted.isEmpty()) {
        const qsizetype count = std::min<qsizetype>(m_wanted.size(), mostJobsInRequest);
        const QStringList paths = m_wanted.last(count);
        m_wanted.resize(m_wanted.size() - count);
        const auto records = co_await m_requests.jobsInfo(paths, m_customValues);
        takeJobs(records ? QStringList() : paths, records.value_or(QList<JobInfoRecord>()));
    }
    m_isAsking = false;
}

// Jobs whose answer was lost are asked about again when they are next painted.
void FilesModel::takeJobs(const QStringList &lost, const QList<JobInfoRecord> &records)
{
    for (const int id : m_openFolders.keys()) {
        Node &folder = *m_openFolders.value(id);
        const auto childAt = [&folder](const QString &path) {
            Node *child = folder.childrenByName.value(path.section(u'/', -1));
            return child && child->path == path ? child : nullptr;
        };
        for (const QString &path : lost)
            if (Node *child = childAt(path))
                child->isAskedFor = false;
        bool isChanged = false;
        for (const JobInfoRecord &record : records) {
            Node *child = childAt(record.jobPath);
            if (!child)
                continue;
            child->job = std::make_unique<JobInfoRecord>(record);
            child->place = m_sortColumn >= WaitingSince ? Node::Unsorted : Node::Sorted;
            isChanged = true;
        }
        if (isChanged && m_sortColumn >= WaitingSince)
            arrange(folder);
        else if (isChanged)
            emit dataChanged(indexOf(*folder.children.front()), indexOf(*folder.children.back(), columns - 1));
    }
}

} // namespace Pictora
