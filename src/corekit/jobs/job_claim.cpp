/*
 * Keeps one job claimed for as long as m_jobId is set, and passes that right on by swapping. At
 * the end the job is freed first, and the folders it reached are told afterwards.
 */
#include "corekit/jobs/job_claim.h"

#include "corekit/files/path_text.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/jobs/step_work.h"
#include "corekit/jobs/ticket_store.h"

namespace ZECore {

JobClaim::JobClaim(const QString &jobId, const IJT &ticket) : m_jobId(jobId), m_ticket(ticket) {}

JobClaim::JobClaim(JobClaim &&other) noexcept
{
    *this = std::move(other);
}

JobClaim &JobClaim::operator=(JobClaim &&other) noexcept
{
    if (this != &other) {
        // Ends what this claim held, so the swaps leave the other an empty id and its destructor
        // frees nothing.
        release();
        std::swap(m_jobId, other.m_jobId);
        std::swap(m_ticket, other.m_ticket);
        std::swap(m_reached, other.m_reached);
    }
    return *this;
}

JobClaim::~JobClaim()
{
    release();
}

bool JobClaim::save(const IJT &ticket)
{
    IJT saved = ticket;
    if (ticket.hasLeftFlow())
        StepWork::forgetWhatIsDone(saved);
    if (!*this || !TicketStore::instance().write(saved, TicketStore::Flush::Yes))
        return false;
    // Follows the write, so a failed save leaves ticket() as it was.
    m_ticket = saved;
    return true;
}

void JobClaim::noteMovedTo(const QString &path)
{
    // From another folder its old connection may lead to the wrong customer.
    if (m_ticket.getState() == IJTState::Waiting && folderOf(path) != folderOf(m_ticket.getActiveFileName()))
        m_ticket.setState(IJTState::New);
    m_ticket.setActiveFileName(path);
    StepWork::forgetWhatIsDone(m_ticket);
}

bool JobClaim::removeTicket()
{
    if (!*this)
        return false;
    // The id stays set, so the job remains claimed until giveBack().
    TicketStore::instance().remove(m_jobId);
    m_ticket = IJT();
    return true;
}

void JobClaim::release()
{
    giveBack();
    // Also needed after an earlier giveBack(), which leaves the paths here. The exchange empties
    // the list, so a second release() repeats none.
    FileManager::instance().tellArrivals(std::exchange(m_reached, {}));
}

void JobClaim::giveBack()
{
    if (!*this)
        return;
    m_ticket = IJT();
    TicketStore::instance().release(std::exchange(m_jobId, {}));
}

} // namespace ZECore
