#include "corekit/jobs/ticket_store.h"

#include "corekit/base/in_parallel.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/path_text.h"
#include "corekit/log/log_message.h"
#include "corekit/problems/alert_manager.h"
#include "platform/files.h"
#include "platform/mounts.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QStringBuilder>

#include <cstdio>
#include <dirent.h>
#include <fcntl.h>
#include <map>
#include <sys/stat.h>
#include <unistd.h>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

using Flush = TicketStore::Flush;

// Tickets are spread over subfolders that are named after the end of the prefix, and are made when first needed.
constexpr int groupNameLength = 2;
constexpr auto ticketSuffix = ".xml"_L1;

// These threads wait for the disk, not for the processor.
constexpr size_t readsAtOnce = 64;

bool makeGroupFolderOf(const QString &path)
{
    return ::mkdir(QFile::encodeName(folderOf(path)), 0777) == 0 || errno == EEXIST;
}

bool writeTicketFile(const QString &path, const QByteArray &content, Flush flush)
{
    const auto openFile = [&] { return ::open(QFile::encodeName(path), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666); };
    int file = openFile();
    if (file < 0 && errno == ENOENT && makeGroupFolderOf(path))
        file = openFile();
    // This spare was a ticket that root has put back from a backup.
    if (file < 0 && errno == EACCES && ::unlink(QFile::encodeName(path)) == 0)
        file = openFile();
    if (file < 0)
        return false;
    const bool isWritten = ::write(file, content.constData(), size_t(content.size())) == content.size();
    const bool isSafe = isWritten && (flush == Flush::No || platform::flushFile(file));
    return ::close(file) == 0 && isSafe;
}

// Writes a spare file and exchanges the two names, so the former ticket becomes the next spare: making and deleting a file for
// each change takes longer than all else that happens to a small job. File systems put the content of a truncated file on disk
// before its new name, so even without a flush a power cut leaves the former ticket or this one.
bool writeOver(const QString &path, const QString &sparePath, const QByteArray &content, Flush flush)
{
    const QByteArray target = QFile::encodeName(path);
    const QByteArray spare = QFile::encodeName(sparePath);
    return writeTicketFile(sparePath, content, flush) &&
           (::renameat2(AT_FDCWD, spare, AT_FDCWD, target, RENAME_EXCHANGE) == 0 || ::rename(spare, target) == 0);
}

// A second end of line says that the ticket's step was done. After a power cut, something else may stand there.
std::optional<IJT> parseTicket(const QByteArray &content)
{
    const qsizetype end = content.lastIndexOf('>') + 1;
    std::optional<IJT> ticket = IJT::fromXml(content.first(end));
    if (ticket && content.size() > end + 1)
        ticket->setOpenStep({});
    return ticket;
}

std::optional<IJT> readTicketFile(const QString &path)
{
    const std::optional<QByteArray> content = FileHandler::readFile(path);
    return content ? parseTicket(*content) : std::nullopt;
}

void setAsideTicket(const QString &path)
{
    // An empty one was made by a server that ended before it could write; there is nothing in it to keep.
    if (QFileInfo(path).size() == 0 && QFile::remove(path))
        return;
    log_debug("Damaged job ticket is set aside: "_L1 + path, "TicketStore::read");
    QFile::rename(path, path + ".bad"_L1);
    // In a hot folder, the file begins anew as another job. Elsewhere nobody sees it any more.
    const QString name = u"tickets"_s;
    const QString text =
        u"Job tickets are damaged, such as '%1'. When a job is missing, look for its file at the checkpoints and "
        "among the problem jobs, and move it into a hot folder"_s;
    AlertManager::instance().addTrouble(name, {LogType::Error, text, path + ".bad"_L1});
}

// The subfolders with tickets. Empty when the folder can't be listed.
std::optional<std::vector<FolderEntry>> groupsIn(const QString &folder)
{
    auto groups = listFolder(diskPath(folder));
    if (groups)
        std::erase_if(*groups,
                      [](const FolderEntry &entry) { return !entry.isFolder() || entry.name.size() != groupNameLength; });
    return groups;
}

// Sets the file aside when it holds no ticket, or that of another job.
std::optional<IJT> parseOrSetAside(const QByteArray &content, const QString &path)
{
    const std::optional<IJT> ticket = parseTicket(content);
    if (ticket && ticket->getJobId() + ticketSuffix == fileNameOf(path))
        return ticket;
    setAsideTicket(path);
    return std::nullopt;
}

// The names of a group's tickets by their inodes. That is how they lie on the disk, which reads them much faster in this order.
// Empty when the group can't be listed.
std::optional<std::multimap<ino_t, QString>> ticketsIn(const FolderEntry &group)
{
    const std::unique_ptr<DIR, int (*)(DIR *)> entries(::opendir(group.path.c_str()), ::closedir);
    if (!entries)
        return std::nullopt;
    std::multimap<ino_t, QString> names;
    errno = 0;
    while (const dirent *entry = ::readdir(entries.get())) {
        if (const QString name = QString::fromUtf8(entry->d_name); name.endsWith(ticketSuffix))
            names.emplace(entry->d_ino, name);
        errno = 0;
    }
    return errno == 0 ? std::optional(std::move(names)) : std::nullopt;
}

// Returns the jobs whose tickets can't be read now; empty when the group can't be listed.
std::optional<QStringList> visitGroup(const FolderEntry &group, const std::function<void(const IJT &)> &visitor)
{
    const auto names = ticketsIn(group);
    if (!names)
        return std::nullopt;
    QStringList unread;
    for (const auto &[inode, name] : *names) {
        const QString path = QString::fromStdString(group.path.string()) + u'/' + name;
        const std::optional<QByteArray> content = FileHandler::readFile(path);
        if (!content)
            unread << name.chopped(ticketSuffix.size());
        else if (const std::optional<IJT> ticket = parseOrSetAside(*content, path))
            visitor(*ticket);
    }
    return unread;
}

} // namespace

TicketStore &TicketStore::instance()
{
    static TicketStore *store = new TicketStore;
    return *store;
}

bool TicketStore::open(const QString &folder)
{
    const std::lock_guard lock(m_mutex);
    m_tickets.clear();
    m_unread.clear();
    m_jobsOfFlow.clear();
    m_failed.clear();
    m_claimed.clear();
    m_sparesByFolder.clear();
    m_folder = QDir::cleanPath(folder);
    return QDir().mkpath(m_folder + "/done"_L1);
}

void TicketStore::close()
{
    const std::lock_guard lock(m_mutex);
    m_tickets.clear();
    m_jobsOfFlow.clear();
    m_failed.clear();
    m_folder.clear();
}

bool TicketStore::isOpen() const
{
    const std::lock_guard lock(m_mutex);
    return !m_folder.isEmpty();
}

QString TicketStore::folderFor(Shelf shelf) const
{
    const std::lock_guard lock(m_mutex);
    return m_folder.isEmpty() || shelf == Shelf::OnTheirWay ? m_folder : m_folder + "/done"_L1;
}

QString TicketStore::fileOf(const QString &jobId, Shelf shelf) const
{
    const QString folder = folderFor(shelf);
    if (folder.isEmpty() || jobId.isEmpty())
        return {};
    return folder % u'/' % QStringView(jobId).right(groupNameLength) % u'/' % jobId % ticketSuffix;
}

std::optional<QStringList> TicketStore::visit(Shelf shelf, const std::function<void(const IJT &)> &visitor) const
{
    const auto groups = groupsIn(folderFor(shelf));
    if (!groups)
        return std::nullopt;
    QStringList unread;
    for (const FolderEntry &group : *groups) {
        const auto unreadThere = visitGroup(group, visitor);
        if (!unreadThere)
            return std::nullopt;
        unread << *unreadThere;
    }
    return unread;
}

std::optional<TicketStore::Content> TicketStore::read(Shelf shelf)
{
    const auto groups = groupsIn(folderFor(shelf));
    if (!groups)
        return std::nullopt;
    // A start waits for this, and there may be hundreds of thousands.
    std::vector<std::optional<Content>> contents(groups->size());
    inParallel(groups->size(), readsAtOnce, [&](size_t i) {
        Content content;
        if (const auto unread = visitGroup((*groups)[i], [&](const IJT &ticket) { content.tickets << ticket; }))
            contents[i] = Content{content.tickets, *unread};
    });
    Content found;
    for (const std::optional<Content> &content : contents) {
        if (!content)
            return std::nullopt;
        found.tickets << content->tickets;
        found.unread << content->unread;
    }
    if (shelf == Shelf::OnTheirWay) {
        for (const IJT &ticket : std::as_const(found.tickets))
            remember(ticket, {}, Flush::No);
        const std::lock_guard lock(m_mutex);
        m_unread = QSet<QString>(found.unread.begin(), found.unread.end());
    }
    return found;
}

QString TicketStore::findUnreadableFolder(const QString &folder)
{
    const auto groups = groupsIn(folder);
    if (!groups)
        return folder;
    const auto unreadable = filterInParallel(*groups, [](const FolderEntry &group) { return !listFolder(group.path); });
    return unreadable.empty() ? QString() : folder + u'/' + unreadable.front().name;
}

bool TicketStore::readAgain(const QString &jobId)
{
    const QString path = fileOf(jobId, Shelf::OnTheirWay);
    const std::optional<QByteArray> content = FileHandler::readFile(path);
    if (!content && FileHandler::presenceOf(path) != Presence::Gone)
        return false;
    if (const std::optional<IJT> ticket = content ? parseOrSetAside(*content, path) : std::nullopt)
        remember(*ticket, {}, Flush::No);
    const std::lock_guard lock(m_mutex);
    m_unread.remove(jobId);
    return true;
}

std::optional<IJT> TicketStore::find(const QString &jobId) const
{
    {
        const std::lock_guard lock(m_mutex);
        if (const auto found = m_tickets.constFind(jobId); found != m_tickets.cend())
            return *found;
    }
    return readTicketFile(fileOf(jobId, Shelf::Finished));
}

bool TicketStore::isAt(const QString &jobId, const QString &path) const
{
    const std::lock_guard lock(m_mutex);
    const auto found = m_tickets.constFind(jobId);
    return found != m_tickets.cend() && found->getActiveFileName() == path;
}

bool TicketStore::has(const QString &jobId) const
{
    if (isOnItsWay(jobId))
        return true;
    return ::access(QFile::encodeName(fileOf(jobId, Shelf::Finished)), F_OK) == 0 || errno != ENOENT;
}

bool TicketStore::isComplete() const
{
    const std::lock_guard lock(m_mutex);
    return !m_folder.isEmpty() && m_unread.isEmpty();
}

QStringList TicketStore::jobIds(const QString &flowId) const
{
    const std::lock_guard lock(m_mutex);
    return flowId.isEmpty() ? m_tickets.keys() : m_jobsOfFlow.value(flowId).values();
}

QList<IJT> TicketStore::all() const
{
    const std::lock_guard lock(m_mutex);
    return m_tickets.values();
}

QList<IJT> TicketStore::failed() const
{
    const std::lock_guard lock(m_mutex);
    QList<IJT> tickets;
    for (const QString &jobId : m_failed)
        tickets << m_tickets.value(jobId);
    return tickets;
}

bool TicketStore::create(const IJT &ticket, Flush flush)
{
    const QString path = fileOf(ticket.getJobId(), Shelf::OnTheirWay);
    return writeTicketFile(path, ticket.toXml(), flush) && remember(ticket, path, flush);
}

bool TicketStore::write(const IJT &ticket, Flush flush)
{
    const QString path = fileOf(ticket.getJobId(), Shelf::OnTheirWay);
    if (ticket.needsFlush())
        flush = Flush::Yes;
    if (!replace(path, ticket, flush))
        return false;
    // A finished job may have come back.
    if (!isOnItsWay(ticket.getJobId()))
        ::unlink(QFile::encodeName(fileOf(ticket.getJobId(), Shelf::Finished)));
    return remember(ticket, path, flush);
}

void TicketStore::keepInMemory(const IJT &ticket)
{
    if (isOpen())
        (void)remember(ticket, {}, Flush::No);
}

bool TicketStore::noteStepDone(const IJT &ticket)
{
    const QByteArray path = QFile::encodeName(fileOf(ticket.getJobId(), Shelf::OnTheirWay));
    const int file = ::open(path, O_WRONLY | O_APPEND | O_CLOEXEC);
    if (file < 0)
        return false;
    const bool isWritten = ::write(file, "\n", 1) == 1;
    return ::close(file) == 0 && isWritten && remember(ticket, {}, Flush::No);
}

bool TicketStore::writeFinished(const IJT &ticket)
{
    return replace(fileOf(ticket.getJobId(), Shelf::Finished), ticket, Flush::No);
}

bool TicketStore::replace(const QString &path, const IJT &ticket, Flush flush)
{
    if (path.isEmpty())
        return false;
    const QString spare = takeSpare(folderOf(path));
    const bool isWritten = writeOver(path, spare, ticket.toXml(), flush);
    returnSpare(spare);
    return isWritten;
}

// The last part of a write: the ticket's content is on disk under this path. Only a flush asks for that.
bool TicketStore::remember(const IJT &ticket, const QString &path, Flush flush)
{
    {
        const std::lock_guard lock(m_mutex);
        IJT &known = m_tickets[ticket.getJobId()];
        if (!known.isNull() && known.getFlowId() != ticket.getFlowId())
            m_jobsOfFlow[known.getFlowId()].remove(ticket.getJobId());
        known = ticket;
        m_jobsOfFlow[ticket.getFlowId()].insert(ticket.getJobId());
        if (ticket.getState() == IJTState::EndedBadly)
            m_failed.insert(ticket.getJobId());
        else
            m_failed.remove(ticket.getJobId());
    }
    return flush == Flush::No || platform::flushFolder(folderOf(path));
}

bool TicketStore::isOnItsWay(const QString &jobId) const
{
    const std::lock_guard lock(m_mutex);
    return m_tickets.contains(jobId);
}

void TicketStore::forget(const QString &jobId)
{
    const std::lock_guard lock(m_mutex);
    const auto ticket = m_tickets.constFind(jobId);
    if (ticket == m_tickets.cend())
        return;
    m_jobsOfFlow[ticket->getFlowId()].remove(jobId);
    m_failed.remove(jobId);
    m_tickets.erase(ticket);
}

QString TicketStore::takeSpare(const QString &folder)
{
    std::unique_lock lock(m_mutex);
    Spares &spares = m_sparesByFolder[folder];
    if (!spares.free.isEmpty())
        return spares.free.takeLast();
    const QString path = folder + u'/' + QString::number(++spares.made) + ".spare"_L1;
    lock.unlock();
    // A file that has never held anything is not truncated by the next write, and a power cut would leave an empty ticket.
    (void)writeTicketFile(path, " ", Flush::No);
    return path;
}

void TicketStore::returnSpare(const QString &path)
{
    const QString folder = folderOf(path);
    const std::lock_guard lock(m_mutex);
    m_sparesByFolder[folder].free << path;
}

void TicketStore::finish(const QString &jobId)
{
    const QString finished = fileOf(jobId, Shelf::Finished);
    const QByteArray source = QFile::encodeName(fileOf(jobId, Shelf::OnTheirWay));
    const QByteArray target = QFile::encodeName(finished);
    // If this fails, the next start moves the file.
    if (::rename(source, target) != 0 && makeGroupFolderOf(finished))
        ::rename(source, target);
    forget(jobId);
}

void TicketStore::remove(const QString &jobId)
{
    forget(jobId);
    for (const Shelf shelf : {Shelf::OnTheirWay, Shelf::Finished})
        ::unlink(QFile::encodeName(fileOf(jobId, shelf)));
}

bool TicketStore::claim(const QString &jobId)
{
    const std::lock_guard lock(m_mutex);
    if (m_folder.isEmpty() || m_claimed.contains(jobId))
        return false;
    m_claimed.insert(jobId);
    return true;
}

void TicketStore::release(const QString &jobId)
{
    const std::lock_guard lock(m_mutex);
    m_claimed.remove(jobId);
}

bool TicketStore::isClaimed(const QString &jobId) const
{
    const std::lock_guard lock(m_mutex);
    return m_claimed.contains(jobId);
}

} // namespace ZECore
