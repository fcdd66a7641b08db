#include "corekit/jobs/file_manager.h"

#include "corekit/base/timer_thread.h"
#include "corekit/files/archive.h"
#include "corekit/files/file_handler.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/jobs/job_claim.h"
#include "corekit/jobs/open_step.h"
#include "corekit/jobs/ticket_store.h"

#include <QDir>
#include <QFileInfo>

namespace ZECore {

namespace {

bool isThere(const QString &path)
{
    const QFileInfo info(path);
    return info.exists() || info.isSymLink();
}

// Jobs whose folders did not answer when their step was to be completed: tried again every minute.
class UnfinishedSteps
{
public:
    static UnfinishedSteps &instance()
    {
        static UnfinishedSteps *steps = new UnfinishedSteps;
        return *steps;
    }

    void add(const QString &jobId)
    {
        const std::lock_guard lock(mutex_);
        jobs_ << jobId;
        retry_.start();
    }

private:
    void tryAgain()
    {
        QStringList jobs;
        {
            const std::lock_guard lock(mutex_);
            jobs = std::exchange(jobs_, {});
        }
        for (const QString &jobId : std::as_const(jobs))
            if (!finish(jobId))
                add(jobId);
    }

    static bool finish(const QString &jobId)
    {
        JobClaim claim = FileManager::instance().claim(jobId);
        IJT ticket = claim.ticket();
        if (!claim || ticket.isNull() || ticket.openStep().isEmpty())
            return bool(claim); // false: somebody works on it just now
        if (!StepWork::complete(ticket) || !claim.save(ticket))
            return false;
        if (ticket.hasLeftFlow() && ticket.openStep().isEmpty())
            TicketStore::instance().finish(ticket);
        return true;
    }

    std::mutex mutex_;
    QStringList jobs_;
    TimerThread retry_{std::chrono::minutes(1), [this](std::stop_token) { tryAgain(); }};
};

bool settle(IJT ticket) // false: its step must wait
{
    TicketStore &store = TicketStore::instance();
    const bool wasOpen = !ticket.openStep().isEmpty();
    if (wasOpen && !StepWork::complete(ticket)) {
        UnfinishedSteps::instance().add(ticket.getJobId());
        return false;
    }
    if (wasOpen && !store.write(ticket))
        log_assert(QStringLiteral("Job ticket can't be saved: ") + ticket.getJobId(), "FileManager::open");
    if (ticket.hasLeftFlow() && ticket.openStep().isEmpty()) {
        store.finish(ticket);
    } else if (!ticket.hasLeftFlow() && FileManager::instance().hasVanished(ticket)) {
        store.remove(ticket.getJobId());
        JobStep::removeStaged(ticket);
    }
    return true;
}

} // namespace

JobClaim::JobClaim() = default;
JobClaim::JobClaim(std::unique_ptr<Held> held) : held_(std::move(held)) {}
JobClaim::JobClaim(JobClaim &&) noexcept = default;

JobClaim &JobClaim::operator=(JobClaim &&other) noexcept
{
    if (this != &other) {
        release();
        held_ = std::move(other.held_);
    }
    return *this;
}

JobClaim::~JobClaim()
{
    release();
}

void JobClaim::release()
{
    if (const auto held = std::exchange(held_, nullptr)) {
        TicketStore::instance().release(held->jobId);
        FileManager::instance().tellArrivals(held->reached);
    }
}

const IJT &JobClaim::ticket() const
{
    static const IJT none;
    return held_ ? held_->ticket : none;
}

bool JobClaim::save(const IJT &ticket)
{
    if (!held_ || ticket.getJobId() != held_->jobId || !TicketStore::instance().write(ticket))
        return false;
    held_->ticket = ticket;
    return true;
}

bool JobClaim::removeTicket()
{
    if (!held_)
        return false;
    TicketStore::instance().remove(held_->jobId);
    held_->ticket = IJT();
    return true;
}

FileManager &FileManager::instance()
{
    static FileManager *manager = new FileManager;
    return *manager;
}

void FileManager::finalize()
{
    TicketStore::instance().close();
}

bool FileManager::open(const QString &ticketFolder, const QString &oldRoot, const QString &newRoot)
{
    TicketStore &store = TicketStore::instance();
    if (!store.open(ticketFolder))
        return false;
    QList<IJT> tickets = store.read(false);
    if (!oldRoot.isEmpty() && oldRoot != newRoot) {
        for (IJT &ticket : tickets) {
            ticket.updatePath(oldRoot, newRoot);
            if (!store.write(ticket))
                return false;
        }
        for (IJT ticket : store.read(true)) {
            ticket.updatePath(oldRoot, newRoot);
            if (!store.write(ticket))
                return false;
            store.finish(ticket);
        }
    }
    bool isFinished = true; // first all open steps: a further job's file comes with the step that made it
    for (const IJT &ticket : std::as_const(tickets))
        if (!ticket.openStep().isEmpty())
            isFinished = settle(ticket) && isFinished;
    for (const IJT &ticket : std::as_const(tickets))
        if (isFinished && ticket.openStep().isEmpty())
            settle(ticket);
    return true;
}

std::optional<IJT> FileManager::getFileIJT(const QString &path) const
{
    const QString name = QFileInfo(path).fileName();
    auto ticket = TicketStore::instance().find(getPrefix(name));
    return ticket && ticket->getActiveFileName() == path ? ticket : std::nullopt;
}

std::optional<IJT> FileManager::getFileIJTByPrefix(const QString &jobId) const
{
    return TicketStore::instance().find(jobId);
}
QStringList FileManager::getJobIds(const QString &flowId) const
{
    return TicketStore::instance().jobIds(flowId);
}

JobClaim FileManager::claim(const QString &jobId)
{
    TicketStore &store = TicketStore::instance();
    if (getPrefix(u'_' + jobId + QStringLiteral("_a")) != jobId || !store.claim(jobId))
        return {};
    auto held = std::make_unique<JobClaim::Held>();
    held->jobId = jobId;
    held->ticket = store.find(jobId).value_or(IJT());
    return JobClaim(std::move(held));
}

bool FileManager::isClaimed(const QString &jobId) const
{
    return TicketStore::instance().isClaimed(jobId);
}

void FileManager::setArrivalListener(std::function<void(const QString &)> listener)
{
    const std::lock_guard lock(mutex_);
    arrivalListener_ = std::move(listener);
}

void FileManager::tellArrivals(const QStringList &paths) const
{
    if (paths.isEmpty())
        return;
    std::function<void(const QString &)> listener;
    {
        const std::lock_guard lock(mutex_);
        listener = arrivalListener_;
    }
    for (const QString &path : paths)
        if (listener)
            listener(path);
}

Newcomer FileManager::identify(const QString &path) const
{
    if (isIgnoredFile(path))
        return Newcomer::Ignore;
    const QString jobId = getPrefix(QFileInfo(path).fileName());
    if (jobId.isEmpty())
        return Newcomer::NewJob;
    if (isClaimed(jobId))
        return Newcomer::Busy;
    const auto ticket = getFileIJTByPrefix(jobId);
    if (!ticket)
        return isClaimed(jobId) ? Newcomer::Busy : Newcomer::NewJob;
    if (ticket->getActiveFileName() != path)
        return isThere(ticket->getActiveFileName()) ? Newcomer::NewJob : Newcomer::KnownJob;
    const bool decided = ticket->getState() == IJTState::Waiting && !ticket->hasLeftFlow();
    const IFlowManager *flows = IFlowManager::instance();
    return decided && flows && flows->getFlow(ticket->getFlowId()) ? Newcomer::Ignore : Newcomer::KnownJob;
}

bool FileManager::fileIsMobile(const IJT &ticket, const Flow &flow) const
{
    if (ticket.isNull() || ticket.hasLeftFlow() || !isThere(ticket.getActiveFileName()))
        return false;
    const FlowObject element = flow.getFlowObject(flow.findFolderObjectId(ticket.getActiveFileName()));
    return element.isNull() || !element.isEndFolder();
}

bool FileManager::hasVanished(const IJT &ticket) const
{
    return !FileHandler::isAway(ticket.getActiveFileName()) && !isThere(ticket.getActiveFileName());
}

bool FileManager::isIgnoredFile(const QString &path) const
{
    return QFileInfo(path).fileName().startsWith(u'.') || StepWork::isLeftover(path);
}

bool FileManager::renameFolder(const QString &from, const QString &to)
{
    TicketStore &store = TicketStore::instance();
    if (store.isAnyClaimedBelow(from) || !FileHandler::rename(from, to))
        return false;
    for (IJT ticket : store.all()) {
        if (!ticket.getActiveFileName().startsWith(from + u'/'))
            continue;
        ticket.updatePath(from, to);
        if (!store.write(ticket))
            log_assert(QStringLiteral("Job ticket can't be saved: ") + ticket.getJobId(), "FileManager::renameFolder");
    }
    return true;
}

void FileManager::removeForeignFiles(const QString &folder)
{
    if (!TicketStore::instance().isOpen())
        return;
    for (const QFileInfo &item : QDir(folder).entryInfoList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot)) {
        const QString name = item.fileName();
        if (getPrefix(AppleDouble::isDotUnderScore(name) ? name.mid(2) : name).isEmpty())
            (void)FileHandler::remove(item.absoluteFilePath());
    }
}

} // namespace ZECore
