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
// new number.
bool isStillNext(const IJT &waiting, const IJT &now)
{
    const int stepsAhead = waiting.getActiveAction().number() - now.getActiveAction().number();
    const bool hasFailedSince = now.getState() == IJTState::EndedBadly && waiting.getState() != IJTState::EndedBadly;
    const bool stillWaits = waiting.getState() == IJTState::Waiting && now.getState() == IJTState::Waiting && !now.hasLeftFlow();
    return now.isNull() || (!hasFailedSince && (stepsAhead == 1 || (stepsAhead == 0 && stillWaits)));
}

} // namespace

bool IJTQueue::Place::operator<(const Place &other) const
{
    return std::tie(other.priority, arrival, jobId) < std::tie(priority, other.arrival, other.jobId);
}

IJTQueue::IJTQueue() = default;
IJTQueue::~IJTQueue() = default;

void IJTQueue::addFlowIJT(const QString &flowId)
{
    const std::lock_guard lock(m_mutex);
    m_flows.insert(flowId);
}

bool IJTQueue::clearFlowIJT(const QString &flowId)
{
    const std::lock_guard lock(m_mutex);
    m_flows.remove(flowId);
    const qsizetype waitingBefore = m_placeOfJob.size();
    for (auto &[type, elements] : m_elementsByType) {
        std::erase_if(elements, [&](const auto &entry) {
            if (entry.first.first != flowId)
                return false;
            for (const auto &job : entry.second.jobs)
                m_placeOfJob.remove(job.first.jobId);
            return true;
        });
    }
    m_heldJobs.removeIf([&](const auto &entry) { return entry.value().ticket.getFlowId() == flowId; });
    return m_placeOfJob.size() < waitingBefore;
}

void IJTQueue::removeFlowIJT(const QString &flowId)
{
    clearFlowIJT(flowId);
    const std::lock_guard lock(m_mutex);
    if (m_runsOfFlow.value(flowId) == 0)
        m_runsOfFlow.remove(flowId);
}

IJTQueue::Element *IJTQueue::enter(const Waiting &waiting)
{
    const IJT &ticket = waiting.ticket;
    if (!m_flows.contains(ticket.getFlowId()))
        return nullptr;
    leave(ticket.getJobId());
    m_heldJobs.remove(ticket.getJobId());
    const QString type = ticket.getActiveActionType();
    const ElementKey key{ticket.getFlowId(), ticket.getActiveAction().elementId()};
    const Place place{ticket.getPriority(), ticket.getArrivalStamp(), ticket.getJobId()};
    Element &element = m_elementsByType[type][key];
    element.jobs.insert_or_assign(place, waiting);
    m_placeOfJob.insert(place.jobId, {type, key, place});
    return &element;
}

void IJTQueue::leave(const QString &jobId)
{
    const auto found = m_placeOfJob.constFind(jobId);
    if (found == m_placeOfJob.cend())
        return;
    auto &elements = m_elementsByType[found->type];
    const auto element = elements.find(found->element);
    element->second.jobs.erase(found->place);
    if (element->second.jobs.empty() && !element->second.isPassedOver)
        elements.erase(element);
    m_placeOfJob.erase(found);
}

void IJTQueue::addIJT(const IJT &ticket)
{
    addIJTs({ticket});
}

void IJTQueue::addIJTs(const QList<IJT> &tickets)
{
    QSet<QString> types;
    {
        const std::lock_guard lock(m_mutex);
        for (const IJT &ticket : tickets)
            if (enter({ticket}))
                types.insert(ticket.getActiveActionType());
    }
    for (const QString &type : std::as_const(types))
        wake(type);
}

void IJTQueue::addHeldIJT(const IJT &ticket, bool isProblem)
{
    const std::lock_guard lock(m_mutex);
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

// Only its folder knows what to do with a job that has arrived.
void IJTQueue::requeue(const QString &jobId)
{
    const std::optional<IJT> now = FileManager::instance().getFileIJTByPrefix(jobId);
    if (!now || has(jobId))
        return;
    if (now->getState() == IJTState::New)
        FileManager::instance().tellArrivals({now->getActiveFileName()});
    else
        addNext(*now);
}

void IJTQueue::removeHeldIJT(const QString &jobId)
{
    const std::lock_guard lock(m_mutex);
    m_heldJobs.remove(jobId);
}

void IJTQueue::addConcurrentPlugin(const QString &elementType)
{
    const std::lock_guard lock(m_mutex);
    m_concurrentTypes.insert(elementType);
}

std::vector<std::shared_ptr<JobRun>> IJTQueue::getExecutableIJTs(const QStringList &elementTypes, int limit)
{
    std::vector<std::shared_ptr<JobRun>> runs;
    while (runs.empty()) {
        const std::vector<IJT> picked = pick(elementTypes, size_t(limit));
        if (picked.empty())
            break;
        for (const IJT &ticket : picked) {
            if (auto run = makeRun(ticket))
                runs.push_back(std::move(run));
        }
    }
    return runs;
}

// Takes the best job of each element in turn; elements of concurrent types take part in further rounds.
std::vector<IJT> IJTQueue::pick(const QStringList &elementTypes, size_t limit)
{
    const std::lock_guard lock(m_mutex);
    std::vector<IJT> picked;
    for (QStringList types = elementTypes; !types.isEmpty();) {
        QStringList nextRound;
        for (const QString &type : std::as_const(types)) {
            if (pickOfEachElement(type, limit, picked) && m_concurrentTypes.contains(type))
                nextRound << type;
        }
        types = nextRound;
    }
    return picked;
}

bool IJTQueue::pickOfEachElement(const QString &type, size_t limit, std::vector<IJT> &picked)
{
    const auto isDue = [now = Clock::now()](const auto &job) { return job.second.notBefore <= now; };
    const size_t before = picked.size();
    auto &elements = m_elementsByType[type];
    for (auto entry = elements.begin(); entry != elements.end() && picked.size() < limit;) {
        // leave() may erase the element.
        const Element &element = entry++->second;
        const auto job = element.isPassedOver ? element.jobs.end() : std::ranges::find_if(element.jobs, isDue);
        if (job == element.jobs.end())
            continue;
        picked.push_back(job->second.ticket);
        ++m_runsOfFlow[picked.back().getFlowId()];
        leave(picked.back().getJobId());
    }
    return picked.size() > before;
}

std::shared_ptr<JobRun> IJTQueue::makeRun(const IJT &wanted)
{
    JobClaim claim = FileManager::instance().claim(wanted.getJobId());
    if (!claim) {
        const std::lock_guard lock(m_mutex);
        --m_runsOfFlow[wanted.getFlowId()];
        if (!m_placeOfJob.contains(wanted.getJobId()))
            enter({wanted, Clock::now() + claimRetriedAfter});
        return nullptr;
    }
    if (!isStillNext(wanted, claim.ticket())) {
        claim.release();
        requeue(wanted.getJobId());
        const std::lock_guard lock(m_mutex);
        --m_runsOfFlow[wanted.getFlowId()];
        return nullptr;
    }
    const bool hasTicket = !claim.ticket().isNull();
    if (hasTicket && claim.ticket().getActiveFileName() != wanted.getActiveFileName())
        claim.noteMovedTo(wanted.getActiveFileName());
    IJT ticket = hasTicket ? claim.ticket() : wanted;
    ticket.setFlowInfo(wanted.getFlowId(), wanted.getFlowName());
    ticket.setCopiedForConnection(wanted.getCopiedForConnection());
    ticket.setActiveAction(wanted.getActiveAction());
    return std::make_shared<JobRun>(std::move(claim), ticket, [this](const JobRun::End &end) { runEnded(end); });
}

void IJTQueue::runEnded(const JobRun::End &end)
{
    QString nextType;
    {
        const std::lock_guard lock(m_mutex);
        --m_runsOfFlow[end.began.getFlowId()];
        if (const auto next = m_placeOfJob.constFind(end.began.getJobId()); next != m_placeOfJob.cend()) {
            // The job's next action was queued during this run, and could not be claimed until now.
            nextType = next->type;
            m_elementsByType[nextType][next->element].jobs[next->place].notBefore = {};
        } else if (!end.started) {
            if (Element *element = enter({end.began}))
                element->isPassedOver = true;
        } else if (end.result == JobResult::Suspend) {
            enter({end.began, Clock::now() + suspendedFor});
        }
    }
    if (end.started && end.result == JobResult::Hold)
        addHeldIJT(end.began, end.isProblem);
    else if (end.result == JobResult::Finalize)
        queueWaitingResult(end.began);
    if (!nextType.isEmpty())
        wake(nextType);
}

// A result that waits for its connection may be the job's own file, which no folder reports again.
void IJTQueue::queueWaitingResult(const IJT &began)
{
    const std::optional<IJT> now = FileManager::instance().getFileIJTByPrefix(began.getJobId());
    const bool hasGoneOn = now && now->getActiveAction().number() > began.getActiveAction().number();
    if (hasGoneOn && now->getState() == IJTState::Waiting && !has(began.getJobId()))
        addNext(*now);
}

void IJTQueue::offerAgain(const QStringList &elementTypes)
{
    const std::lock_guard lock(m_mutex);
    for (auto &[type, elements] : m_elementsByType) {
        if (!elementTypes.isEmpty() && !elementTypes.contains(type))
            continue;
        for (auto &entry : elements)
            entry.second.isPassedOver = false;
        std::erase_if(elements, [](const auto &entry) { return entry.second.jobs.empty(); });
    }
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
    for (const IJT &ticket : std::as_const(stopped))
        addNext(ticket);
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
    addIJTs(released);
    return int(released.size());
}

bool IJTQueue::containsActiveIJTs(const QString &flowId) const
{
    const std::lock_guard lock(m_mutex);
    return m_runsOfFlow.value(flowId) > 0;
}

int IJTQueue::numberActiveIJTs() const
{
    const std::lock_guard lock(m_mutex);
    int number = 0;
    for (const int runs : m_runsOfFlow)
        number += runs;
    return number;
}

bool IJTQueue::isEmpty() const
{
    const std::lock_guard lock(m_mutex);
    return m_placeOfJob.isEmpty() && std::all_of(m_runsOfFlow.begin(), m_runsOfFlow.end(), [](int runs) { return runs == 0; });
}

void IJTQueue::setWakeUp(std::function<void(const QString &)> wakeUp)
{
    const std::lock_guard lock(m_mutex);
    m_wakeUp = std::move(wakeUp);
}

void IJTQueue::wake(const QString &type) const
{
    std::function<void(const QString &)> wakeUp;
    {
        const std::lock_guard lock(m_mutex);
        wakeUp = m_wakeUp;
    }
    if (wakeUp)
        wakeUp(type);
}

} // namespace ZECore
