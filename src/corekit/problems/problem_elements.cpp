/*
 * Keeps two lists of elements in trouble, one of elements whose jobs are held in a queue and one
 * of elements that look at a server, and decides when each is tried again. Entries come in through
 * addProblemObject() and leave when their interval has passed, when a user asks by id, or when
 * their flow is reset. A retry takes the entry out under the lock and acts after the lock is
 * released: one manager releases held jobs, the other has the element check its server. Work that
 * fails again is added anew, with a new time. Each manager has its own timer and mutex, and
 * finalize() stops the timer before it clears the pointer that retries go through.
 */
#include "corekit/problems/alert_manager.h"
#include "corekit/problems/problem_managers.h"

#include <QStringList>

#include <cstdlib>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

const QString mailKind = u"Mail"_s;

// Builds the id by which a user's request names an element: kind "Process", flow "F1" and element
// "E2" give "Process_F1_E2".
QString problemId(const QString &kind, const QString &flowId, const QString &elementId)
{
    return kind + u'_' + flowId + u'_' + elementId;
}

// A time far ahead was noted before the clock was set back. Its jobs must not wait until the clock is there again.
bool isDue(const QDateTime &time, int minutes)
{
    // With 5 minutes, 299 seconds are too few and 300 are due; a time one hour ahead is due as
    // well, because only the distance counts. An interval of 0 is never due. The product is
    // computed in 64 bits, so that a large interval can't overflow.
    return minutes > 0 && std::abs(time.secsTo(QDateTime::currentDateTime())) >= 60 * qint64(minutes);
}

// Takes out what is due and gives it back to be worked on without a lock.
template<class Info, class Due>
QList<Info> takeDue(QList<Info> &objects, const Due &due)
{
    QList<Info> taken;
    objects.removeIf([&](const Info &object) {
        if (!due(object))
            return false;
        // Copying and removing happen in one pass under the caller's lock, so two retries at the
        // same time can't both get the same entry.
        taken << object;
        return true;
    });
    return taken;
}

} // namespace

ProblemProcessManager &ProblemProcessManager::instance()
{
    // Never deleted, so a thread that still runs at exit doesn't meet a destroyed object.
    static ProblemProcessManager *manager = new ProblemProcessManager;
    return *manager;
}

void ProblemProcessManager::finalize()
{
    // The timer has to end first: a retryDue() that still ran could otherwise go on using the
    // queue after it was taken away.
    instance().m_retry.stopAndWait();
    instance().setQueue(nullptr);
}

// The timer runs from the start: when there is a problem, the system may have no thread to spare.
ProblemProcessManager::ProblemProcessManager() : m_retry(std::chrono::seconds(20), [this](std::stop_token) { retryDue(); })
{
    m_retry.start();
}

void ProblemProcessManager::setQueue(IJTQueue *queue)
{
    const std::lock_guard lock(m_mutex);
    m_queue = queue;
}

void ProblemProcessManager::setRetryIntervals(int folder, int process, int ftp, int mail)
{
    // Whether an entry is due is computed anew at each look, so new intervals also hold for
    // problems that are already in the list.
    const std::lock_guard lock(m_mutex);
    m_folderMinutes = folder;
    m_processMinutes = process;
    m_ftpMinutes = ftp;
    m_mailMinutes = mail;
}

// The retry comes one interval after the first failure, however many jobs fail in the meantime.
void ProblemProcessManager::addProblemObject(const ProblemProcessInfo &info)
{
    ProblemProcessInfo problem = info;
    if (!problem.time.isValid())
        problem.time = QDateTime::currentDateTime();
    const std::lock_guard lock(m_mutex);
    // One entry stands for the whole element. With folder interval 5 and process interval 0, a
    // folder failure at 10:00 and a process failure at 10:02 leave one entry with the new message,
    // the time 10:00 and the kind Folder, due at 10:05.
    const auto known = std::ranges::find_if(
        m_objects, [&](const ProblemProcessInfo &old) { return old.flowId == info.flowId && old.elementId == info.elementId; });
    if (known != m_objects.end()) {
        problem.time = known->time;
        // A retry frees all jobs of the element. Those that need no user for it must not wait for one because of this problem.
        if (intervalFor(problem) == 0)
            problem.kind = known->kind;
        // Erasing makes the iterator invalid, so time and kind must have been taken from the old
        // entry before.
        m_objects.erase(known);
    } else if (info.kind == ProblemKind::Process) {
        // Told only when the element has no entry yet. A retry takes the entry out, so a failure
        // after it is told again.
        AlertManager::instance().setProblemProcess(info.module, info.logMessage.flow, info.message);
    }
    m_objects << problem;
    m_retry.wake();
}

void ProblemProcessManager::resetFlow(const QString &flowId)
{
    const std::lock_guard lock(m_mutex);
    m_objects.removeIf([&](const ProblemProcessInfo &object) { return object.flowId == flowId; });
}

// Reads the minutes without locking, so the caller must hold m_mutex. Kinds other than Folder and
// Process are told apart by the module's name.
int ProblemProcessManager::intervalFor(const ProblemProcessInfo &info) const
{
    switch (info.kind) {
    case ProblemKind::Folder:
        return m_folderMinutes;
    case ProblemKind::Process:
        return m_processMinutes;
    default:
        return info.module.startsWith(mailKind) ? m_mailMinutes : m_ftpMinutes;
    }
}

void ProblemProcessManager::retryDue()
{
    QList<ProblemProcessInfo> due;
    {
        // The lock must end before the loop, because release() takes m_mutex itself.
        const std::lock_guard lock(m_mutex);
        due = takeDue(m_objects, [this](const ProblemProcessInfo &object) { return isDue(object.time, intervalFor(object)); });
    }
    for (const ProblemProcessInfo &object : std::as_const(due))
        release(object);
}

void ProblemProcessManager::release(const ProblemProcessInfo &info)
{
    IJTQueue *queue;
    {
        const std::lock_guard lock(m_mutex);
        queue = m_queue;
    }
    // Lets go only of jobs held because of a problem in this element; other held jobs of the flow
    // stay where they are.
    if (queue)
        queue->releaseIJTs(info.flowId, [&](const HeldJob &job) { return job.isProblem && job.elementId == info.elementId; });
}

bool ProblemProcessManager::retryProcess(const QString &id)
{
    QList<ProblemProcessInfo> wanted;
    {
        const std::lock_guard lock(m_mutex);
        // Ignores the interval, so this also works where automatic retry is off. The id may begin
        // with either word, but must otherwise match exactly.
        wanted = takeDue(m_objects, [&](const ProblemProcessInfo &object) {
            return id == problemId(u"Process"_s, object.flowId, object.elementId) ||
                   id == problemId(u"Transfer"_s, object.flowId, object.elementId);
        });
    }
    for (const ProblemProcessInfo &object : std::as_const(wanted))
        release(object);
    // True tells that an entry was found, not that a job was released.
    return !wanted.isEmpty();
}

QList<ProblemProcessInfo> ProblemProcessManager::getProblemObjects() const
{
    const std::lock_guard lock(m_mutex);
    return m_objects;
}

ProblemTransferManager &ProblemTransferManager::instance()
{
    static ProblemTransferManager *manager = new ProblemTransferManager;
    return *manager;
}

void ProblemTransferManager::finalize()
{
    instance().m_retry.stopAndWait();
    instance().setFtpMailManager(nullptr);
}

ProblemTransferManager::ProblemTransferManager() : m_retry(std::chrono::seconds(20), [this](std::stop_token) { retryDue(); })
{
    m_retry.start();
}

void ProblemTransferManager::setFtpMailManager(IFtpMailManager *manager)
{
    const std::lock_guard lock(m_mutex);
    m_manager = manager;
}

void ProblemTransferManager::setRetryIntervals(int ftp, int mail)
{
    const std::lock_guard lock(m_mutex);
    m_ftpMinutes = ftp;
    m_mailMinutes = mail;
}

void ProblemTransferManager::addProblemObject(const QString &flowId, const QString &elementType, const QString &elementId,
                                              const QString &module, const ProblemTransferJobInfo &job)
{
    const std::lock_guard lock(m_mutex);
    m_retry.wake();
    // Here an entry has a list of jobs, one for each path. A file that fails again replaces its
    // old job, and the entry keeps the time of its first failure: with files failing at 10:00 and
    // 10:03 and an interval of 5, the element is due at 10:05.
    for (ProblemTransferInfo &object : m_objects) {
        if (object.flowId != flowId || object.elementId != elementId)
            continue;
        object.jobs.removeIf([&](const ProblemTransferJobInfo &old) { return old.jobPath == job.jobPath; });
        object.jobs << job;
        return;
    }
    m_objects << ProblemTransferInfo{flowId, elementType, elementId, QDateTime::currentDateTime(), module, {job}};
}

void ProblemTransferManager::removeProblemObject(const QString &flowId, const QString &elementId, const QString &jobPath)
{
    const std::lock_guard lock(m_mutex);
    for (ProblemTransferInfo &object : m_objects) {
        if (object.flowId == flowId && object.elementId == elementId)
            object.jobs.removeIf([&](const ProblemTransferJobInfo &job) { return job.jobPath == jobPath; });
    }
    // An entry without jobs would still come due and cause a needless check.
    m_objects.removeIf([](const ProblemTransferInfo &object) { return object.jobs.isEmpty(); });
}

void ProblemTransferManager::resetFlow(const QString &flowId)
{
    const std::lock_guard lock(m_mutex);
    m_objects.removeIf([&](const ProblemTransferInfo &object) { return object.flowId == flowId; });
}

void ProblemTransferManager::retryDue()
{
    QList<ProblemTransferInfo> due;
    {
        const std::lock_guard lock(m_mutex);
        // The whole entry goes, with all its jobs, since one check serves the element. The type of
        // the element, not its module, chooses the interval here.
        due = takeDue(m_objects, [this](const ProblemTransferInfo &object) {
            return isDue(object.time, object.elementType.startsWith(mailKind) ? m_mailMinutes : m_ftpMinutes);
        });
    }
    for (const ProblemTransferInfo &object : std::as_const(due))
        check(object);
}

void ProblemTransferManager::check(const ProblemTransferInfo &info)
{
    IFtpMailManager *manager;
    {
        const std::lock_guard lock(m_mutex);
        manager = m_manager;
    }
    if (!manager)
        return;
    if (info.elementType.startsWith(mailKind))
        manager->checkMailNow(info.flowId, info.elementId);
    else
        manager->checkFtpNow(info.flowId, info.elementId);
}

// A receiver has a problem for each file. Whoever retries several of them names each, and none may be unknown by then.
bool ProblemTransferManager::retryTransferOnDemand(const QString &id)
{
    QList<ProblemTransferInfo> wanted;
    {
        const std::lock_guard lock(m_mutex);
        for (ProblemTransferInfo &object : m_objects) {
            const QString element = problemId(u"Transfer"_s, object.flowId, object.elementId);
            const auto isNamed = [&](const ProblemTransferJobInfo &job) {
                // "Transfer_F1_E2" takes all jobs of the element, "Transfer_F1_E2_a.txt" only the
                // one with the path "a.txt". The others stay listed, with the entry's old time.
                return id == element || id == element + u'_' + job.jobPath;
            };
            // The copy is made once for each element, however many jobs matched. It holds only the
            // jobs that are left, which doesn't matter, as check() reads just the flow, the
            // element and its type.
            if (object.jobs.removeIf(isNamed) > 0)
                wanted << object;
        }
        m_objects.removeIf([](const ProblemTransferInfo &object) { return object.jobs.isEmpty(); });
    }
    for (const ProblemTransferInfo &object : std::as_const(wanted))
        check(object);
    return !wanted.isEmpty();
}

QList<ProblemTransferInfo> ProblemTransferManager::getProblemObjects() const
{
    // The copy is made under the lock, so the caller can go through it while other threads change
    // the list.
    const std::lock_guard lock(m_mutex);
    return m_objects;
}

} // namespace ZECore
