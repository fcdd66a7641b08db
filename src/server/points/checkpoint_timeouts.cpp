/*
 * Decides what a time-out does to the jobs that wait at the checkpoints of a flow. Both entry
 * functions pick the checkpoints that have a time-out, let Checkpoint scan for waiting tickets and
 * compare each entry time. sendOverdueJobs restarts the wait, fires the job or leaves it alone,
 * while restartTimeOuts only restarts waits. Nothing is remembered here between passes: the entry
 * time lives in the ticket, and a job is changed only through its claim.
 */
#include "server/points/checkpoint_timeouts.h"

#include "corekit/base/clock_watch.h"
#include "corekit/base/time_text.h"
#include "corekit/metadata/metadata_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "server/points/checkpoint.h"

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

// Entered at 10:00 with a delay of 90 minutes, a job is overdue from 11:30 on. Days are calendar
// days that keep the local time of day, so one of them may last 23 or 25 hours where the clocks
// change.
bool hasTimedOut(const FlowObject &element, const QDateTime &entered, const QDateTime &now)
{
    const qint64 delay = element.getFieldAsInt(XMLKey::TIMEOUTDELAY);
    const QString unit = element.getFieldAsString(XMLKey::UNIT);
    if (unit == XMLValues::MINUTES)
        return now >= entered.addDuration(std::chrono::minutes(delay));
    if (unit == XMLValues::HOURS)
        return now >= entered.addDuration(std::chrono::hours(delay));
    return unit == XMLValues::DAYS && now >= entered.addDays(delay);
}

void restartWaitingTime(const Checkpoint &checkpoint, const QString &jobId)
{
    JobClaim claim = checkpoint.claimJob(jobId);
    if (!claim)
        return;
    IJT ticket = claim.ticket();
    ticket.setCheckpointEnterTime();
    if (!claim.save(ticket))
        log_assert(u"Job ticket can't be saved: "_s + jobId, "sendOverdueJobs");
}

bool hasTimeOut(const FlowObject &checkpoint)
{
    // A delay of 0 switches the time-out off. Otherwise each job would be overdue in the pass that
    // first sees it.
    return checkpoint.getFieldAsBool(XMLKey::FAILJOBSAFTERTIMEOUT) && checkpoint.getFieldAsInt(XMLKey::TIMEOUTDELAY) != 0;
}

CheckpointDecision timeOutDecision(const Checkpoint &checkpoint, const FlowObject &element, const IJT &ticket)
{
    CheckpointDecision decision;
    // The element stores a name, but a decision needs ids. If two connections bear the name, both
    // ids go in. The test for an empty name keeps an unset field from matching a nameless
    // connection.
    const QString failConnection = element.getFieldAsString(XMLKey::FAILCONNECTION);
    for (const CheckpointConnection &connection : checkpoint.getConnections())
        if (!failConnection.isEmpty() && connection.name == failConnection)
            decision.connectionIds << connection.id;
    if (checkpoint.requiresMetadata())
        decision.metadata = MetadataManager::getMetadataToFill(element, ticket);
    return decision;
}

// A job that can't be sent has been logged, and is tried again in the next pass.
void sendOverdueJobsOf(const FlowObject &element, IJTQueue &queue, const std::stop_token &stop, const QDateTime &now)
{
    const std::optional<Checkpoint> checkpoint = Checkpoint::of(element);
    if (!checkpoint)
        return;
    for (const IJT &ticket : checkpoint->scanForJobs()) {
        // Asked between two jobs, so that a stop doesn't cut off one that is being sent.
        if (stop.stop_requested())
            return;
        const QDateTime entered = fromTicketTime(ticket.getCheckpointEnterTime());
        // A time to come was noted before the clock was set back.
        if (!entered.isValid() || entered > now || isFromUnsetClock(entered)) {
            restartWaitingTime(*checkpoint, ticket.getJobId());
        } else if (hasTimedOut(element, entered, now)) {
            const CheckpointDecision decision = timeOutDecision(*checkpoint, element, ticket);
            (void)checkpoint->fireJob(checkpoint->claimJob(ticket.getJobId()), decision, queue);
        }
    }
}

} // namespace

void sendOverdueJobs(const Flow &flow, IJTQueue &queue, std::stop_token stop, const QDateTime &now)
{
    for (const FlowObject &element : flow.getFlowObjects(ElementType::Checkpoint))
        if (hasTimeOut(element))
            sendOverdueJobsOf(element, queue, stop, now);
}

void restartTimeOuts(const Flow &flow, const QDateTime &since)
{
    for (const FlowObject &element : flow.getFlowObjects(ElementType::Checkpoint)) {
        const std::optional<Checkpoint> checkpoint = hasTimeOut(element) ? Checkpoint::of(element) : std::nullopt;
        for (const IJT &ticket : checkpoint ? checkpoint->scanForJobs() : QList<IJT>()) {
            if (fromTicketTime(ticket.getCheckpointEnterTime()) >= since)
                restartWaitingTime(*checkpoint, ticket.getJobId());
        }
    }
}
