#include "corekit/jobs/file_manager.h"

#include "corekit/files/apple_double.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/known_mounts.h"
#include "corekit/files/leftovers.h"
#include "corekit/files/moved_data.h"
#include "corekit/files/path_text.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/jobs/step_work.h"
#include "corekit/jobs/ticket_store.h"
#include "platform/files.h"
#include "platform/folder_handle.h"

#include <QFileInfo>

#include <cerrno>
#include <thread>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

namespace ZECore {

namespace {

constexpr auto retryUnfinishedEvery = 2s;

// What somebody does to a job of a stopped flow takes a moment: he locks it at a checkpoint, for example.
constexpr auto longestWaitForJobs = 10s;
constexpr auto pauseBetweenClaims = 10ms;

void reportUnsavedTicket(const IJT &ticket, const char *method)
{
    log_assert("Job ticket can't be saved: "_L1 + ticket.getJobId(), method);
}

void followFolder(const JobClaim &job, const QString &from, const QString &to)
{
    IJT ticket = job.ticket();
    if (!job || (ticket.updatePath(from, to) && !TicketStore::instance().write(ticket, TicketStore::Flush::No)))
        reportUnsavedTicket(ticket, "FileManager::renameFolder");
}

// The names of the files tell which jobs have been delivered there: to read the tickets of all finished jobs would take long.
void followDelivered(const QString &from, const QString &to)
{
    std::error_code error;
    for (std::filesystem::recursive_directory_iterator item(diskPath(to), error), end; item != end; item.increment(error)) {
        const QString jobId = JobName::getPrefix(QString::fromStdString(item->path().filename()));
        if (jobId.isEmpty())
            continue;
        item.disable_recursion_pending();
        const JobClaim job = FileManager::instance().claim(jobId);
        IJT ticket = job.ticket();
        if (ticket.hasLeftFlow() && ticket.updatePath(from, to) && !TicketStore::instance().writeFinished(ticket))
            reportUnsavedTicket(ticket, "FileManager::renameFolder");
    }
}

// What has changed since this server started may be in use, also by a server on another machine; it stays for two days.
bool removeIfAbandoned(const QString &path, const QDateTime &started)
{
    const std::optional<Extent> extent = Extent::of(QFile::encodeName(path));
    if (!extent && !QFileInfo(path).isSymLink())
        return false;
    const QDateTime changed = extent.value_or(Extent()).changedAt();
    if (changed > started && changed.daysTo(QDateTime::currentDateTime()) < 2)
        return false;
    StepWork::removeStaged(path);
    return true;
}

// True when the file of a job is there and still belongs to its owner.
bool isOwnersFile(const IJT &ticket)
{
    const QString owner = ticket.getFileOwner();
    return !owner.isEmpty() && FileHandler::askOfItem(platform::ownerOf, ticket.getActiveFileName()) == owner;
}

// True when somebody else has written a file where the job was, after its owner had removed it.
bool isReplaced(const IJT &ticket)
{
    if (ticket.getFileOwner().isEmpty() || isOwnersFile(ticket))
        return false;
    const QString owner = FileHandler::askOfItem(platform::onlyOwnerOf, ticket.getActiveFileName()).value_or(QString());
    return !owner.isEmpty() && owner != ticket.getFileOwner();
}

bool hasLostItsSubfolder(const IJT &ticket)
{
    const FlowPtr flow = IFlowManager::instance()->getFlow(ticket.getFlowId());
    const QString folder = folderOf(ticket.getActiveFileName());
    const QString watched = flow ? flow->getFlowObject(flow->findFolderObjectId(folder)).getFolderPath() : QString();
    return FileHandler::isReachable(watched) && FileHandler::exists(folder) == false;
}

// With the rights of the folder above, so that whoever had made it can go on using it.
platform::FolderHandle makeSubfolder(const QString &folder)
{
    platform::FolderHandle present(QFile::encodeName(folder));
    if (present.isOpen() || errno != ENOENT)
        return present;
    const platform::FolderHandle above = makeSubfolder(folderOf(folder));
    return above.makeInner(QFile::encodeName(fileNameOf(folder)), above.rights());
}

} // namespace

FileManager::FileManager() : m_retry(retryUnfinishedEvery, [this](std::stop_token) { retryUnfinishedSteps(); }) {}

FileManager &FileManager::instance()
{
    static FileManager *manager = new FileManager;
    return *manager;
}

void FileManager::finalize()
{
    instance().dropUnfinishedSteps();
    TicketStore::instance().close();
    KnownMounts::open({});
}

bool FileManager::open(const QString &ticketFolder, const QString &oldRoot, const QString &newRoot)
{
    dropUnfinishedSteps();
    m_openedAt = QDateTime::currentDateTimeUtc();
    TicketStore &store = TicketStore::instance();
    if (!store.open(ticketFolder))
        return false;
    const auto found = store.read(TicketStore::Shelf::OnTheirWay);
    if (!found)
        return false;
    const bool hasMoved = !oldRoot.isEmpty() && oldRoot != newRoot;
    // A ticket that can't be read can't follow the data.
    if (hasMoved && (!found->unread.isEmpty() || !moveTickets(oldRoot, newRoot)))
        return false;

    const QList<IJT> tickets = store.all();
    for (const IJT &ticket : tickets) {
        if (ticket.openStep().isEmpty())
            continue;
        if (JobClaim decider = claim(ticket.getJobId()))
            finishStep(std::move(decider));
    }
    if (!found->unread.isEmpty())
        postponeReading(found->unread);
    claimFurtherJobs(tickets);
    // A job whose file is gone keeps its ticket until the clean-up: an application may have taken it and bring its result.
    for (const IJT &ticket : tickets) {
        if (ticket.isFinished())
            store.finish(ticket.getJobId());
    }
    m_retry.start();
    return true;
}

bool FileManager::moveTickets(const QString &oldRoot, const QString &newRoot)
{
    TicketStore &store = TicketStore::instance();
    const MovedData data(oldRoot, newRoot);
    for (IJT ticket : store.all()) {
        if (data.follow(ticket) && !store.write(ticket, TicketStore::Flush::No))
            return false;
    }
    const auto finished = store.read(TicketStore::Shelf::Finished);
    if (!finished || !finished->unread.isEmpty())
        return false;
    for (IJT ticket : finished->tickets) {
        if (data.follow(ticket) && !store.writeFinished(ticket))
            return false;
    }
    return true;
}

// False when the step has to wait for a folder, or its ticket still can't be read.
bool FileManager::completeStep(JobClaim &decider)
{
    if (decider.ticket().isNull() && !readTicketOf(decider))
        return false;
    IJT ticket = decider.ticket();
    if (ticket.isNull())
        return true;
    // After a power cut a start must not remove the same paths again: another job may have come there.
    const auto flush = ticket.openStep().drops.isEmpty() ? TicketStore::Flush::No : TicketStore::Flush::Yes;
    if (!StepWork::complete(ticket))
        return false;
    if (!TicketStore::instance().write(ticket, flush))
        reportUnsavedTicket(ticket, "FileManager::open");
    if (ticket.isFinished())
        TicketStore::instance().finish(ticket.getJobId());
    return true;
}

bool FileManager::readTicketOf(JobClaim &job)
{
    if (!TicketStore::instance().readAgain(job.m_jobId))
        return false;
    job.m_ticket = TicketStore::instance().find(job.m_jobId).value_or(IJT());
    return true;
}

// The jobs that a postponed step was about to make, and those that get a new ticket with it. What an earlier step of the same job
// has made is on its way.
void FileManager::claimFurtherJobs(const QList<IJT> &tickets)
{
    const std::lock_guard lock(m_mutex);
    QHash<QString, UnfinishedStep *> steps;
    QSet<QString> places;
    for (UnfinishedStep &step : m_unfinished) {
        const OpenStep &decided = step.decider.ticket().openStep();
        steps.insert(step.decider.m_jobId, &step);
        for (const OpenStep::Put &put : decided.puts)
            places << put.to;
        for (const QString &ticket : decided.tickets)
            step.furtherJobs.push_back(claim(IJT::fromXml(ticket.toUtf8()).value_or(IJT()).getJobId()));
    }
    for (const IJT &further : tickets) {
        UnfinishedStep *const step = steps.value(further.getMakerId());
        const bool mayBeToCome = step && (step->decider.ticket().isNull() || places.contains(further.getActiveFileName()));
        if (mayBeToCome)
            step->furtherJobs.push_back(claim(further.getJobId()));
    }
}

// Without its ticket a job would begin anew, also after its results have gone on.
void FileManager::postponeReading(const QStringList &jobIds)
{
    Logging::instance().log(LogType::Warning, u"The tickets of these jobs can't be read; the jobs wait until they can: %1"_s,
                            jobIds.join(u' '));
    for (const QString &jobId : jobIds) {
        JobClaim decider = claim(jobId);
        const std::lock_guard lock(m_mutex);
        if (decider)
            m_unfinished.push_back({std::move(decider)});
    }
}

void FileManager::finishStep(JobClaim decider, std::vector<JobClaim> furtherJobs)
{
    if (completeStep(decider))
        return;
    const IJT ticket = decider.ticket();
    Logging::instance().log({.type = LogType::Warning,
                             .text = u"The job waits until folder '%1' can be reached"_s,
                             .argument = folderOf(ticket.openStep().puts.first().to),
                             .ticket = ticket.getJobId(),
                             .flow = ticket.getFlowName()});
    const std::lock_guard lock(m_mutex);
    m_unfinished.push_back({std::move(decider), std::move(furtherJobs)});
}

void FileManager::retryUnfinishedSteps()
{
    std::unique_lock lock(m_mutex);
    std::vector<UnfinishedStep> steps = std::exchange(m_unfinished, {});
    lock.unlock();
    std::erase_if(steps, [this](UnfinishedStep &step) { return completeStep(step.decider); });
    lock.lock();
    std::ranges::move(steps, std::back_inserter(m_unfinished));
}

void FileManager::dropUnfinishedSteps()
{
    m_retry.stopAndWait();
    std::unique_lock lock(m_mutex);
    const std::vector<UnfinishedStep> steps = std::exchange(m_unfinished, {});
    lock.unlock();
}

std::optional<IJT> FileManager::getFileIJT(const QString &path) const
{
    const std::optional<IJT> ticket = getFileIJTByPrefix(JobName::getPrefix(fileNameOf(path)));
    return ticket && ticket->getActiveFileName() == path && !isReplaced(*ticket) ? ticket : std::nullopt;
}

std::optional<IJT> FileManager::getFileIJTByPrefix(const QString &jobId) const
{
    return jobId.isEmpty() ? std::nullopt : TicketStore::instance().find(jobId);
}

QStringList FileManager::getJobIds(const QString &flowId) const
{
    return TicketStore::instance().jobIds(flowId);
}

JobClaim FileManager::claim(const QString &jobId)
{
    TicketStore &store = TicketStore::instance();
    if (!JobName::isPrefix(jobId) || !store.claim(jobId))
        return {};
    return JobClaim(jobId, store.find(jobId).value_or(IJT()));
}

bool FileManager::isClaimed(const QString &jobId) const
{
    return TicketStore::instance().isClaimed(jobId);
}

void FileManager::setArrivalListener(std::function<void(const QString &)> listener)
{
    const std::lock_guard lock(m_mutex);
    m_arrivalListener = std::move(listener);
}

void FileManager::tellArrivals(const QStringList &paths) const
{
    if (paths.isEmpty())
        return;
    std::unique_lock lock(m_mutex);
    const auto listener = m_arrivalListener;
    lock.unlock();
    if (listener)
        std::ranges::for_each(paths, listener);
}

Newcomer FileManager::identify(const QString &path, const std::optional<IJT> &ticket) const
{
    if (isIgnoredFile(path))
        return Newcomer::Ignore;
    const QString jobId = JobName::getPrefix(fileNameOf(path));
    if (jobId.isEmpty())
        return Newcomer::NewJob;
    if (isClaimed(jobId))
        return Newcomer::Busy;
    if (!ticket)
        return Newcomer::NewJob;
    if (ticket->getActiveFileName() != path) {
        const bool standsElsewhere = presenceOf(*ticket) == Presence::There;
        const bool isStrangers = !ticket->getFileOwner().isEmpty() && ticket->getFileOwner() != platform::ownerOf(path);
        return standsElsewhere || isStrangers ? Newcomer::NewJob : Newcomer::KnownJob;
    }
    if (isReplaced(*ticket))
        return Newcomer::NewJob;
    return ticket->isWaiting() && IFlowManager::instance()->getFlow(ticket->getFlowId()) ? Newcomer::Ignore : Newcomer::KnownJob;
}

bool FileManager::isIgnoredFile(const QString &path) const
{
    return fileNameOf(path).startsWith(u'.') || StepWork::isLeftover(path);
}

bool FileManager::fileIsMobile(const IJT &ticket, const Flow &flow) const
{
    if (ticket.hasLeftFlow() || hasVanished(ticket))
        return false;
    const FlowObject element = flow.getFlowObject(flow.findFolderObjectId(ticket.getHomePath()));
    return !element.isEndFolder();
}

// Nearly all jobs lie where they should, and one question tells that.
Presence FileManager::presenceOf(const IJT &ticket) const
{
    if (!KnownMounts::isUnmounted(folderOf(ticket.getActiveFileName())) && isOwnersFile(ticket))
        return Presence::There;
    const Presence presence = FileHandler::presenceOf(ticket.getActiveFileName());
    if (presence == Presence::Unknown && hasLostItsSubfolder(ticket))
        return Presence::Gone;
    return presence == Presence::There && isReplaced(ticket) ? Presence::Gone : presence;
}

bool FileManager::hasVanished(const IJT &ticket) const
{
    if (const Presence presence = presenceOf(ticket); presence != Presence::Unknown)
        return presence == Presence::Gone;
    return !IFlowManager::instance()->getFlow(ticket.getFlowId()) &&
           FileHandler::exists(folderOf(ticket.getActiveFileName())) == false;
}

bool FileManager::bringBackSubfolder(const IJT &ticket) const
{
    return hasLostItsSubfolder(ticket) && makeSubfolder(folderOf(ticket.getActiveFileName())).isOpen();
}

bool FileManager::hasLeftovers(const IJT &ticket) const
{
    return !StepWork::leftoversOf(ticket.openStep()).isEmpty();
}

QSet<QString> FileManager::filesInOpenSteps() const
{
    QSet<QString> files;
    for (const IJT &ticket : TicketStore::instance().all()) {
        const OpenStep &step = ticket.openStep();
        files.unite(QSet<QString>(step.drops.begin(), step.drops.end()));
        for (const OpenStep::Put &put : step.puts)
            files << put.from;
    }
    return files;
}

bool FileManager::renameFolder(const QString &from, const QString &to)
{
    const auto until = std::chrono::steady_clock::now() + longestWaitForJobs;
    auto jobs = claimJobsOf(from, to);
    while (!jobs && std::chrono::steady_clock::now() < until) {
        std::this_thread::sleep_for(pauseBetweenClaims);
        jobs = claimJobsOf(from, to);
    }
    if (!jobs)
        Logging::instance().log(LogType::Warning, u"Folder '%1' can't be renamed while somebody works on a job in it"_s, from);
    if (!jobs || !FileHandler::rename(from, to))
        return false;
    for (const JobClaim &job : *jobs)
        followFolder(job, from, to);
    followDelivered(from, to);
    return true;
}

void FileManager::followRenamedFolder(const QString &from, const QString &to)
{
    for (IJT ticket : TicketStore::instance().all()) {
        if (ticket.updatePath(from, to))
            followFolder(claim(ticket.getJobId()), from, to);
    }
    followDelivered(from, to);
}

// All jobs whose tickets name the folder, or none while somebody has one of them. Problem jobs lie elsewhere, and have their way
// back in the ticket.
std::optional<std::vector<JobClaim>> FileManager::claimJobsOf(const QString &from, const QString &to)
{
    std::vector<JobClaim> jobs;
    QSet<QString> claimed;
    // Whoever had a job until its turn came may have made copies of it, which the first look at the tickets could not show.
    size_t earlier = 0;
    do {
        earlier = jobs.size();
        for (IJT ticket : TicketStore::instance().all()) {
            if (claimed.contains(ticket.getJobId()) || !ticket.updatePath(from, to))
                continue;
            jobs.push_back(claim(ticket.getJobId()));
            if (!jobs.back())
                return std::nullopt;
            claimed.insert(ticket.getJobId());
        }
    } while (jobs.size() > earlier);
    return jobs;
}

void FileManager::removeForeignFiles(const QString &folder)
{
    for (const QString &item : namesIn(folder, Names::OfFilesAndFolders)) {
        const QString name = AppleDouble::isDotUnderScore(item) ? item.mid(2) : item;
        // Such as ".taken-0000017", with the job in it.
        const bool isPlaceOfJob = JobName::isPrefix(name.section(u'-', 1));
        if (JobName::getPrefix(name).isEmpty() && StepWork::jobOfStaged(name).isEmpty() && !isPlaceOfJob)
            (void)FileHandler::remove(folder + u'/' + item);
    }
    settleStagedCopies(folder);
}

bool FileManager::settleStagedCopies(const QString &folder)
{
    bool isSettled = true;
    std::error_code error;
    for (std::filesystem::directory_iterator item(diskPath(folder), error), end; item != end; item.increment(error)) {
        const QString path = folder + u'/' + QString::fromStdString(item->path().filename());
        if (!StepWork::jobOfStaged(fileNameOf(path)).isEmpty())
            isSettled = settleStagedCopy(path) && isSettled;
        else if (isUnfinishedCopy(path))
            isSettled = removeIfAbandoned(path, m_openedAt) && isSettled;
    }
    return isSettled && !error;
}

bool FileManager::settleStagedCopy(const QString &path)
{
    const JobClaim job = claim(StepWork::jobOfStaged(fileNameOf(path)));
    if (!job)
        return false;
    if (const QString target = targetOfStagedCopy(path, job.ticket()); !target.isEmpty()) {
        (void)FileHandler::rename(AppleDouble::companionOf(path), AppleDouble::companionOf(target));
        // Should the name be taken, the job's prefix keeps it apart.
        return FileHandler::rename(path, target) ||
               FileHandler::rename(path, folderOf(target) + u'/' + JobName::make(job.ticket().getJobId(), fileNameOf(target)));
    }
    // When the server ends, a thread may be left behind here that has waited for its share. It finds no tickets any more.
    return TicketStore::instance().isOpen() && removeIfAbandoned(path, m_openedAt);
}

// Empty unless a step has decided that the copy is to become a job. That it is still there means that its share lost the rename.
// The ticket of a further job does not tell, because it is written before the decision. Nor does that of a delivered job: people
// have fetched its file.
QString FileManager::targetOfStagedCopy(const QString &path, const IJT &ticket) const
{
    const bool hasDecidedItself = !ticket.isNull() && ticket.getMakerId().isEmpty();
    const IJT decider = hasDecidedItself ? ticket : getFileIJTByPrefix(ticket.getMakerId()).value_or(IJT());
    for (const OpenStep::Put &put : decider.openStep().puts) {
        if (put.from == path)
            return put.to;
    }
    const bool belongsHere = hasDecidedItself && !ticket.hasLeftFlow() && folderOf(ticket.getActiveFileName()) == folderOf(path);
    return belongsHere && hasVanished(ticket) ? ticket.getActiveFileName() : QString();
}

} // namespace ZECore
