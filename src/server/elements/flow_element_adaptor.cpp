/*
 * Turns jobs, timer ticks and questions of the designer into calls of one script element, each
 * with its own log and time limit. The dispatcher first asks needs() what must be free. A job or
 * tick then enters its call in m_running, where abortWork() finds it from another thread, and
 * process() does the work on the caller's thread or, for a persistent element, on m_thread after
 * any initialization that is due. Questions take the shorter way through ask(), without
 * initialization. Within the work, finishEntryPoint() ends the call and yields the result of a
 * job.
 */
#include "server/elements/flow_element_adaptor.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/readable_names.h"
#include "corekit/flow/flow_manager.h"
#include "corekit/log/log_manager.h"
#include "corekit/log/message_text.h"
#include "corekit/problems/alert_manager.h"
#include "corekit/problems/element_problems.h"
#include "corekit/problems/in_hand.h"
#include "corekit/text/name_text.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "scripthost/base_entries_manager.h"
#include "server/elements/dynamic_properties.h"
#include "server/elements/scripted_flow_element.h"
#include "server/settings/ostrel_settings.h"
#include "server/tools/job_needs.h"
#include "supportkit/element/framework_constants.h"
#include "supportkit/environment/call_watch.h"
#include "supportkit/environment/left_files.h"
#include "supportkit/environment/moved_files.h"
#include "supportkit/objects/connection.h"
#include "supportkit/objects/job.h"
#include "supportkit/objects/tidewell.h"

#include <QDir>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

// Limits the questions of the designer and the finalization of a persistent element, which don't
// get the long time allowed for jobs.
constexpr int secondsForQuestions = 60;
constexpr int secondsOfMinute = 60;

QString nameOfUse(const FlowObject &element)
{
    return "element "_L1 + element.getUniqueId();
}

ExecutionMode modeOf(const QString &text)
{
    if (text == XMLValues::CONCURRENT)
        return ExecutionMode::Concurrent;
    if (text == XMLValues::PERSISTENT)
        return ExecutionMode::Persistent;
    // Any other text, an empty one included, gives the mode that runs one call at a time.
    return ExecutionMode::Serialized;
}

// Folders are still there when the server has ended in the middle of a tick.
void keepFilesOfUnfinishedTicks(const QDir &tickFolder, const FlowObject &element, const QString &module, ILogInterface &log)
{
    const LogMessage reason = scriptMessage(LogType::Error, u"The server ended while timerFired was running"_s, {});
    QStringList folders = tickFolder.entryList(QDir::Dirs | QDir::NoDotAndDotDot);
    for (QString &folder : folders)
        folder = tickFolder.filePath(folder);
    const QStringList staying = keepLeftFiles(folders, notedCopied(tickFolder.path()), element, reason, module, log);
    // Folders that keepLeftFiles() reports as staying are left alone, and the next tick of this
    // timer finds them here again.
    for (const QString &folder : std::as_const(folders))
        if (!staying.contains(folder) && !FileHandler::remove(folder))
            log.log(LogType::Warning, u"Can't remove file '%1'"_s, folder);
    (void)FileHandler::remove(tickFolder.path() + copiedList);
}

void reportAbortedTick(const BaseFrameworkEnvironment &tick, const QString &name)
{
    if (tick.call().timeout->isTimeOver())
        tick.log().log(LogType::Debug, u"timerFired thread for %1 is about to be terminated because of timeout"_s, name);
    tick.log().log(LogType::Error, u"timerFired thread for %1 has been terminated"_s, name);
}

// The dashboard names it in the place of a job. So a retry of the element's jobs, which does not touch the timer, leaves it
// there.
const QString tickName = u"timerFired"_s;

// The dashboard shows it until the timer works again, or its flow is stopped. An alert tells it once.
void showTickProblem(const FlowObject &element, const ILogInterface &log)
{
    // Takes the text from the last record of the log, so the caller must log the failure before it
    // calls this, with nothing logged in between.
    const LogMessage problem = log.lastRecord();
    const QString message = fillMessage(problem);
    // The answer tells whether the problem is new: a timer that fails at every tick keeps one
    // entry and doesn't send an alert each time.
    const bool isNew = ElementProblems::instance().add({.flowId = element.getFlow()->getId(),
                                                        .elementId = element.getId(),
                                                        .kind = ProblemKind::Server,
                                                        .module = log.moduleName(),
                                                        .jobPath = tickName,
                                                        .message = message,
                                                        .logMessage = problem});
    if (isNew)
        AlertManager::instance().setProblemProcess(log.moduleName(), element.getFlow()->getFlowName(), message);
}

// Gives the lease back when the handle is released, and some time after the deadline at the latest: a tick that hangs must not
// keep the other elements of its group waiting.
std::shared_ptr<void> limitUse(Lease use, const TimeoutController &timeout)
{
    constexpr int graceSeconds = 30;
    const auto limit = std::make_shared<TimeoutController>();
    // With 600 seconds left for the tick, the lease goes back after 630 at the latest. The grace
    // leaves a tick that is aborted at its deadline some time to return by itself.
    limit->initTimeOut(timeout.getSecondsLeft() + graceSeconds);
    // The lease is shared because the watch needs a function that can be copied, while a lease has
    // one owner. Whichever comes first gives it back: the deadline, or the end of the handle that
    // holds the function.
    return CallWatch::watch([limit, shared = std::make_shared<Lease>(std::move(use))] {
        if (limit->isTimeOver())
            shared->release();
    });
}

} // namespace

// A call of an entry point, as long as it runs: even when its job has been taken away from it.
class FlowElementAdaptor::Running
{
public:
    Running(FlowElementAdaptor &adaptor, const QString &jobId, const Call &call)
        : m_adaptor(adaptor), m_jobId(jobId), m_isCalled(Capacity::instance().take({adaptor.callOf(Need::all)}))
    {
        const std::lock_guard lock(adaptor.m_mutex);
        // The map holds a weak pointer, so an entry alone doesn't keep a call alive.
        adaptor.m_running.insert(jobId, call);
    }
    ~Running()
    {
        // The entry is removed first; m_isCalled is released only afterwards, with the members. By
        // the time the place is free again, abortWork() no longer finds this call.
        const std::lock_guard lock(m_adaptor.m_mutex);
        m_adaptor.m_running.remove(m_jobId);
    }
    Q_DISABLE_COPY(Running)

private:
    FlowElementAdaptor &m_adaptor;
    const QString m_jobId;
    const Lease m_isCalled;
};

// The initializers depend on each other: the declaration is read from m_element, and the mode from
// the declaration. The members must therefore stay declared in this order in the class.
FlowElementAdaptor::FlowElementAdaptor(std::shared_ptr<FlowElementInterface> element, const OstrelSettings &settings)
    : m_element(std::move(element)), m_settings(settings),
      m_declaration(ScriptPackageDeclaration::fromXml(m_element->getFlowElementDeclaration())),
      m_mode(modeOf(m_declaration.getExecutionMode()))
{
    isThirdParty = m_declaration.isThirdParty();
    if (isPersistent())
        m_thread = std::make_unique<ElementThread>(m_element);
}

// The members go in reverse order: m_search is stopped and joined first, then m_thread ends or is
// left behind, and both can still use the members declared before them.
FlowElementAdaptor::~FlowElementAdaptor() = default;

// A call that the dispatcher has given up on keeps its instance of the script until it returns.
Needs FlowElementAdaptor::needs(const FlowObject &element, const IJT *job) const
{
    Needs needs = m_mode == ExecutionMode::Serialized ? IDawnlitPlugin::needs(element, job) : Needs();
    Need use{.name = nameOfUse(element), .places = instances()};
    if (instances() == Need::all) {
        const QString own = element.getFieldAsString(XMLKey::NUMBEROFSLOTS);
        const bool isDefault = own.isEmpty() || own.compare(XMLValues::DEFAULT, Qt::CaseInsensitive) == 0;
        // A value of "3" gives the element 3 places for all jobs together. With the default and a
        // preference of 5, the places stay unlimited and a share of 5 is added for the owner of
        // the job. Zero, or text that is no number, sets no limit.
        const int most = isDefault ? m_settings.values()->slotsPerElement : own.toInt();
        // What the element says itself holds for all its jobs, and what the preferences say, for those of each owner.
        if (most > 0 && !isDefault)
            use.places = most;
        else if (most > 0 && job)
            needs << shareOfOwner(use, most, *job);
    }
    // The timer asks without a job. It takes all places of the element, so a tick waits for the
    // running jobs and holds back the next ones.
    if (!job)
        use.taken = Need::all;
    needs << use;
    // The two needs below limit the calls of the script itself, across all flows, which a
    // concurrent element doesn't require.
    if (instances() == Need::all)
        return needs;
    Need noCall = callOf(instances());
    // Takes nothing itself: Running takes the place under this name when the call begins, and
    // keeps it until the call really returns. The dispatcher's own lease may have ended long
    // before that.
    noCall.taken = 0;
    return needs << Need{"tool "_L1 + getName(), instances()} << noCall;
}

int FlowElementAdaptor::instances() const
{
    return m_mode == ExecutionMode::Concurrent ? Need::all : 1;
}

Need FlowElementAdaptor::callOf(int instances) const
{
    return {.name = "call of "_L1 + getName(), .places = instances};
}

// Calls

std::shared_ptr<ILogInterface> FlowElementAdaptor::createLog(const Flow &flow, const QString &elementId) const
{
    return LogManager::instance().createLogInterface(getShortName(), flow.getFlowName(), flow.getFlowObject(elementId).getName());
}

FlowElementAdaptor::Call FlowElementAdaptor::newCall(FrameworkRunMode mode, std::shared_ptr<ILogInterface> log,
                                                     std::shared_ptr<JobRun> run, int seconds) const
{
    return std::make_shared<BaseFrameworkEnvironment>(describeCall(mode, std::move(log), std::move(run), seconds));
}

FrameworkCall FlowElementAdaptor::describeCall(FrameworkRunMode mode, std::shared_ptr<ILogInterface> log,
                                               std::shared_ptr<JobRun> run, int seconds) const
{
    const auto values = m_settings.values();
    FrameworkCall call;
    call.elementName = getShortName();
    call.mode = mode;
    call.server = {m_resourceFolder, getApplicationPath(), values->root};
    call.preferences = m_settings.globalUserPreferences();
    // A call without a flow, such as the one in finalize(), gets a log that names only the
    // element.
    call.log = log ? std::move(log) : LogManager::instance().createLogInterface(getShortName());
    call.run = std::move(run);
    call.timeout = std::make_shared<TimeoutController>();
    // Zero seconds stands for the limit in the preferences: 15 minutes there give 60 * 15 = 900
    // seconds.
    call.timeout->initTimeOut(seconds > 0 ? seconds : secondsOfMinute * values->abortProcessesMinutes);
    return call;
}

ElementThread::Result FlowElementAdaptor::process(const Call &call, const std::function<void()> &work)
{
    if (!isPersistent()) {
        // Runs on the caller's thread, with no initialization, so the result can't be anything but
        // Done.
        work();
        return ElementThread::Result::Done;
    }
    const ElementThread::Result result = m_thread->process(call, work);
    // The work ends the call. But initializeProcessing may have made temporary folders before it gave up, and finalizeProcessing
    // after the work.
    if (result != ElementThread::Result::Done || call->isRetried())
        BaseEntriesManager::instance()->finishEntryPoint(*call);
    return result;
}

bool FlowElementAdaptor::ask(const Call &call, const std::function<void()> &question)
{
    // Uses the plain ask() of the thread, so a question neither initializes the element nor
    // changes its flags. It does wait for its turn behind the jobs.
    if (isPersistent())
        return m_thread->ask(call, question) == ElementThread::Result::Done;
    question();
    return true;
}

JobResult FlowElementAdaptor::runJob(JobRun &run)
{
    if (run.element().isNull()) {
        run.log().log(LogType::Error, u"Flow object is invalid"_s, LogWeight::Decisive);
        return JobResult::Discard;
    }
    // Only further jobs wait for that, not the element's timer.
    const Lease restsAfterwards([element = run.element()] {
        // Runs when runJob() returns. Since the lease is declared before running, it is destroyed
        // after it, and the rest begins only when the call has been taken off the list.
        Capacity::instance().rest(nameOfUse(element), std::chrono::seconds(element.getFieldAsInt(XMLKey::IDLEAFTERJOB)));
    });
    const QString jobId = run.ticket().getJobId();
    const Call call = newCall(FrameworkRunMode::Processing, run.log().shared_from_this(), run.shared_from_this());
    const Running running(*this, jobId, call);
    // This result stands when the run is aborted while it waits for the element's thread.
    JobResult result = JobResult::Suspend;
    // Otherwise the script would not see all that is in the job, and lose it.
    const QString path = run.ticket().getActiveFileName();
    if (QFileInfo(path).isDir() && !makeNamesReadable(path))
        run.log().log(LogType::Warning, u"Some names in '%1' can't be read, and scripts don't see these files"_s, path);
    const auto done = process(call, [&] {
        const auto ticket = std::make_shared<IJT>(run.ticket());
        Tidewell s(run.flow().shared_from_this(), run.elementId(), call, ticket);
        Job job(ticket, call);
        // When the check fails, jobArrived is left out, but the call still has to be finished
        // below, and that decides what becomes of the job.
        if (checkDynamicProperties(*m_element, s, job))
            m_element->jobArrived(s, job);
        // Belongs inside the work: for a persistent element this is the element's thread, and the
        // objects s and job are still alive here.
        result = BaseEntriesManager::instance()->finishEntryPoint(*call);
    });
    // Otherwise the job would only say that it was aborted.
    if (call->isAborting() && run.isTimeOver())
        run.log().log(LogType::Error, u"Configurator was terminated because the operation timed out"_s, LogWeight::Decisive);
    // A script that can't be initialized because the machine is being shut down gets the job again at the next start.
    if (done != ElementThread::Result::NotInitialized || call->endsWithServer())
        return result;
    run.log().log(LogType::Error, u"Can't initialize processing"_s, LogWeight::Decisive);
    return JobResult::Discard;
}

QByteArray FlowElementAdaptor::keyOfTimer(const QString &flowId, const QString &elementId)
{
    // FETimer waits for a trial under the same key before it calls runTimerFired(), so both must
    // build it here.
    return InHand::keyFor({u"timer"_s, flowId, elementId});
}

bool FlowElementAdaptor::runTimerFired(FlowPtr flow, const QString &elementId, Lease use)
{
    const auto log = createLog(*flow, elementId);
    // Serves twice: as the name of the folder, and as the id of the tick in m_running, where jobs
    // have their job id.
    const QString timer = u"timer-"_s + flow->getId() + u'-' + elementId;
    const QString tickFolder = m_settings.values()->root + u"/files of timers/"_s + sanitizeNameKeepTail(timer);
    const FlowObject element = flow->getFlowObject(elementId);
    // Comes before the check for crashes, so that files of a crashed tick are kept even when the
    // timer is not allowed to run again.
    keepFilesOfUnfinishedTicks(tickFolder, element, getShortName(), *log);
    const QByteArray key = keyOfTimer(flow->getId(), elementId);
    if (InHand::refused(key)) {
        // Clears the record now, because the timer rests only until its flow is started again. The
        // false below makes FETimer stop.
        InHand::pardon(key);
        log->log(
            LogType::Error,
            u"The server ended unexpectedly each time timerFired of %1 ran; the timer rests until the flow is started again"_s,
            getFullName());
        showTickProblem(element, *log);
        return false;
    }
    // newCall() won't do here: the folder of the tick must be in the description before the
    // environment is made from it.
    FrameworkCall tick = describeCall(FrameworkRunMode::Processing, log);
    tick.tickFolder = tickFolder;
    const Call call = std::make_shared<BaseFrameworkEnvironment>(std::move(tick));
    // A persistent script may fail before it has a root object, and what it has made by then is kept for the element.
    call->setElement(element);
    // Needs the time limit of the call, so it follows the making of the call. The handle lives to
    // the end of the function and keeps the lease while the tick runs in time.
    const std::shared_ptr<void> limitedUse = limitUse(std::move(use), *call->call().timeout);
    const Running running(*this, timer, call);
    const InHand inHand(key);
    const auto done = process(call, [&] {
        Tidewell s(flow, elementId, call, nullptr);
        log->log(LogType::Started, u"Started timerFired entry point"_s);
        // Caught inside the work, so that the call is finished and the end is logged after a
        // failure too. The error is handed to abandon() as the reason.
        try {
            m_element->timerFired(s);
        } catch (const std::exception &error) {
            call->jobs().abandon(scriptMessage(LogType::Error, QString::fromUtf8(error.what()), {}));
        }
        BaseEntriesManager::instance()->finishEntryPoint(*call);
        log->log(LogType::Finished, u"Finished timerFired entry point"_s);
    });
    if (call->isAborting())
        reportAbortedTick(*call, getFullName());
    else if (done == ElementThread::Result::NotInitialized)
        log->log(LogType::Error, u"Can't initialize processing"_s);
    // A tick can fail without an exception, so the call is also asked for a reason to keep files
    // and for a problem of its own.
    const bool hasFailed = done == ElementThread::Result::NotInitialized || call->reasonToKeepFiles() || call->tickProblem();
    if (hasFailed && !call->endsWithServer())
        showTickProblem(element, *log);
    else
        ElementProblems::instance().remove(flow->getId(), elementId, tickName);
    // True even after a failure: the timer goes on, and a later tick that works removes the
    // problem from the dashboard.
    return true;
}

void FlowElementAdaptor::putBackFiles(const JobRun &run)
{
    // Chooses the notes by job id: for a job id of "A1", the pattern is "A1.*".
    MovedFiles::putBackNoted(BaseEntriesManager::movedFilesFolder(m_settings.values()->settings),
                             run.ticket().getJobId() + ".*"_L1);
}

bool FlowElementAdaptor::abortWork(const QString &jobPath)
{
    Call call;
    {
        const std::lock_guard lock(m_mutex);
        // The id is taken from the last part of the path. Locking the weak pointer keeps the call
        // alive for the rest of the function, even if its job ends meanwhile.
        call = m_running.value(JobName::getPrefix(jobPath.section(u'/', -1))).lock();
    }
    if (!call)
        return false;
    // Set before the script is told, so that a script that returns at once is already seen as
    // aborted by the code that checks isAborting() after it. The abort runs on the caller's
    // thread, since the element's own thread is busy with the call.
    call->setAborting();
    Environment environment(call);
    m_element->abort(&environment);
    return true;
}

void FlowElementAdaptor::finalize()
{
    // Assigning an empty jthread asks a running search to stop and waits for it.
    m_search = {};
    if (!isPersistent())
        return;
    const Call call = newCall(FrameworkRunMode::Processing, nullptr, nullptr, secondsForQuestions);
    m_thread->finalize(call);
    // Ends the call here because ElementThread::finalize() doesn't. It does no harm that the
    // element had nothing to finalize.
    BaseEntriesManager::instance()->finishEntryPoint(*call);
}

// Questions of the designer

bool FlowElementAdaptor::offers(QLatin1StringView entryPoint, const char *place) const
{
    const bool isPresent = m_element->hasEntryPoint(entryPoint);
    if (!isPresent)
        log_debug(entryPoint + u" entry point is not present"_s, place);
    return isPresent;
}

QStringList FlowElementAdaptor::getElementData(const Flow &flow, const QString &elementId, const QString &connectionId,
                                               const QString &tag, const QString &)
{
    const FlowObject object = flow.getFlowObject(connectionId.isEmpty() ? elementId : connectionId);
    constexpr char place[] = "FlowElementAdaptor::getData";
    // A connection whose script lacks this entry point falls through to the element's own one
    // below, while the object stays the connection.
    const bool isForConnection = !connectionId.isEmpty() && offers(FrameworkConstants::GETLIBRARYFORCONNECTIONPROPERTY, place);
    if (isForConnection && object.isNull())
        return {};
    if (!isForConnection && !offers(FrameworkConstants::GETLIBRARYFORPROPERTY, place))
        return {};
    const Call call = newCall(FrameworkRunMode::Check, createLog(flow, elementId), nullptr, secondsForQuestions);
    QStringList values;
    const bool isAsked = ask(call, [&] {
        // Made inside the question, so that for a persistent element the script objects belong to
        // the element's thread.
        Tidewell s(flow.shared_from_this(), elementId, call, nullptr);
        if (isForConnection) {
            Connection connection(object, s);
            values = m_element->getLibraryForConnectionProperty(s, connection, tag);
        } else {
            values = m_element->getLibraryForProperty(s, tag);
        }
        BaseEntriesManager::instance()->finishEntryPoint(*call);
    });
    // What was chosen counts as offered. Otherwise no flow with the element could start while it works on a long job.
    return isAsked ? values : object.getFieldAsValues(tag).values;
}

bool FlowElementAdaptor::isPropertyValid(const Flow &flow, const QString &elementId, const QString &connectionId,
                                         const QString &tag, const QString &value)
{
    const bool isForConnection = !connectionId.isEmpty();
    const auto entryPoint = isForConnection ? FrameworkConstants::ISCONNECTIONPROPERTYVALID : FrameworkConstants::ISPROPERTYVALID;
    // Without the entry point the value counts as invalid, unlike a question that could not be
    // asked.
    if (!offers(entryPoint, "FlowElementAdaptor::isPropertyValid"))
        return false;
    const Call call = newCall(FrameworkRunMode::Check, createLog(flow, elementId), nullptr, secondsForQuestions);
    bool isValid = false;
    const bool isAsked = ask(call, [&] {
        Tidewell s(flow.shared_from_this(), elementId, call, nullptr);
        if (isForConnection) {
            Connection object(flow.getFlowObject(connectionId), s);
            isValid = m_element->isConnectionPropertyValid(s, object, tag, value);
        } else {
            isValid = m_element->isPropertyValid(s, tag, value);
        }
        BaseEntriesManager::instance()->finishEntryPoint(*call);
    });
    // A busy element can't answer in time. Its value then counts as valid, so that a long job
    // doesn't make the settings of the flow look wrong.
    return isValid || !isAsked;
}
