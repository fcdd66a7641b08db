#include "corekit/jobs/ticket_store.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/job_name.h"
#include "corekit/log/log_message.h"

#include <QDir>
#include <QDirIterator>
#include <QFile>
#include <QFileInfo>

#include <cstdio>
#include <fcntl.h>
#include <unistd.h>

namespace ZECore {

namespace {

// Without flushing the disk: a killed process loses nothing that was written, and a job finds its way from its place.
bool writeContent(int file, const QByteArray &content)
{
    const bool written = file >= 0 && ::write(file, content.constData(), size_t(content.size())) == content.size();
    return (file < 0 || ::close(file) == 0) && written;
}

bool writeNew(const QByteArray &target, const QByteArray &content)
{
    const QByteArray fresh = target + ".new";
    if (writeContent(::open(fresh, O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666), content) && ::rename(fresh, target) == 0)
        return true;
    ::unlink(fresh);
    return false;
}

// The former content stays under the other name, for the next change to write over: making and deleting a file for each one takes
// longer than all else that happens to a small job. File systems put the content of a file that was cut to nothing on disk before
// its new name, so a power cut leaves the former ticket or this one.
bool writeOver(const QByteArray &target, const QByteArray &spare, const QByteArray &content)
{
    const int file = ::open(spare, O_WRONLY | O_CREAT | O_CLOEXEC, 0666);
    const bool isEmpty = file >= 0 && ::ftruncate(file, 0) == 0;
    return writeContent(file, content) && isEmpty &&
           (::renameat2(AT_FDCWD, spare, AT_FDCWD, target, RENAME_EXCHANGE) == 0 || ::rename(spare, target) == 0);
}

} // namespace

TicketStore &TicketStore::instance()
{
    static TicketStore *store = new TicketStore;
    return *store;
}

bool TicketStore::open(const QString &folder)
{
    const std::lock_guard lock(mutex_);
    tickets_.clear();
    jobsOfFlow_.clear();
    claimed_.clear();
    spares_.clear();
    folder_ = QDir::cleanPath(folder);
    return QDir().mkpath(folder_ + QStringLiteral("/done"));
}

void TicketStore::close()
{
    const std::lock_guard lock(mutex_);
    tickets_.clear();
    jobsOfFlow_.clear();
    folder_.clear();
}

bool TicketStore::isOpen() const
{
    const std::lock_guard lock(mutex_);
    return !folder_.isEmpty();
}

QString TicketStore::file(const QString &jobId, bool finished) const
{
    return folder_ + QLatin1String(finished ? "/done/" : "/") + jobId.right(2) + u'/' + jobId + QLatin1String(".xml");
}

QList<IJT> TicketStore::read(bool finished)
{
    QList<IJT> tickets;
    const QString root = finished ? folder_ + QStringLiteral("/done") : folder_;
    const QStringList groups = QDir(root).entryList({QStringLiteral("??")}, QDir::Dirs | QDir::NoDotAndDotDot);
    for (const QString &group : groups) {
        QDirIterator files(root + u'/' + group, {QStringLiteral("*.xml")}, QDir::Files);
        while (files.hasNext()) {
            const QString path = files.next();
            QFile file(path);
            const auto ticket = file.open(QIODevice::ReadOnly) ? IJT::fromXml(file.readAll()) : std::nullopt;
            if (ticket && ticket->getJobId() == files.fileInfo().completeBaseName()) {
                tickets << *ticket;
                continue;
            }
            log_debug(QStringLiteral("Unreadable job ticket is set aside: ") + path, "TicketStore::read");
            QFile::rename(path, path + QStringLiteral(".bad"));
        }
    }
    if (!finished) {
        const std::lock_guard lock(mutex_);
        for (const IJT &ticket : tickets)
            enter(ticket);
    }
    return tickets;
}

std::optional<IJT> TicketStore::find(const QString &jobId) const
{
    QString path;
    {
        const std::lock_guard lock(mutex_);
        if (const auto found = tickets_.constFind(jobId); found != tickets_.cend())
            return *found;
        if (folder_.isEmpty() || jobId.isEmpty())
            return std::nullopt;
        path = file(jobId, true);
    }
    QFile finished(path);
    return finished.open(QIODevice::ReadOnly) ? IJT::fromXml(finished.readAll()) : std::nullopt;
}

void TicketStore::enter(const IJT &ticket)
{
    leave(ticket.getJobId());
    tickets_.insert(ticket.getJobId(), ticket);
    jobsOfFlow_[ticket.getFlowId()].insert(ticket.getJobId());
}

void TicketStore::leave(const QString &jobId)
{
    const auto ticket = tickets_.constFind(jobId);
    if (ticket == tickets_.cend())
        return;
    jobsOfFlow_[ticket->getFlowId()].remove(jobId);
    tickets_.erase(ticket);
}

QStringList TicketStore::jobIds(const QString &flowId) const
{
    const std::lock_guard lock(mutex_);
    return flowId.isEmpty() ? QStringList(tickets_.keys()) : QStringList(jobsOfFlow_.value(flowId).values());
}

QList<IJT> TicketStore::all() const
{
    const std::lock_guard lock(mutex_);
    return tickets_.values();
}

bool TicketStore::write(const IJT &ticket)
{
    const QString jobId = ticket.getJobId();
    QString path, spare, finished;
    {
        const std::lock_guard lock(mutex_);
        if (folder_.isEmpty() || jobId.isEmpty())
            return false;
        path = file(jobId, false);
        if (tickets_.contains(jobId))
            spare = takeSpare(QFileInfo(path).path());
        else
            finished = file(jobId, true); // a finished job may have come back
    }
    const QByteArray content = ticket.toXml(), target = QFile::encodeName(path);
    const bool written = (!spare.isEmpty() && writeOver(target, QFile::encodeName(spare), content)) ||
                         writeNew(target, content) || (QDir().mkpath(QFileInfo(path).path()) && writeNew(target, content));
    if (written && !finished.isEmpty())
        ::unlink(QFile::encodeName(finished));
    const std::lock_guard lock(mutex_);
    if (!spare.isEmpty())
        spares_[QFileInfo(path).path()].free << spare;
    if (written)
        enter(ticket);
    return written;
}

QString TicketStore::takeSpare(const QString &folder)
{
    Spares &spares = spares_[folder];
    return spares.free.isEmpty() ? folder + u'/' + QString::number(++spares.made) + QLatin1String(".spare")
                                 : spares.free.takeLast();
}

void TicketStore::finish(const IJT &ticket)
{
    const QString jobId = ticket.getJobId();
    QString from, to;
    {
        const std::lock_guard lock(mutex_);
        if (folder_.isEmpty())
            return;
        from = file(jobId, false);
        to = file(jobId, true);
        leave(jobId);
    }
    const QByteArray source = QFile::encodeName(from), target = QFile::encodeName(to);
    if (::rename(source, target) != 0 && QDir().mkpath(QFileInfo(to).path()))
        ::rename(source, target); // if that fails too, the next start moves it
}

void TicketStore::remove(const QString &jobId)
{
    QString path, finished;
    {
        const std::lock_guard lock(mutex_);
        if (folder_.isEmpty() || jobId.isEmpty())
            return;
        path = file(jobId, false);
        finished = file(jobId, true);
        leave(jobId);
    }
    ::unlink(QFile::encodeName(path));
    ::unlink(QFile::encodeName(finished));
}

bool TicketStore::claim(const QString &jobId)
{
    const std::lock_guard lock(mutex_);
    if (folder_.isEmpty() || claimed_.contains(jobId))
        return false;
    claimed_.insert(jobId);
    return true;
}

void TicketStore::release(const QString &jobId)
{
    const std::lock_guard lock(mutex_);
    claimed_.remove(jobId);
}

bool TicketStore::isClaimed(const QString &jobId) const
{
    const std::lock_guard lock(mutex_);
    return claimed_.contains(jobId);
}

bool TicketStore::isAnyClaimedBelow(const QString &folder) const
{
    const std::lock_guard lock(mutex_);
    for (const QString &jobId : claimed_) {
        const auto ticket = tickets_.constFind(jobId);
        if (ticket != tickets_.cend() && ticket->getActiveFileName().startsWith(folder + u'/'))
            return true;
    }
    return false;
}

} // namespace ZECore
