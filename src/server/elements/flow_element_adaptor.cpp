#include "server/elements/flow_element_adaptor.h"

#include "corekit/flow/flow_manager.h"
#include "corekit/log/log_manager.h"
#include "scripthost/base_entries_manager.h"
#include "server/elements/dynamic_properties.h"
#include "server/elements/scripted_flow_element.h"
#include "server/settings/ostrel_settings.h"
#include "supportkit/element/framework_constants.h"
#include "supportkit/objects/connection.h"
#include "supportkit/objects/job.h"
#include "supportkit/objects/tidewell.h"

using namespace ZECore;

namespace {

constexpr int secondsForQuestions = 60;

ExecutionMode modeOf(const QString &text)
{
    if (text == u"Concurrent")
        return ExecutionMode::Concurrent;
    if (text == u"Persistent")
        return ExecutionMode::Persistent;
    return ExecutionMode::Serialized;
}

FlowObject elementOf(const QString &flowId, const QString &elementId)
{
    const FlowPtr flow = IFlowManager::instance() ? IFlowManager::instance()->getFlow(flowId) : nullptr;
    return flow ? flow->getFlowObject(elementId) : FlowObject();
}

void reportAbortedTick(const BaseFrameworkEnvironment &tick, const QString &name)
{
    if (tick.call().timeout->isTimeOver())
        tick.log().log(LogType::Debug, "timerFired thread for %1 is about to be terminated because of timeout", name);
    tick.log().log(LogType::Error, "timerFired thread for %1 has been terminated", name);
}

} // namespace

// A call of an entry point, as long as it runs: even when its job has been taken away from it.
class FlowElementAdaptor::Running
{
public:
    Running(FlowElementAdaptor &adaptor, const QString &jobId, const Call &call) : m_adaptor(adaptor), m_jobId(jobId)
    {
        ++adaptor.m_calls;
        const std::lock_guard lock(adaptor.m_mutex);
        adaptor.m_running.insert(jobId, call);
    }
    ~Running()
    {
        {
            const std::lock_guard lock(m_adaptor.m_mutex);
            m_adaptor.m_running.remove(m_jobId);
        }
        --m_adaptor.m_calls;
    }
    Q_DISABLE_COPY(Running)

private:
    FlowElementAdaptor &m_adaptor;
    const QString m_jobId;
};

FlowElementAdaptor::FlowElementAdaptor(std::shared_ptr<FlowElementInterface> element, const OstrelSettings &settings)
    : m_element(std::move(element)), m_settings(settings),
      m_declaration(ScriptPackageDeclaration::fromXml(m_element->getFlowElementDeclaration())),
      m_mode(modeOf(m_declaration.getExecutionMode()))
{
    isThirdParty = m_declaration.isThirdParty();
    if (isPersistent())
        m_thread = std::make_unique<ElementThread>(m_element);
}

FlowElementAdaptor::~FlowElementAdaptor() = default;

// Who may use the element

void FlowElementAdaptor::Use::begin(bool isJob)
{
    if (isJob)
        ++jobs;
    else
        byTimer = true;
}

void FlowElementAdaptor::Use::end(bool isJob)
{
    if (isJob)
        --jobs;
    else
        byTimer = false;
}

Lease FlowElementAdaptor::acquirePlugin()
{
    if (m_mode == ExecutionMode::Concurrent)
        return Lease([] {});
    // A call that the dispatcher has given up on may still be running.
    if (m_calls > 0)
        return {};
    return IDawnlitPlugin::acquirePlugin();
}

Lease FlowElementAdaptor::acquirePlugin(const QString &flowId, const QString &elementId, const IJT *ticket)
{
    const std::pair key(flowId, elementId);
    const bool isJob = ticket != nullptr;
    {
        const std::lock_guard lock(m_mutex);
        Use &use = m_uses[key];
        if (!mayUse(use, flowId, elementId, ticket))
            return {};
        use.begin(isJob);
    }
    auto plugin = std::make_shared<Lease>(acquirePlugin());
    if (!*plugin) {
        const std::lock_guard lock(m_mutex);
        m_uses[key].end(isJob);
        return {};
    }
    return Lease([this, key, plugin, isJob] {
        endUse(key, isJob);
        plugin->release();
    });
}

bool FlowElementAdaptor::mayUse(const Use &use, const QString &flowId, const QString &elementId, const IJT *ticket) const
{
    if (use.byTimer || (!ticket && use.jobs > 0))
        return false;
    if (!ticket)
        return true;
    if (use.idleUntil.isValid() && use.idleUntil >= QDateTime::currentDateTime())
        return false;
    if (m_mode != ExecutionMode::Concurrent)
        return true;
    const QString own = elementOf(flowId, elementId).getFieldAsString("NumberOfSlots");
    const int most = own.isEmpty() || own == u"Default" ? m_settings.values()->slotsPerElement : own.toInt();
    return most <= 0 || use.jobs < most;
}

void FlowElementAdaptor::endUse(const std::pair<QString, QString> &key, bool isJob)
{
    const int idle = isJob ? elementOf(key.first, key.second).getFieldAsInt("IdleAfterJob") : 0;
    const std::lock_guard lock(m_mutex);
    Use &use = m_uses[key];
    use.end(isJob);
    if (idle > 0)
        use.idleUntil = QDateTime::currentDateTime().addSecs(idle);
}

// Calls

FlowElementAdaptor::Call FlowElementAdaptor::newCall(FrameworkRunMode mode, std::shared_ptr<ILogInterface> log,
                                                     std::shared_ptr<JobRun> run, int seconds) const
{
    const auto values = m_settings.values();
    FrameworkCall call;
    call.elementName = getShortName();
    call.mode = mode;
    call.server = {m_resourceFolder, getApplicationPath(), values->root};
    call.preferences = m_settings.globalUserPreferences();
    call.log = std::move(log);
    call.run = std::move(run);
    call.timeout = std::make_shared<TimeoutController>();
    call.timeout->initTimeOut(seconds > 0 ? seconds : 60 * values->abortProcessesMinutes);
    return std::make_shared<BaseFrameworkEnvironment>(std::move(call));
}

ElementThread::Result FlowElementAdaptor::process(const Call &call, const std::function<void()> &work)
{
    if (isPersistent())
        return m_thread->process(call, work);
    work();
    return ElementThread::Result::Done;
}

void FlowElementAdaptor::ask(const Call &call, const std::function<void()> &question)
{
    if (isPersistent())
        m_thread->ask(call, question);
    else
        question();
}

JobResult FlowElementAdaptor::runJob(JobRun &run)
{
    if (run.element().isNull()) {
        run.log().log(LogType::Error, "Flow object is invalid", LogWeight::Decisive);
        return JobResult::Discard;
    }
    const QString jobId = run.ticket().getJobId();
    ScriptCrashRecord &crashes = ScriptEntriesManager::crashRecord();
    if (crashes.takeVerdict(jobId)) {
        run.log().log(LogType::Error, "The server ended unexpectedly each time this job was in the script of element '%1'",
                      run.element().getName(), LogWeight::Decisive);
        return JobResult::Discard;
    }
    const Call call = newCall(FrameworkRunMode::Processing, run.log().shared_from_this(), run.shared_from_this());
    const Running running(*this, jobId, call);
    const ScriptCrashRecord::Call recorded(crashes, jobId, call->stopToken());
    // This result stands when the run is aborted while it waits for the element's thread.
    JobResult result = JobResult::Suspend;
    const auto done = process(call, [&] {
        const auto ticket = std::make_shared<IJT>(run.ticket());
        Tidewell s(run.flow().shared_from_this(), run.elementId(), call, ticket);
        Job job(ticket, call);
        if (checkDynamicProperties(*m_element, s, job))
            m_element->jobArrived(s, job);
        result = BaseEntriesManager::instance()->finishEntryPoint(*call);
    });
    if (done != ElementThread::Result::NotInitialized)
        return result;
    run.log().log(LogType::Error, "Can't initialize processing", LogWeight::Decisive);
    return JobResult::Discard;
}

bool FlowElementAdaptor::runTimerFired(FlowPtr flow, const QString &elementId)
{
    const auto log = LogManager::instance().createLogInterface(
        getShortName(), flow->getFlowName(), flow->getFlowObject(elementId).getName(), flow->getId(), elementId);
    const QString key = "timer-" + flow->getId() + '-' + elementId;
    ScriptCrashRecord &crashes = ScriptEntriesManager::crashRecord();
    if (crashes.takeVerdict(key)) {
        log->log(LogType::Error,
                 "The server ended unexpectedly each time timerFired of %1 ran; the timer rests until the flow is started again",
                 getFullName());
        return false;
    }
    const Call call = newCall(FrameworkRunMode::Processing, log);
    const Running running(*this, key, call);
    const ScriptCrashRecord::Call recorded(crashes, key, call->stopToken());
    const auto done = process(call, [&] {
        Tidewell s(flow, elementId, call, nullptr);
        log->log(LogType::Started, "Started timerFired entry point");
        m_element->timerFired(s);
        BaseEntriesManager::instance()->finishEntryPoint(*call);
        log->log(LogType::Finished, "Finished timerFired entry point");
    });
    if (call->isAborting())
        reportAbortedTick(*call, getFullName());
    else if (done == ElementThread::Result::NotInitialized)
        log->log(LogType::Error, "Can't initialize processing");
    return true;
}

bool FlowElementAdaptor::abortWork(const QString &jobPath)
{
    Call call;
    {
        const std::lock_guard lock(m_mutex);
        call = m_running.value(JobName::getPrefix(jobPath.section('/', -1))).lock();
    }
    if (!call)
        return false;
    call->setAborting();
    Environment environment(call);
    m_element->abort(&environment);
    return true;
}

void FlowElementAdaptor::finalize()
{
    m_search = {};
    if (isPersistent())
        m_thread->finalize(newCall(FrameworkRunMode::Processing, nullptr, nullptr, secondsForQuestions));
}

// Questions of the designer

QStringList FlowElementAdaptor::getElementData(const Flow &flow, const QString &elementId, const QString &connectionId,
                                               const QString &tag, const QString &)
{
    const FlowObject connection = flow.getFlowObject(connectionId);
    const bool isForConnection =
        !connectionId.isEmpty() && m_element->hasEntryPoint(FrameworkConstants::GETLIBRARYFORCONNECTIONPROPERTY);
    if ((isForConnection && connection.isNull()) ||
        (!isForConnection && !m_element->hasEntryPoint(FrameworkConstants::GETLIBRARYFORPROPERTY)))
        return {};
    const Call call = newCall(FrameworkRunMode::Check, nullptr, nullptr, secondsForQuestions);
    QStringList values;
    ask(call, [&] {
        Tidewell s(flow.shared_from_this(), elementId, call, nullptr);
        if (isForConnection) {
            Connection object(connection, s);
            values = m_element->getLibraryForConnectionProperty(s, object, tag);
        } else {
            values = m_element->getLibraryForProperty(s, tag);
        }
        BaseEntriesManager::instance()->finishEntryPoint(*call);
    });
    return values;
}

bool FlowElementAdaptor::isPropertyValid(const Flow &flow, const QString &elementId, const QString &connectionId,
                                         const QString &tag, const QString &value)
{
    const bool isForConnection = !connectionId.isEmpty();
    if (!m_element->hasEntryPoint(isForConnection ? FrameworkConstants::ISCONNECTIONPROPERTYVALID
                                                  : FrameworkConstants::ISPROPERTYVALID))
        return false;
    const Call call = newCall(FrameworkRunMode::Check, nullptr, nullptr, secondsForQuestions);
    bool isValid = false;
    ask(call, [&] {
        Tidewell s(flow.shared_from_this(), elementId, call, nullptr);
        if (isForConnection) {
            Connection object(flow.getFlowObject(connectionId), s);
            isValid = m_element->isConnectionPropertyValid(s, object, tag, value);
        } else {
            isValid = m_element->isPropertyValid(s, tag, value);
        }
        BaseEntriesManager::instance()->finishEntryPoint(*call);
    });
    return isValid;
}
