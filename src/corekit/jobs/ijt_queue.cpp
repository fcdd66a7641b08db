#include "corekit/jobs/ijt_queue.h"

#include "corekit/files/file_handler.h"

#include <QFileInfo>

#include <tuple>

namespace ZECore {

namespace {

constexpr auto suspendedFor = std::chrono::minutes(1);

int actionNumber(const IJT &ticket)
{
    return ticket.getActiveAction().getProperty(QStringLiteral("Id")).toInt();
}

// What waits was decided when it was added. Somebody may have carried the job further since.
bool isStillNext(const IJT &waiting, const IJT &now)
{
    if (now.isNull())
        return true; // it was never on disk
    const int decided = actionNumber(now), next = actionNumber(waiting);
    const bool same = next == decided && waiting.getActiveActionType() == now.getActiveActionType();
    return (same || next == decided + 1) && QFileInfo::exists(waiting.getActiveFileName());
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
    const std::lock_guard lock(mutex_);
    flows_.insert(flowId);
}

void IJTQueue::clearFlowIJT(const QString &flowId)
{
    const std::lock_guard lock(mutex_);
    flows_.remove(flowId);
    for (auto &[type, elements] : elements_) {
        std::erase_if(elements, [&](const auto &entry) {
            if (entry.first.first != flowId)
                return false;
            for (const auto &job : entry.second.jobs)
                places_.remove(job.first.jobId);
            return true;
        });
    }
    held_.removeIf([&](const auto &entry) { return entry.value().ticket.getFlowId() == flowId; });
}

void IJTQueue::removeFlowIJT(const QString &flowId)
{
    clearFlowIJT(flowId);
    const std::lock_guard lock(mutex_);
    if (running_.value(flowId) == 0)
        running_.remove(flowId);
}

bool IJTQueue::enter(const Waiting &waiting, bool passOver)
{
    const IJT &ticket = waiting.ticket;
    if (!flows_.contains(ticket.getFlowId()))
        return false;
    leave(ticket.getJobId());
    held_.remove(ticket.getJobId());
    const QString type = ticket.getActiveActionType();
    const ElementKey key{ticket.getFlowId(), ticket.getActiveAction().getProperty(QStringLiteral("ObjectId"))};
    const Place place{ticket.getPriority(), ticket.getArrivalStamp(), ticket.getJobId()};
    Element &element = elements_[type][key];
    element.jobs.insert_or_assign(place, waiting);
    element.passedOver = element.passedOver || passOver;
    places_.insert(place.jobId, {type, key, place});
    return true;
}

void IJTQueue::leave(const QString &jobId)
{
    const auto found = places_.constFind(jobId);
    if (found == places_.cend())
        return;
    auto &elements = elements_[found->type];
    const auto element = elements.find(found->element);
    element->second.jobs.erase(found->place);
    if (element->second.jobs.empty() && !element->second.passedOver)
        elements.erase(element);
    places_.erase(found);
}

void IJTQueue::addIJT(const IJT &ticket)
{
    addIJTs({ticket});
}

void IJTQueue::addIJTs(const QList<IJT> &tickets)
{
    QSet<QString> types;
    {
        const std::lock_guard lock(mutex_);
        for (const IJT &ticket : tickets)
            if (enter({ticket}))
                types.insert(ticket.getActiveActionType());
    }
    for (const QString &type : std::as_const(types))
        wake(type);
}

void IJTQueue::addHeldIJT(const IJT &ticket, bool isProblem)
{
    const std::lock_guard lock(mutex_);
    if (!flows_.contains(ticket.getFlowId()))
        return;
    leave(ticket.getJobId());
    const QString element = ticket.getActiveAction().getProperty(QStringLiteral("ObjectId"));
    held_.insert(ticket.getJobId(), {{ticket.getJobId(), element, ticket.getCopiedForConnection(), isProblem}, ticket});
}

void IJTQueue::removeHeldIJT(const QString &jobId)
{
    const std::lock_guard lock(mutex_);
    held_.remove(jobId);
}

void IJTQueue::addConcurrentPlugin(const QString &elementType)
{
    const std::lock_guard lock(mutex_);
    concurrentTypes_.insert(elementType);
}

std::vector<std::shared_ptr<JobRun>> IJTQueue::getExecutableIJTs(const QStringList &elementTypes, int limit)
{
    std::vector<std::shared_ptr<JobRun>> runs;
    for (const Picked &picked : pick(elementTypes, limit)) {
        if (auto run = makeRun(picked.waiting))
            runs.push_back(std::move(run));
    }
    return runs;
}

// The best job of each element in turn; elements of concurrent types take part in further rounds.
std::vector<IJTQueue::Picked> IJTQueue::pick(const QStringList &elementTypes, int limit)
{
    const std::lock_guard lock(mutex_);
    const auto now = std::chrono::steady_clock::now();
    std::vector<Picked> picked;
    for (bool found = true, first = true; found && int(picked.size()) < limit; first = false) {
        found = false;
        for (const QString &type : elementTypes) {
            const auto elements = elements_.find(type);
            if (elements == elements_.end() || !(first || concurrentTypes_.contains(type)))
                continue;
            for (auto entry = elements->second.begin(); entry != elements->second.end() && int(picked.size()) < limit;) {
                auto &[key, element] = *entry++;
                const auto job = std::find_if(element.jobs.begin(), element.jobs.end(),
                                              [&](const auto &waiting) { return waiting.second.notBefore <= now; });
                if (element.passedOver || job == element.jobs.end())
                    continue;
                const QString jobId = job->first.jobId;
                picked.push_back({type, job->second});
                ++running_[key.first];
                leave(jobId);
                found = true;
            }
        }
    }
    return picked;
}

std::shared_ptr<JobRun> IJTQueue::makeRun(const Waiting &waiting)
{
    const IJT &wanted = waiting.ticket;
    const auto giveUp = [&](const std::function<void()> &instead) {
        const std::lock_guard lock(mutex_);
        --running_[wanted.getFlowId()];
        instead();
        return nullptr;
    };
    JobClaim claim = FileManager::instance().claim(wanted.getJobId());
    if (!claim) { // whoever works on it wakes us when the claim ends, or the next full look finds it
        return giveUp([&] {
            if (!places_.contains(wanted.getJobId()))
                enter({wanted, std::chrono::steady_clock::now() + std::chrono::milliseconds(200)});
        });
    }
    const IJT now = claim.ticket();
    // The share may be back in a minute; until then nobody may touch it, least of all the thread that hands out all jobs.
    if (!now.isNull() && FileHandler::isAway(wanted.getActiveFileName()))
        return giveUp([&] {
            if (!places_.contains(wanted.getJobId()))
                enter({wanted, std::chrono::steady_clock::now() + suspendedFor});
        });
    if (!isStillNext(wanted, now)) { // a file that is gone waits no more; should it come back, its folder reports it
        const bool waits = now.getState() == IJTState::Waiting && !now.isHeld() && !now.hasLeftFlow() &&
                           !FileHandler::isAway(now.getActiveFileName()) && QFileInfo::exists(now.getActiveFileName());
        return giveUp([&] {
            if (waits && !places_.contains(now.getJobId()))
                enter({now});
        });
    }
    IJT ticket = now.isNull() ? wanted : now;
    ticket.setFlowInfo(wanted.getFlowId(), wanted.getFlowName());
    if (ticket.getActiveFileName() != wanted.getActiveFileName())
        ticket.setActiveFileName(wanted.getActiveFileName());
    ticket.setActiveAction(wanted.getActiveAction());
    return std::make_shared<JobRun>(std::move(claim), ticket, [this](const JobRun::End &end) { runEnded(end); });
}

void IJTQueue::runEnded(const JobRun::End &end)
{
    QString type;
    {
        const std::lock_guard lock(mutex_);
        const QString jobId = end.began.getJobId();
        --running_[end.began.getFlowId()];
        if (const auto next = places_.constFind(jobId); next != places_.cend()) {
            type = next->type; // it could not be claimed until now
            elements_[type][next->element].jobs[next->place].notBefore = {};
        } else if (!end.started) {
            enter({end.began}, true);
        } else if (end.result == JobResult::Suspend) {
            enter({end.began, std::chrono::steady_clock::now() + suspendedFor});
        }
    }
    if (end.started && end.result == JobResult::Hold)
        addHeldIJT(end.began, end.isProblem);
    if (!type.isEmpty())
        wake(type);
}

void IJTQueue::offerAgain(const QStringList &elementTypes)
{
    const std::lock_guard lock(mutex_);
    for (auto &[type, elements] : elements_) {
        if (!elementTypes.isEmpty() && !elementTypes.contains(type))
            continue;
        for (auto &entry : elements)
            entry.second.passedOver = false;
        std::erase_if(elements, [](const auto &entry) { return entry.second.jobs.empty(); });
    }
}

QList<HeldJob> IJTQueue::getHeldIJTs(const QString &flowId) const
{
    const std::lock_guard lock(mutex_);
    QList<HeldJob> jobs;
    for (const Held &held : held_)
        if (held.ticket.getFlowId() == flowId)
            jobs << held.job;
    return jobs;
}

int IJTQueue::releaseIJTs(const QString &flowId, const std::function<bool(const HeldJob &)> &mayGoOn)
{
    QList<IJT> released;
    for (const HeldJob &job : getHeldIJTs(flowId)) {
        if (!mayGoOn(job))
            continue;
        const std::lock_guard lock(mutex_);
        const auto held = held_.constFind(job.jobId);
        if (held == held_.cend())
            continue;
        released << held->ticket;
        released.last().setHold(false);
        held_.erase(held);
    }
    addIJTs(released);
    return int(released.size());
}

bool IJTQueue::containsActiveIJTs(const QString &flowId) const
{
    const std::lock_guard lock(mutex_);
    return running_.value(flowId) > 0;
}

int IJTQueue::numberActiveIJTs() const
{
    const std::lock_guard lock(mutex_);
    int number = 0;
    for (const int runs : running_)
        number += runs;
    return number;
}

bool IJTQueue::isEmpty() const
{
    const std::lock_guard lock(mutex_);
    return places_.isEmpty() && std::all_of(running_.begin(), running_.end(), [](int runs) { return runs == 0; });
}

void IJTQueue::setWakeUp(std::function<void(const QString &)> wakeUp)
{
    const std::lock_guard lock(mutex_);
    wakeUp_ = std::move(wakeUp);
}

void IJTQueue::wake(const QString &type) const
{
    std::function<void(const QString &)> wakeUp;
    {
        const std::lock_guard lock(mutex_);
        wakeUp = wakeUp_;
    }
    if (wakeUp)
        wakeUp(type);
}

} // namespace ZECore
