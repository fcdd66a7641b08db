#include "server/elements/flow_element_adaptor.h"
#include "supportkit/element/brandex_plugin.h"

using namespace ZECore;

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

Lease FlowElementMultiAdaptor::acquirePlugin(const QString &flowId, const QString &elementId, const IJT *ticket)
{
    const QString jobId = ticket ? ticket->getJobId() : QString();
    const std::lock_guard lock(m_poolMutex);
    if (m_busy.contains(jobId) || (!m_busy.empty() && !m_busy.begin()->second->element().allowsConcurrentRun()))
        return {};
    for (auto place = m_free.begin(); place != m_free.end(); ++place) {
        FlowElementAdaptor *const adaptor = *place;
        auto use = std::make_shared<Lease>(adaptor->FlowElementAdaptor::acquirePlugin(flowId, elementId, ticket));
        if (!*use)
            continue;
        m_free.erase(place);
        m_busy.emplace(jobId, adaptor);
        return Lease([this, jobId, adaptor, use] {
            use->release();
            const std::lock_guard lock(m_poolMutex);
            m_busy.erase(jobId);
            m_free.push_front(adaptor);
        });
    }
    return {};
}

JobResult FlowElementMultiAdaptor::executeJobImpl(JobRun &run)
{
    FlowElementAdaptor *adaptor = nullptr;
    {
        const std::lock_guard lock(m_poolMutex);
        adaptor = m_busy.at(run.ticket().getJobId());
    }
    return adaptor->runJob(run);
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
