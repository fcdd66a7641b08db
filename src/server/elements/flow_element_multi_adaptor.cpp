/*
 * Spreads the jobs of one element over the several instances that its library supplies. The
 * multi-adaptor is itself the first instance and owns the others in m_further, while m_free lists
 * the idle ones under m_poolMutex. A job takes an instance from the front and a lease puts it back
 * there. Timer ticks withdraw the first instance from the list, questions only borrow an idle one,
 * and aborting and finalizing reach all instances, idle or not.
 */
#include "corekit/element/held_job.h"
#include "server/elements/flow_element_adaptor.h"
#include "supportkit/element/brandex_plugin.h"

using namespace ZECore;

// Such a library hands profiles and templates to an outside application, which would take them for missing.
static std::optional<JobResult> holdWhileFilesAreAway(JobRun &run)
{
    const FlowObject element = run.element();
    for (const FlowObjectField &field : element.getFields()) {
        // Only a field that passes all three tests can hold the job back. The first one whose file
        // is away settles the result, and later fields are not looked at.
        const bool namesFile = field.isOpaque() && !field.isDynamic() && element.applies(field);
        if (const auto held = namesFile ? holdWhileAway(run, field.getValue()) : std::nullopt)
            return held;
    }
    return std::nullopt;
}

// The element list must not be empty, because the base class is built from its first entry. With
// four elements, the base takes one, m_further gets three, and m_free starts with four.
FlowElementMultiAdaptor::FlowElementMultiAdaptor(IBrandexPlugin &library, const OstrelSettings &settings)
    : FlowElementAdaptor(library.elementList().first(), settings), m_free{this}
{
    for (const auto &instance : library.elementList().mid(1)) {
        m_further.push_back(std::make_unique<FlowElementAdaptor>(instance, settings));
        m_free.push_back(m_further.back().get());
    }
}

void FlowElementMultiAdaptor::setResourceFolderOfAll(const QString &folder)
{
    setResourceFolder(folder);
    for (const auto &adaptor : m_further)
        adaptor->setResourceFolder(folder);
}

// An element that doesn't allow concurrent runs reports 1, however many instances the pool holds.
int FlowElementMultiAdaptor::instances() const
{
    return element().allowsConcurrentRun() ? int(m_further.size()) + 1 : 1;
}

// Null when a call that the dispatcher has given up on still has the last one.
FlowElementAdaptor *FlowElementMultiAdaptor::takeInstance()
{
    const std::lock_guard lock(m_poolMutex);
    if (m_free.empty())
        return nullptr;
    FlowElementAdaptor *const instance = m_free.front();
    m_free.pop_front();
    return instance;
}

// Returns to the front, so the instance used last is the next one taken. From A, B, C two jobs
// take A and B; if A comes back before B, the list reads B, A, C.
void FlowElementMultiAdaptor::giveBack(FlowElementAdaptor *instance)
{
    const std::lock_guard lock(m_poolMutex);
    m_free.push_front(instance);
}

JobResult FlowElementMultiAdaptor::executeJobImpl(JobRun &run)
{
    // Checked before an instance is taken, so that a job waiting for its files keeps none from
    // other jobs.
    if (const auto held = holdWhileFilesAreAway(run))
        return *held;
    FlowElementAdaptor *const instance = takeInstance();
    if (!instance)
        return JobResult::Suspend;
    // Gives the instance back on every way out of the method, also when runJob() throws.
    const Lease taken([=, this] { giveBack(instance); });
    return instance->runJob(run);
}

// The first instance runs every tick, because it may keep something from one to the next.
bool FlowElementMultiAdaptor::runTimerFired(FlowPtr flow, const QString &elementId, Lease use)
{
    // Stays empty when a job has the first instance, so the tick doesn't give back what it hasn't
    // taken. It is declared outside the block because giveBack() locks the same mutex, which must
    // be free by then.
    Lease taken;
    {
        const std::lock_guard lock(m_poolMutex);
        if (m_free.remove(this) > 0)
            taken = Lease([this] { giveBack(this); });
    }
    return FlowElementAdaptor::runTimerFired(std::move(flow), elementId, std::move(use));
}

// When all are busy, the question waits for the first.
FlowElementAdaptor &FlowElementMultiAdaptor::instanceForQuestions()
{
    const std::lock_guard lock(m_poolMutex);
    return m_free.empty() ? *this : *m_free.front();
}

QStringList FlowElementMultiAdaptor::getElementData(const Flow &flow, const QString &elementId, const QString &connectionId,
                                                    const QString &tag, const QString &info)
{
    // The qualified name bypasses virtual dispatch. The chosen instance may be this object, and a
    // virtual call would then come back here without end.
    return instanceForQuestions().FlowElementAdaptor::getElementData(flow, elementId, connectionId, tag, info);
}

bool FlowElementMultiAdaptor::isPropertyValid(const Flow &flow, const QString &elementId, const QString &connectionId,
                                              const QString &tag, const QString &value)
{
    return instanceForQuestions().FlowElementAdaptor::isPropertyValid(flow, elementId, connectionId, tag, value);
}

bool FlowElementMultiAdaptor::abortWork(const QString &jobPath)
{
    bool isAborted = FlowElementAdaptor::abortWork(jobPath);
    // The call stands before `||` so that it is made even after another instance has reported
    // success; the other way round, the remaining ones would be skipped.
    for (const auto &adaptor : m_further)
        isAborted = adaptor->abortWork(jobPath) || isAborted;
    return isAborted;
}

void FlowElementMultiAdaptor::finalize()
{
    FlowElementAdaptor::finalize();
    for (const auto &adaptor : m_further)
        adaptor->finalize();
}
