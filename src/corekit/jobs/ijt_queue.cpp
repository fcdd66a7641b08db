#include "corekit/jobs/ijt_queue.h"

#include "corekit/files/path_text.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/jobs/next_hop.h"
#include "corekit/jobs/ticket_store.h"

#include <tuple>

namespace ZECore {

namespace {

constexpr auto suspendedFor = std::chrono::minutes(1);

// Whoever holds a job's claim usually ends a run with it, which brings the job forward at once.
constexpr auto claimRetriedAfter = std::chrono::milliseconds(200);

// What waits in the queue was decided when it was added. An arrival is one action ahead of the ticket; a connection that the job
// has chosen is in the ticket already, and counts while the job waits for it. Somebody may have carried the job further since,
// and a failure makes no new number. Only what still lies on an FTP server has no ticket; any other job without one is gone.
bool isStillNext(const IJT &waiting, const IJT &now)
{
    if (now.isNull())
        return waiting.getActiveActionType() == elementTypeText(ElementType::FTPReceive);
    const int stepsAhead = waiting.getActiveAction().number() - now.getActiveAction().number();
    const bool hasFailedSince = now.getState() == IJTState::EndedBadly && waiting.getState() != IJTState::EndedBadly;
    return !hasFailedSince && (stepsAhead == 1 || (stepsAhead == 0 && waiting.isWaiting() && now.isWaiting()));
}

// Names the line for jobs with these needs. What all jobs of the element or of its owner need is left out: it is the same in all
// lines.
QString nameOfLine(const Needs &needs)
{
    QString name;
    for (const Need &need : needs) {
        if (need.scope == Need::Scope::Job)
            name += need.name + u'\n';
    }
    return name;
}

} // namespace

IJTQueue::Place IJTQueue::Place::of(const IJT &ticket)
{
    return {ticket.getPriority(), ticket.getArrivalStamp(), ticket.getJobId()};
}

bool IJTQueue::Place::operator<(const Place &other) const
{
    return std::tie(other.priority, arrival, jobId) < std::tie(priority, other.arrival, other.jobId);
}

IJTQueue::IJTQueue(FindLock findLock) : m_findLock(std::move(findLock)) {}

IJTQueue::~IJTQueue() = default;

void IJTQueue::addFlowIJT(const QString &flowId)
{
    const std::lock_guard lock(m_mutex);
    m_held.try_emplace(flowId);
}

// Other flows may have many thousands of jobs, so only those of this one are looked through.
bool IJTQueue::clearFlowIJT(const QString &flowId)
{
    const std::lock_guard lock(m_mutex);
    const auto held = m_held.find(flowId);
    if (held == m_held.end())
        return false;
    QStringList waiting;
    for (const auto &[key, element] : m_elements) {
        if (key.flowId != flowId)
            continue;
        for (const auto &[owner, batch] : element.batches) {
            for (const auto &[name, line] : batch.lines)
                std::ranges::transform(line.jobs, std::back_inserter(waiting), &Place::jobId);
        }
    }
    for (const auto &[until, jobId] : m_resting) {
        if (m_jobs.value(jobId).ticket.getFlowId() == flowId)
            waiting << jobId;
    }
    for (const QString &jobId : waiting + held->second.values())
        leave(jobId);
    m_held.erase(held);
    return !waiting.isEmpty();
}

bool IJTQueue::ElementKey::operator<(const ElementKey &other) const
{
    return std::tie(lock, flowId, type, id) < std::tie(other.lock, other.flowId, other.type, other.id);
}

IJTQueue::ElementKey IJTQueue::elementOf(const IJT &ticket) const
{
    const QString type = ticket.getActiveActionType();
    return {m_findLock(type), ticket.getFlowId(), type, ticket.getActiveAction().elementId()};
}

IJTQueue::Elements::iterator IJTQueue::endOfLock(Elements::iterator element)
{
    const QString &lock = element->first.lock;
    const auto hasAnother = [&](const auto &other) { return other.first.lock != lock; };
    return lock.isEmpty() ? std::next(element) : std::find_if(element, m_elements.end(), hasAnother);
}

IJTQueue::Batch *IJTQueue::findBatch(const IJT &ticket)
{
    const auto element = m_elements.find(elementOf(ticket));
    if (element == m_elements.end())
        return nullptr;
    const auto batch = element->second.batches.find(ticket.getOwner());
    return batch == element->second.batches.end() ? nullptr : &batch->second;
}

// An owner whose only job there is queued again keeps his turn.
void IJTQueue::enter(IJT ticket)
{
    if (!m_held.contains(ticket.getFlowId()))
        return;
    const Batch *present = findBatch(ticket);
    const Turn turn = present ? present->turn : Turn{.inLineSince = ++m_turns};
    leave(ticket.getJobId());
    Batch &batch = m_elements[elementOf(ticket)].batches[ticket.getOwner()];
    batch.turn = turn;
    batch.lines[QString()].jobs.insert(Place::of(ticket));
    m_jobs.insert(ticket.getJobId(), {.ticket = ticket});
    m_capacity.change();
}

void IJTQueue::rest(IJT ticket, Clock::time_point until)
{
    if (!m_held.contains(ticket.getFlowId()))
        return;
    leave(ticket.getJobId());
    m_resting.emplace(until, ticket.getJobId());
    m_jobs.insert(ticket.getJobId(), {.ticket = ticket, .state = State::Resting, .restsUntil = until});
    m_capacity.change();
}

void IJTQueue::hold(IJT ticket, bool isProblem)
{
    const auto held = m_held.find(ticket.getFlowId());
    if (held == m_held.end())
        return;
    leave(ticket.getJobId());
    held->second.insert(ticket.getJobId());
    m_jobs.insert(ticket.getJobId(), {.ticket = ticket, .state = State::Held, .isProblem = isProblem});
}

void IJTQueue::leave(const QString &jobId)
{
    const auto job = m_jobs.constFind(jobId);
    if (job == m_jobs.cend())
        return;
    if (job->state == State::InLine)
        leaveLine(*job);
    m_held.at(job->ticket.getFlowId()).remove(jobId);
    m_resting.erase({job->restsUntil, jobId});
    m_jobs.erase(job);
}

void IJTQueue::leaveLine(const WaitingJob &job)
{
    const auto element = m_elements.find(elementOf(job.ticket));
    auto &batches = element->second.batches;
    const auto batch = batches.find(job.ticket.getOwner());
    auto &lines = batch->second.lines;
    const auto line = lines.find(job.line);
    line->second.jobs.erase(Place::of(job.ticket));
    if (line->second.jobs.empty())
        lines.erase(line);
    if (lines.empty())
        batches.erase(batch);
    if (batches.empty())
        m_elements.erase(element);
}

void IJTQueue::endRests()
{
    const auto now = Clock::now();
    while (!m_resting.empty() && m_resting.begin()->first <= now)
        enter(m_jobs.value(m_resting.begin()->second).ticket);
}

void IJTQueue::addIJT(const IJT &ticket)
{
    const std::lock_guard lock(m_mutex);
    enter(ticket);
}

void IJTQueue::addHeldIJT(const IJT &ticket, bool isProblem)
{
    const std::lock_guard lock(m_mutex);
    hold(ticket, isProblem);
}

// A hold may be lifted just now. The job is held first, so either its release finds it, or the flow is another one afterwards.
void IJTQueue::addNext(const IJT &ticket, const FlowObject &finder)
{
    const IFlowManager *flows = IFlowManager::instance();
    const QString flowId = finder.isNull() ? ticket.getFlowId() : finder.getFlow()->getId();
    FlowPtr asked;
    for (FlowPtr flow = flows->getFlow(flowId); flow && flow != asked; flow = flows->getFlow(flowId)) {
        const IJT next = withNextAction(ticket, *flow, finder);
        if (next.isNull())
            return;
        if (!next.isHeld())
            return addIJT(next);
        addHeldIJT(next);
        asked = flow;
    }
}

void IJTQueue::addNext(QList<IJT> tickets)
{
    sortByPlace(tickets);
    for (const IJT &ticket : std::as_const(tickets))
        addNext(ticket);
}

void IJTQueue::sortByPlace(QList<IJT> &tickets)
{
    std::ranges::sort(tickets, [](const IJT &one, const IJT &other) { return Place::of(one) < Place::of(other); });
}

// Only its folder knows what to do with a job that has arrived, or that lies there since it failed. No folder reports one whose
// file was taken in.
void IJTQueue::requeue(const QString &jobId)
{
    {
        const std::lock_guard lock(m_mutex);
        if (m_running.contains(jobId) || m_jobs.contains(jobId))
            return;
    }
    const std::optional<IJT> now = FileManager::instance().getFileIJTByPrefix(jobId);
    if (now && now->getState() != IJTState::Waiting && !now->isTakenIn())
        FileManager::instance().tellArrivals({now->getActiveFileName()});
    else if (now)
        addNext(*now);
}

void IJTQueue::removeHeldIJT(const QString &jobId)
{
    const std::lock_guard lock(m_mutex);
    if (m_jobs.value(jobId).state == State::Held)
        leave(jobId);
}

IJT IJTQueue::next(Clock::time_point &lookAgain)
{
    const std::lock_guard lock(m_mutex);
    endRests();
    if (!m_resting.empty())
        lookAgain = std::min(lookAgain, m_resting.begin()->first);
    // Many of them lack the same.
    QHash<QString, bool> known;
    const auto isLacking = [&](const Need &need) {
        const auto answer = known.constFind(need.name);
        return answer == known.cend() ? *known.insert(need.name, !m_capacity.isFree(need)) : *answer;
    };
    Candidate next;
    for (auto element = m_elements.begin(), end = element; element != m_elements.end(); element = end) {
        end = endOfLock(element);
        const Candidate best = bestOf(element, end, isLacking);
        if (best.job && (!next.job || best.batch->turn < next.batch->turn))
            next = best;
    }
    return next.job ? m_jobs.value(next.job->jobId).ticket : IJT();
}

IJTQueue::Candidate IJTQueue::bestOf(Elements::iterator first, Elements::iterator end, const IsLacking &isLacking)
{
    Candidate best;
    Turn *due = nullptr;
    for (auto element = first; element != end; ++element) {
        const Candidate candidate = isLacking(element->second.lacks) ? Candidate() : bestOf(element->second, isLacking);
        if (!candidate.job)
            continue;
        // He has been next since the first time, even if jobs of others have come before his meanwhile.
        Turn &turn = candidate.batch->turn;
        if (turn.nextSince == 0)
            turn.nextSince = m_turns;
        if (!due || turn < *due)
            due = &turn;
        if (!best.job || candidate < best)
            best = candidate;
    }
    // The best job uses the turn of the element that is due first, which gets that of the job in exchange.
    if (best.job)
        std::swap(best.batch->turn.nextSince, due->nextSince);
    return best;
}

IJTQueue::Candidate IJTQueue::bestOf(Element &element, const IsLacking &isLacking)
{
    Candidate best;
    for (auto &[owner, batch] : element.batches) {
        if (isLacking(batch.lacks))
            continue;
        for (const auto &[name, line] : batch.lines) {
            const Candidate first{&*line.jobs.begin(), &batch};
            if ((!best.job || first < best) && !isLacking(line.lacks))
                best = first;
        }
    }
    return best;
}

// By the highest priority, then by who has waited longest, then by arrival.
bool IJTQueue::Candidate::operator<(const Candidate &other) const
{
    return std::tie(other.job->priority, batch->turn.inLineSince, job->arrival) <
           std::tie(job->priority, other.batch->turn.inLineSince, other.job->arrival);
}

void IJTQueue::noteTurn(const IJT &ticket)
{
    const ElementKey key = elementOf(ticket);
    if (!key.lock.isEmpty())
        putBehind(ticket.getOwner(), key.lock);
    if (Batch *batch = findBatch(ticket))
        batch->turn = {.inLineSince = ++m_turns};
}

// They keep their order, so his elements take turns.
void IJTQueue::putBehind(const QString &owner, const QString &lock)
{
    std::map<quint64, Turn *> inOrder;
    auto element = m_elements.lower_bound({.lock = lock});
    for (; element != m_elements.end() && element->first.lock == lock; ++element) {
        if (const auto batch = element->second.batches.find(owner); batch != element->second.batches.end())
            inOrder.emplace(batch->second.turn.inLineSince, &batch->second.turn);
    }
    for (const auto &[since, turn] : inOrder)
        turn->inLineSince = ++m_turns;
}

// Jobs with the same needs share a line. Were the lines by what is missing, thousands would change theirs one by one whenever
// another of their needs runs out.
bool IJTQueue::passOver(const IJT &ticket, const Needs &needs, const Need &lacks)
{
    const std::lock_guard lock(m_mutex);
    const auto job = m_jobs.find(ticket.getJobId());
    if (job == m_jobs.end() || job->state != State::InLine)
        return false;
    const bool isNews = std::exchange(job->lacked, lacks.name) != lacks.name;
    Element &element = m_elements.at(elementOf(job->ticket));
    Batch &batch = element.batches.at(job->ticket.getOwner());
    if (lacks.scope != Need::Scope::Job) {
        (lacks.scope == Need::Scope::Element ? element.lacks : batch.lacks) = lacks;
        return isNews;
    }
    const QString name = nameOfLine(needs);
    Line &line = batch.lines[name];
    line.lacks = lacks;
    if (job->line != name) {
        leaveLine(*job);
        line.jobs.insert(Place::of(job->ticket));
        job->line = name;
    }
    return isNews;
}

// The job is claimed before it leaves its line: meanwhile somebody may hold it.
std::shared_ptr<JobRun> IJTQueue::start(const IJT &wanted)
{
    JobClaim claim = FileManager::instance().claim(wanted.getJobId());
    if (!beginTurn(wanted, claim))
        return nullptr;
    if (!isStillNext(wanted, claim.ticket())) {
        std::unique_lock lock(m_mutex);
        endTurn(wanted.getJobId(), claim);
        lock.unlock();
        requeue(wanted.getJobId());
        return nullptr;
    }
    const bool hasTicket = !claim.ticket().isNull();
    // Its folder has found the file under another path than the ticket has.
    if (hasTicket && claim.ticket().getHomePath() != wanted.getHomePath())
        claim.noteMovedTo(wanted.getActiveFileName());
    IJT ticket = hasTicket ? claim.ticket() : wanted;
    ticket.setFlowInfo(wanted.getFlowId(), wanted.getFlowName());
    ticket.setCopiedForConnection(wanted.getCopiedForConnection());
    // An earlier try may have ended its stay in the folder.
    const auto [enteredAt, folder] = wanted.getTimeStamp();
    ticket.setTimeStamp(enteredAt, folder);
    ticket.setActiveAction(wanted.getActiveAction());
    return std::make_shared<JobRun>(std::move(claim), ticket, [this](const JobRun::End &end) { runEnded(end); });
}

bool IJTQueue::beginTurn(const IJT &wanted, const JobClaim &claim)
{
    const std::lock_guard lock(m_mutex);
    const auto job = m_jobs.constFind(wanted.getJobId());
    if (job == m_jobs.cend() || job->state != State::InLine)
        return false;
    if (!claim) {
        rest(job->ticket, Clock::now() + claimRetriedAfter);
        return false;
    }
    noteTurn(job->ticket);
    m_running.insert(wanted.getJobId(), job->ticket.getFlowId());
    leave(wanted.getJobId());
    return true;
}

void IJTQueue::endTurn(const QString &jobId, JobClaim &claim)
{
    m_running.remove(jobId);
    claim.giveBack();
}

void IJTQueue::runEnded(const JobRun::End &end)
{
    const QString jobId = end.began.getJobId();
    const IJT left = end.claim.ticket();
    {
        const std::lock_guard lock(m_mutex);
        endTurn(jobId, end.claim);
        noteTurn(end.began);
        const auto next = m_jobs.constFind(jobId);
        if (end.result == JobResult::Hold) {
            hold(end.began, end.isProblem);
        } else if (next != m_jobs.cend()) {
            // The job's next action was queued during this run, and could not be claimed until now.
            if (next->state == State::Resting)
                enter(next->ticket);
        } else if (!end.started) {
            enter(end.began);
        } else if (end.result == JobResult::Suspend) {
            rest(end.began, Clock::now() + suspendedFor);
        }
    }
    // A job whose file was gone has still the same action, and would find no file again.
    if (end.result == JobResult::Finalize && left.getActiveAction().number() > end.began.getActiveAction().number())
        takeResult(left.getActiveFileName());
}

// Most results have finished, and their tickets lie on disk.
void IJTQueue::takeResult(const QString &path)
{
    const QString jobId = JobName::getPrefix(fileNameOf(path));
    if (TicketStore::instance().isAt(jobId, path) && TicketStore::instance().find(jobId).value_or(IJT()).isWaiting())
        requeue(jobId);
}

quint64 IJTQueue::offerAgain()
{
    const std::lock_guard lock(m_mutex);
    for (auto &[key, element] : m_elements) {
        element.lacks = {};
        for (auto &[owner, batch] : element.batches) {
            batch.lacks = {};
            for (auto &[name, line] : batch.lines)
                line.lacks = {};
        }
    }
    return m_capacity.change();
}

QList<IJT> IJTQueue::findHeld(const QString &flowId, const std::function<bool(const WaitingJob &)> &isWanted) const
{
    const std::lock_guard lock(m_mutex);
    QList<IJT> found;
    const auto held = m_held.find(flowId);
    if (held == m_held.end())
        return found;
    for (const QString &jobId : held->second) {
        if (const WaitingJob job = m_jobs.value(jobId); isWanted(job))
            found << job.ticket;
    }
    return found;
}

QStringList IJTQueue::getHeldIJTs(const QString &flowId, const QString &elementId) const
{
    QStringList ids;
    const auto isKeptThere = [&](const WaitingJob &job) {
        return !job.isProblem && !job.ticket.isHeld() && job.ticket.getActiveAction().elementId() == elementId;
    };
    for (const IJT &ticket : findHeld(flowId, isKeptThere))
        ids << ticket.getJobId();
    return ids;
}

void IJTQueue::releaseFreed(const QString &flowId)
{
    addNext(findHeld(flowId, [](const WaitingJob &job) { return job.ticket.isHeld(); }));
}

void IJTQueue::retryIJTs(const QString &flowId, const QString &elementId)
{
    QList<IJT> failed = findHeld(
        flowId, [&](const WaitingJob &job) { return job.isProblem && job.ticket.getActiveAction().elementId() == elementId; });
    sortByPlace(failed);
    for (const IJT &ticket : std::as_const(failed))
        addIJT(ticket);
}

bool IJTQueue::has(const QString &jobId) const
{
    const std::lock_guard lock(m_mutex);
    return m_jobs.contains(jobId);
}

bool IJTQueue::containsActiveIJTs(const QString &flowId) const
{
    const std::lock_guard lock(m_mutex);
    return std::ranges::find(m_running, flowId) != m_running.cend();
}

bool IJTQueue::isEmpty() const
{
    const std::lock_guard lock(m_mutex);
    return m_running.isEmpty() && m_resting.empty() && m_elements.empty();
}

} // namespace ZECore
