#include "corekit/jobs/ijt_queue.h"

#include "corekit/flow/flow_manager.h"
#include "corekit/jobs/next_hop.h"

#include <tuple>

namespace ZECore {

namespace {

constexpr auto suspendedFor = std::chrono::minutes(1);

// Whoever holds a job's claim usually ends a run with it, which brings the job forward at once.
constexpr auto claimRetriedAfter = std::chrono::milliseconds(200);

// What waits in the queue was decided when it was added. Somebody may have carried the job further since, and a failure makes no
// new number. Only what still lies on an FTP server has no ticket; any other job without one is gone.
bool isStillNext(const IJT &waiting, const IJT &now)
{
    if (now.isNull())
        return waiting.getActiveActionType() == elementTypeText(ElementType::FTPReceive);
    const int stepsAhead = waiting.getActiveAction().number() - now.getActiveAction().number();
    const bool hasFailedSince = now.getState() == IJTState::EndedBadly && waiting.getState() != IJTState::EndedBadly;
    const bool stillWaits = waiting.getState() == IJTState::Waiting && now.getState() == IJTState::Waiting && !now.hasLeftFlow();
    return !hasFailedSince && (stepsAhead == 1 || (stepsAhead == 0 && stillWaits));
}

// False for a job that has just arrived, and for one that still lies on an FTP server.
bool goesOverConnection(const IJT &ticket)
{
    const IJTAction action = ticket.getActiveAction();
    return action.sourceId() != action.elementId();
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

IJTQueue::IJTQueue() = default;
IJTQueue::~IJTQueue() = default;

void IJTQueue::addFlowIJT(const QString &flowId)
{
    const std::lock_guard lock(m_mutex);
    m_flows.try_emplace(flowId);
}

bool IJTQueue::clearFlowIJT(const QString &flowId)
{
    const std::lock_guard lock(m_mutex);
    m_flows.erase(flowId);
    std::erase_if(m_resting, [&](const auto &entry) { return entry.second.getFlowId() == flowId; });
    m_heldJobs.removeIf([&](const auto &entry) { return entry.value().ticket.getFlowId() == flowId; });
    return m_placeOfJob.removeIf([&](const auto &entry) { return entry.value().flowId == flowId; }) > 0;
}

void IJTQueue::removeFlowIJT(const QString &flowId)
{
    clearFlowIJT(flowId);
    const std::lock_guard lock(m_mutex);
    if (m_runsOfFlow.value(flowId) == 0)
        m_runsOfFlow.remove(flowId);
}

// The job of a flow that is not active is passed by. One that is queued again keeps its element's place in line.
void IJTQueue::enter(const IJT &ticket)
{
    const auto flow = m_flows.find(ticket.getFlowId());
    if (flow == m_flows.end())
        return;
    auto &elements = flow->second.elements;
    const ElementKey key{ticket.getActiveActionType(), ticket.getActiveAction().elementId()};
    const auto known = elements.find(key);
    const quint64 inLineSince = known == elements.end() ? ++m_turns : known->second.inLineSince;
    leave(ticket.getJobId());
    m_heldJobs.remove(ticket.getJobId());
    const Place place = Place::of(ticket);
    Element &element = elements[key];
    element.inLineSince = inLineSince;
    element.lines[QString()].jobs.insert_or_assign(place, ticket);
    m_placeOfJob.insert(place.jobId, {flow->first, key, {}, place, {}});
}

void IJTQueue::leave(const QString &jobId)
{
    const auto at = m_placeOfJob.constFind(jobId);
    if (at == m_placeOfJob.cend())
        return;
    if (at->restsUntil) {
        m_resting.erase({*at->restsUntil, jobId});
        m_placeOfJob.erase(at);
        return;
    }
    auto &elements = m_flows.at(at->flowId).elements;
    auto &lines = elements.at(at->element).lines;
    lines.at(at->line).jobs.erase(at->place);
    if (lines.at(at->line).jobs.empty())
        lines.erase(at->line);
    if (lines.empty())
        elements.erase(at->element);
    m_placeOfJob.erase(at);
}

void IJTQueue::rest(const IJT &ticket, Clock::time_point until)
{
    const QString jobId = ticket.getJobId();
    leave(jobId);
    if (!m_flows.contains(ticket.getFlowId()))
        return;
    m_resting.emplace(std::pair(until, jobId), ticket);
    m_placeOfJob.insert(jobId, {.flowId = ticket.getFlowId(), .restsUntil = until});
}

void IJTQueue::endRests()
{
    const auto now = Clock::now();
    while (!m_resting.empty() && m_resting.begin()->first.first <= now) {
        enter(IJT(m_resting.begin()->second));
        m_capacity.change();
    }
}

void IJTQueue::addIJT(const IJT &ticket)
{
    const std::lock_guard lock(m_mutex);
    enter(ticket);
    m_capacity.change();
}

void IJTQueue::addHeldIJT(const IJT &ticket, bool isProblem)
{
    const std::lock_guard lock(m_mutex);
    hold(ticket, isProblem);
}

void IJTQueue::hold(const IJT &ticket, bool isProblem)
{
    if (!m_flows.contains(ticket.getFlowId()))
        return;
    leave(ticket.getJobId());
    const QString element = ticket.getActiveAction().elementId();
    m_heldJobs.insert(ticket.getJobId(), {{ticket.getJobId(), element, isProblem, ticket.isHeld()}, ticket});
}

// A hold may be lifted just now. The job is held first, so either its release finds it, or the flow is another one afterwards.
void IJTQueue::addNext(const IJT &ticket, const FlowObject &finder)
{
    const IFlowManager *flows = IFlowManager::instance();
    if (!flows)
        return;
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
        if (m_runningJobs.contains(jobId) || isQueuedOrHeld(jobId))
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
    m_heldJobs.remove(jobId);
}

IJT IJTQueue::next(Clock::time_point &lookAgain)
{
    const std::lock_guard lock(m_mutex);
    endRests();
    if (!m_resting.empty())
        lookAgain = std::min(lookAgain, m_resting.begin()->first.first);
    // Many of them lack the same.
    QHash<QString, bool> known;
    const auto isLacking = [&](const Need &need) {
        if (need.name.isEmpty())
            return false;
        const auto answer = known.constFind(need.name);
        return answer == known.cend() ? *known.insert(need.name, !m_capacity.isFree(need)) : *answer;
    };
    const IJT *next = nullptr;
    std::pair<quint64, quint64> turn;
    for (const auto &[flowId, flow] : m_flows) {
        for (const auto &[key, element] : flow.elements) {
            const std::pair ofElement(flow.latestTurn, element.inLineSince);
            if ((next && turn < ofElement) || isLacking(element.lacks))
                continue;
            if (const IJT *best = bestOf(element, isLacking)) {
                next = best;
                turn = ofElement;
            }
        }
    }
    return next ? *next : IJT();
}

const IJT *IJTQueue::bestOf(const Element &element, const std::function<bool(const Need &)> &isLacking)
{
    const std::pair<const Place, IJT> *best = nullptr;
    for (const auto &[name, line] : element.lines) {
        const auto first = line.jobs.begin();
        if ((!best || first->first < best->first) && !isLacking(line.lacks))
            best = &*first;
    }
    return best ? &best->second : nullptr;
}

void IJTQueue::passOver(const IJT &ticket, const Need &lacks)
{
    const std::lock_guard lock(m_mutex);
    const auto at = m_placeOfJob.find(ticket.getJobId());
    if (at == m_placeOfJob.end() || at->restsUntil)
        return;
    Element &element = m_flows.at(at->flowId).elements.at(at->element);
    if (!lacks.isOfJob) {
        element.lacks = lacks;
        return;
    }
    Line &line = element.lines[lacks.name];
    line.lacks = lacks;
    if (at->line == lacks.name)
        return;
    Line &former = element.lines.at(at->line);
    line.jobs.insert(former.jobs.extract(at->place));
    if (former.jobs.empty())
        element.lines.erase(at->line);
    at->line = lacks.name;
}

// The job is claimed before it leaves its line: meanwhile somebody may hold it.
std::shared_ptr<JobRun> IJTQueue::start(const IJT &wanted)
{
    JobClaim claim = FileManager::instance().claim(wanted.getJobId());
    if (!beginTurn(wanted, claim))
        return nullptr;
    const QString flowId = wanted.getFlowId();
    if (!isStillNext(wanted, claim.ticket())) {
        std::unique_lock lock(m_mutex);
        endTurn(flowId, wanted.getJobId(), claim);
        lock.unlock();
        requeue(wanted.getJobId());
        return nullptr;
    }
    const bool hasTicket = !claim.ticket().isNull();
    if (hasTicket && claim.ticket().getHomePath() != wanted.getHomePath())
        claim.noteMovedTo(wanted.getActiveFileName());
    IJT ticket = hasTicket ? claim.ticket() : wanted;
    ticket.setFlowInfo(flowId, wanted.getFlowName());
    ticket.setCopiedForConnection(wanted.getCopiedForConnection());
    const auto [enteredAt, folder] = wanted.getTimeStamp();
    ticket.setTimeStamp(enteredAt, folder);
    ticket.setActiveAction(wanted.getActiveAction());
    return std::make_shared<JobRun>(std::move(claim), ticket, [this, flowId](const JobRun::End &end) { runEnded(flowId, end); });
}

bool IJTQueue::beginTurn(const IJT &wanted, const JobClaim &claim)
{
    const std::lock_guard lock(m_mutex);
    const auto at = m_placeOfJob.constFind(wanted.getJobId());
    if (at == m_placeOfJob.cend() || at->restsUntil)
        return false;
    ActiveFlow &flow = m_flows.at(at->flowId);
    Element &element = flow.elements.at(at->element);
    if (!claim) {
        rest(IJT(element.lines.at(at->line).jobs.at(at->place)), Clock::now() + claimRetriedAfter);
        return false;
    }
    flow.latestTurn = ++m_turns;
    element.inLineSince = m_turns;
    leave(wanted.getJobId());
    ++m_runsOfFlow[wanted.getFlowId()];
    m_runningJobs.insert(wanted.getJobId());
    return true;
}

void IJTQueue::endTurn(const QString &flowId, const QString &jobId, JobClaim &claim)
{
    --m_runsOfFlow[flowId];
    m_runningJobs.remove(jobId);
    claim.giveBack();
}

void IJTQueue::runEnded(const QString &flowId, const JobRun::End &end)
{
    const QString jobId = end.began.getJobId();
    const IJT left = end.claim.ticket();
    {
        const std::lock_guard lock(m_mutex);
        endTurn(flowId, jobId, end.claim);
        bool waits = true;
        if (end.started && end.result == JobResult::Hold) {
            hold(end.began, end.isProblem);
            waits = false;
        } else if (const auto next = m_placeOfJob.constFind(jobId); next != m_placeOfJob.cend()) {
            // The job's next action was queued during this run, and could not be claimed until now.
            if (next->restsUntil)
                enter(IJT(m_resting.at({*next->restsUntil, jobId})));
        } else if (!end.started) {
            enter(end.began);
        } else if (end.result == JobResult::Suspend) {
            rest(end.began, Clock::now() + suspendedFor);
        } else {
            waits = false;
        }
        if (waits)
            m_capacity.change();
    }
    if (end.result == JobResult::Finalize)
        queueWaitingResult(end.began, left);
}

// A result that waits for its connection may be the job's own file, which no folder reports again.
void IJTQueue::queueWaitingResult(const IJT &began, const IJT &left)
{
    const bool hasGoneOn = left.getActiveAction().number() > began.getActiveAction().number();
    if (hasGoneOn && left.getState() == IJTState::Waiting && !left.hasLeftFlow())
        requeue(left.getJobId());
}

quint64 IJTQueue::offerAgain()
{
    const std::lock_guard lock(m_mutex);
    for (auto &[flowId, flow] : m_flows) {
        for (auto &[key, element] : flow.elements) {
            element.lacks = {};
            for (auto &[name, line] : element.lines)
                line.lacks = {};
        }
    }
    return m_capacity.change();
}

QList<HeldJob> IJTQueue::getHeldIJTs(const QString &flowId) const
{
    const std::lock_guard lock(m_mutex);
    QList<HeldJob> jobs;
    for (const Held &held : m_heldJobs)
        if (held.ticket.getFlowId() == flowId)
            jobs << held.job;
    return jobs;
}

bool IJTQueue::has(const QString &jobId) const
{
    const std::lock_guard lock(m_mutex);
    return isQueuedOrHeld(jobId);
}

bool IJTQueue::isQueuedOrHeld(const QString &jobId) const
{
    return m_placeOfJob.contains(jobId) || m_heldJobs.contains(jobId);
}

void IJTQueue::releaseFreed(const QString &flowId)
{
    QList<IJT> stopped;
    {
        const std::lock_guard lock(m_mutex);
        for (const Held &held : std::as_const(m_heldJobs)) {
            if (held.ticket.getFlowId() == flowId && held.job.isOnHold)
                stopped << held.ticket;
        }
    }
    addNext(stopped);
}

int IJTQueue::releaseIJTs(const QString &flowId, const std::function<bool(const HeldJob &)> &mayGoOn)
{
    QList<IJT> released;
    for (const HeldJob &job : getHeldIJTs(flowId)) {
        if (!mayGoOn(job))
            continue;
        const std::lock_guard lock(m_mutex);
        const auto held = m_heldJobs.constFind(job.jobId);
        if (held == m_heldJobs.cend())
            continue;
        released << held->ticket;
        released.last().setHold(false);
        m_heldJobs.erase(held);
    }
    sortByPlace(released);
    for (const IJT &ticket : std::as_const(released)) {
        if (goesOverConnection(ticket))
            addNext(ticket);
        else
            addIJT(ticket);
    }
    return int(released.size());
}

bool IJTQueue::containsActiveIJTs(const QString &flowId) const
{
    const std::lock_guard lock(m_mutex);
    return m_runsOfFlow.value(flowId) > 0;
}

bool IJTQueue::isEmpty() const
{
    const std::lock_guard lock(m_mutex);
    return m_placeOfJob.isEmpty() && std::all_of(m_runsOfFlow.begin(), m_runsOfFlow.end(), [](int runs) { return runs == 0; });
}

} // namespace ZECore
