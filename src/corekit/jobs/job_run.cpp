/*
 * Keeps the claim, tickets, leases and deadline of one run together until close(). The dispatcher
 * calls prepare() first, because flow(), element() and log() dereference what it sets. Steps and
 * the leases of keepOpen() go through one gate, and close() has to shut it before it settles
 * anything. Leases, work folder and problem are moved out under m_mutex and dealt with after
 * unlocking.
 */
#include "corekit/jobs/job_run.h"

#include "corekit/jobs/step_gate.h"
#include "env/xml_key.h"

#include <QFile>

#include <sys/stat.h>

using namespace Qt::StringLiterals;
using namespace std::chrono;

namespace ZECore {

// m_claim is initialized first, so m_hasFile asks the member and not the moved-from argument. The
// deadline of one day holds until prepare() sets another.
JobRun::JobRun(JobClaim claim, const IJT &ticket, Ended ended)
    : m_claim(std::move(claim)), m_tickets{ticket}, m_ticket(&m_tickets.front()), m_hasFile(!m_claim.ticket().isNull()),
      m_ended(std::move(ended)), m_deadline(steady_clock::now() + days(1)), m_gate(std::make_shared<StepGate>())
{
}

JobRun::~JobRun()
{
    (void)close(JobResult::Suspend);
}

void JobRun::setTicket(const IJT &ticket)
{
    m_tickets.push_front(ticket);
    // The list never moves its entries, so references to earlier tickets stay valid. The pointer
    // changes only once the new entry is complete.
    m_ticket = &m_tickets.front();
}

IJT JobRun::presentTicket() const
{
    // While this lease lives, close() can't release the claim that is being read.
    const Lease open = keepOpen();
    return open ? m_claim.ticket() : IJT();
}

void JobRun::prepare(FlowPtr flow, std::shared_ptr<ILogInterface> log, seconds timeOut, const QString &tempServerFolder)
{
    m_flow = std::move(flow);
    m_log = std::move(log);
    m_deadline = steady_clock::now() + timeOut;
    m_tempFolder = tempServerFolder;
}

void JobRun::takeBackPreparation()
{
    m_flow.reset();
}

QString JobRun::jobPath() const
{
    return m_hasFile ? ticket().getActiveFileName() : ticket().getActiveAction().getProperty(XMLKey::SOURCEFILENAME);
}

Presence JobRun::presence() const
{
    return m_hasFile ? FileManager::instance().presenceOf(ticket()) : Presence::There;
}

const Flow &JobRun::flow() const
{
    return *m_flow;
}

QString JobRun::elementId() const
{
    return ticket().getActiveAction().elementId();
}

FlowObject JobRun::element() const
{
    return m_flow->getFlowObject(elementId());
}

ILogInterface &JobRun::log() const
{
    return *m_log;
}

QString JobRun::workFolder() const
{
    const std::lock_guard lock(m_mutex);
    if (m_workFolder.isEmpty()) {
        // The path stays when the folder can't be made. An empty one would send the element's files to the root of the machine.
        m_workFolder = FileHandler::getTempFilePath(ticket().getJobId(), m_tempFolder);
        if (m_workFolder.isEmpty())
            m_workFolder = m_tempFolder + u'/' + ticket().getJobId();
        ::mkdir(QFile::encodeName(m_workFolder), 0700);
    }
    return m_workFolder;
}

void JobRun::keep(Lease lease)
{
    const std::lock_guard lock(m_mutex);
    m_leases.push_back(std::move(lease));
}

void JobRun::leaveElement()
{
    m_hasLeftElement = true;
    std::unique_lock lock(m_mutex);
    if (m_leases.empty())
        return;
    // This local outlives the unlock below, so the lease is given back without the mutex.
    const Lease latest = std::move(m_leases.back());
    m_leases.pop_back();
    lock.unlock();
}

void JobRun::giveBackLeases()
{
    std::unique_lock lock(m_mutex);
    std::vector<Lease> leases = std::exchange(m_leases, {});
    lock.unlock();
    // A vector promises no order in which it destroys its entries, so they are popped from the
    // back.
    while (!leases.empty())
        leases.pop_back();
}

void JobRun::setProblem(std::function<void()> tell)
{
    const std::lock_guard lock(m_mutex);
    m_tellProblem = std::move(tell);
}

bool JobRun::hasProblem() const
{
    const std::lock_guard lock(m_mutex);
    return bool(m_tellProblem);
}

Lease JobRun::keepOpen() const
{
    if (!m_gate->enter())
        return {};
    // The lease shares ownership of the gate, so it may outlive the run.
    return Lease([gate = m_gate] { gate->leave(); });
}

bool JobRun::isChangingFiles() const
{
    return m_gate->isInUse();
}

JobStep JobRun::step()
{
    return JobStep(m_claim, ticket(), m_gate);
}

JobStep JobRun::within(JobStep step) const
{
    step.m_gate = m_gate;
    return step;
}

void JobRun::joinStep(JobStep &step, const IJT &ticket)
{
    step.addJob(m_claim, ticket);
}

void JobRun::abort()
{
    m_stop.request_stop();
}

int JobRun::secondsLeft() const
{
    // Fractions are cut off: with 0.4 seconds left this is 0, while isTimeOver() is still false.
    return int(std::max(0s, duration_cast<seconds>(m_deadline - steady_clock::now())).count());
}

bool JobRun::isTimeOver() const
{
    return steady_clock::now() >= m_deadline;
}

bool JobRun::close(JobResult result, const std::function<bool(JobClaim &)> &last)
{
    if (!m_gate->close())
        return false;
    // The gate is shut already, so a failure here only changes the result; the run ends all the
    // same.
    if (last && !last(m_claim))
        result = JobResult::Suspend;
    std::unique_lock lock(m_mutex);
    const QString workFolder = std::exchange(m_workFolder, {});
    const auto tellProblem = std::exchange(m_tellProblem, {});
    lock.unlock();
    // Removed while the claim is still held, since the next run of this job may use the same path.
    if (!workFolder.isEmpty())
        (void)FileHandler::remove(workFolder);
    m_ended(
        {.began = ticket(), .claim = m_claim, .result = result, .started = m_flow != nullptr, .isProblem = bool(tellProblem)});
    m_claim.release();
    giveBackLeases();
    if (tellProblem)
        tellProblem();
    return true;
}

} // namespace ZECore
