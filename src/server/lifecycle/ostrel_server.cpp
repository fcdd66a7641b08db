#include "server/lifecycle/ostrel_server.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/file_types.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/log/localize_manager.h"
#include "corekit/log/log_manager.h"
#include "corekit/metadata/metadata_manager.h"
#include "corekit/problems/alert_manager.h"
#include "corekit/problems/problem_managers.h"
#include "corekit/tickets/count_manager.h"
#include "corekit/users/user_db.h"
#include "corekit/xml/xml_node.h"
#include "server/elements/flow_element_adaptor.h"
#include "server/elements/plugin_loader.h"
#include "server/flows/flow_folders.h"
#include "server/flows/leftovers.h"
#include "server/points/checkpoint_timeouts.h"
#include "server/processing/job_clean_up.h"
#include "server/remote_service/job_detail_requests.h"
#include "server/settings/settings_in_force.h"
#include "server/tools/arrival.h"
#include "server/tools/compress.h"
#include "server/tools/dismantle_job.h"
#include "server/tools/file_type.h"
#include "server/tools/move.h"
#include "server/tools/uncompress.h"
#include "server/tools/xslt_transform.h"
#include "server/transfer/ftp_receive.h"
#include "server/transfer/ftp_send.h"
#include "server/transfer/mail_send.h"

#include <QCoreApplication>
#include <QDir>
#include <QFileInfo>
#include <QUuid>

using namespace ZECore;

namespace {

using namespace std::chrono_literals;

const QString runningText = QStringLiteral("Server is Running");
const QString stoppingText = QStringLiteral("Server is Stopping");
constexpr auto idleAfter = 5s;
constexpr auto forceQuitAfter = 10s;

void report(LogType type, const QString &text, const QString &argument = {}, const QString &folder = {})
{
    LogMessage record{type, text, argument};
    record.folder = folder;
    Logging::instance().log(record);
}

void alert(const char *text, const QString &argument)
{
    const QString translated = LocalizeManager::instance().translate(QLatin1String(text), QStringLiteral("Alert"));
    AlertManager::instance().addMessage(translated.arg(argument));
}

// From the chosen time of day on, every so many hours.
std::chrono::system_clock::time_point nextCleanUp(const SettingsValues &values)
{
    const int hours = std::min(values.cleanUpEveryHours, 24 * 365);
    QDateTime next(QDate::currentDate(), values.cleanUpAt);
    while (next <= QDateTime::currentDateTime())
        next = next.addSecs(3600ll * hours);
    return std::chrono::system_clock::from_time_t(next.toSecsSinceEpoch());
}

} // namespace

OstrelServer::OstrelServer(bool csvLog, bool verboseLog)
    : variables_([this] { return settings_.globalUserPreferences(); }), slots_(settings_),
      processor_(queue_, tools_, slots_, groups_, recycleBins_, settings_),
      dispatcher_(queue_, tools_, slots_, groups_, settings_), schedule_(flows_, processor_, queue_, dispatcher_, settings_),
      questions_(tools_), submission_(flows_, tools_, questions_, settings_, queue_),
      importer_(submission_, tools_, settings_), parts_{.settings = settings_,
                                                        .tools = tools_,
                                                        .questions = questions_,
                                                        .flows = flows_,
                                                        .submission = submission_,
                                                        .importer = importer_,
                                                        .schedule = schedule_,
                                                        .processor = processor_,
                                                        .getServerStatus = [this] { return getServerStatus(); },
                                                        .isNoActivity = [this] { return isNoActivity(); },
                                                        .requestCleanUp = [this] { housekeeping_.wake("clean-up"); },
                                                        .shutdownServer = [this] { shutdownServer(); }},
      designerService_(parts_), watchedAppService_(parts_.shutdownServer), csvLog_(csvLog), verboseLog_(verboseLog)
{
    IFlowManager::setInstance(&flows_);
    ProblemProcessManager::instance().setQueue(&queue_);
    ProblemTransferManager::instance().setFtpMailManager(&processor_);
    schedule_.setFlowStarts([this](const QString &flowId) {
        lastActivity_ = std::chrono::steady_clock::now();
        remote_.invalidateFlow(flowId);
    });
    parts_.answerJobDetails = [this](ServerRequest &request) { return answerJobDetailRequest(request, remote_); };
}

OstrelServer::~OstrelServer()
{
    if (shutdown_.joinable())
        shutdown_.join();
    IFlowManager::setInstance(nullptr);
}

bool OstrelServer::fail(const char *why)
{
    errorText_ = QLatin1String(why);
    report(LogType::Error, errorText_);
    if (!lastRunWasKilled_) // else the next start still has to tell of it
        LogManager::instance().closeDatabase();
    LogManager::instance().stopServerLog();
    return false;
}

bool OstrelServer::startWork()
{
    if (settings_.load() == OstrelSettings::Loaded::Failed)
        return fail("Server can't start because settings can't be loaded");
    if (!openData())
        return false;
    PcExchange::createPcExchange(QCoreApplication::applicationDirPath() + QStringLiteral("/PcExchange.xml")); // if there is one
    if (!addTools())
        return fail("Server can't start because flow element implementations can't be loaded");
    if (!loadFlows())
        return false;
    addMaintenance();
    addHousekeeping();
    settings_.setChanged([this](const SettingsValues &values) { applySettings(values); });
    if (lastRunWasKilled_)
        report(LogType::Warning,
               QStringLiteral("Execution log was not properly finalized; probably the server was terminated unexpectedly"));
    if (lastRunWasKilled_ && AlertManager::instance().acceptNotFinalizedMessage())
        alert("Execution log was not properly finalized; probably the server was terminated unexpectedly\n"
              "The problem was detected during server startup at: %1\n",
              QDateTime::currentDateTime().toString(QStringLiteral("yyyy-MM-dd hh:mm:ss")));
    if (const auto [text, type] = settings_.loadNotice(); !text.isEmpty())
        report(type, QStringLiteral("Server settings notification: %1"), text);
    AlertManager::instance().start(settings_.values()->serverName); // the subject of its mails
    ProblemJobManager::instance().startScanning();
    dispatcher_.start();
    maintenance_.start();
    schedule_.recallFlows(lastRunWasKilled_);
    housekeeping_.wake("reactivation");
    housekeeping_.setNext("clean-up", std::chrono::system_clock::now() + 1min); // it may have been off at the set time
    housekeeping_.start();
    setStatus(runningText);
    startServices();
    log_debug(QStringLiteral("Server has been started successfully"), "OstrelServer::startWork");
    return true;
}

// A port that is taken is an error in the log; the server works on.
void OstrelServer::startServices()
{
    const auto values = settings_.values();
    if (!watchedAppService_.start(values->watchdogServerPort))
        report(LogType::Error, QStringLiteral("Port %1 for the watchdog is not to be had"),
               QString::number(values->watchdogServerPort));
    if (!designerService_.start(values->designerPort))
        report(LogType::Error, QStringLiteral("Port %1 for the designer is not to be had"),
               QString::number(values->designerPort));
    if (remoteService_.start(values->clientPort, values->secureCommunication))
        responder_.start();
}

bool OstrelServer::openData()
{
    const auto values = settings_.values();
    LogManager::instance().initialize(csvLog_, verboseLog_, values->logs + QStringLiteral("/ServerLog.txt"));
    if (!CountManager::instance().setFileName(values->settings + QStringLiteral("/CountSettings.xml")))
        return fail("Server can't start because counters can't be loaded");
    const auto log = LogManager::instance().setDatabaseFiles(values->logs);
    if (log == LogManager::Opened::Failed)
        return fail("Server can't start because log database can't be initialized");
    lastRunWasKilled_ = log == LogManager::Opened::NotClosed;
    MetadataManager::instance().setDatasetsFolder(values->datasets);
    ProblemJobManager::instance().setProblemFilesFolder(values->problemFiles);
    const auto moved = settings_.getAppDataMoveInfo().value_or(std::pair<QString, QString>());
    if (!FileManager::instance().open(values->tickets, moved.first, moved.second))
        return fail("Server can't start because job tickets can't be loaded");
    emptyTemporaryFolder();
    if (!UserDBManager::instance().setDatabaseFiles(values->settings))
        return fail("Server can't start because user database can't be initialized");
    report(LogType::Info, QStringLiteral("Opened user database in folder '%1'"), values->settings);
    if (!remote_.jobDb.setDatabaseFiles(values->settings))
        return fail("Server can't start because job database can't be initialized");
    report(LogType::Info, QStringLiteral("Opened job database in folder '%1'"), values->settings);
    return true;
}

// Steps that were still open have been finished by now: nothing in it is needed any more. Emptying may take long.
void OstrelServer::emptyTemporaryFolder()
{
    const QString folder = settings_.values()->temp;
    const QString old = folder + QStringLiteral(".old-") + QUuid::createUuid().toString(QUuid::Id128);
    if (!QFileInfo(folder).isDir() || !QDir().rename(folder, old) || !QDir().mkpath(folder))
        return;
    const QString pattern = QFileInfo(folder).fileName() + QStringLiteral(".old-*");
    std::thread([parent = QFileInfo(folder).path(), pattern] {
        for (const QFileInfo &left : QDir(parent).entryInfoList({pattern}, QDir::Dirs))
            (void)FileHandler::remove(left.absoluteFilePath());
    }).detach();
}

bool OstrelServer::addTools()
{
    expressions_.emplace([this] { return settings_.globalUserPreferences(); }, settings_.values()->root);
    scripts_.emplace(settings_, queue_);
    tools_.addBuiltIn(QStringLiteral("Arrival"), std::make_shared<ActionArrival>(queue_));
    const auto move = std::make_shared<ActionMove>();
    tools_.addBuiltIn(QStringLiteral("Folder"), move);
    tools_.addBuiltIn(QStringLiteral("Checkpoint"), move);
    tools_.addBuiltIn(QStringLiteral("ArchiveHierarchy"), std::make_shared<ArchiveHierarchy>());
    tools_.addBuiltIn(QStringLiteral("RecycleBin"), std::make_shared<ActionRecycle>(recycleBins_));
    const auto findFtpFolder = [this](const QString &flowId, const QString &elementId) {
        return processor_.getFtpWatchFolder(flowId, elementId);
    };
    for (const ToolRegistry::ToolPtr &tool :
         {ToolRegistry::ToolPtr(std::make_shared<ActionDismantleJob>(settings_)),
          ToolRegistry::ToolPtr(std::make_shared<Ostrel::FileType>()), ToolRegistry::ToolPtr(std::make_shared<Compress>()),
          ToolRegistry::ToolPtr(std::make_shared<UnCompress>()), ToolRegistry::ToolPtr(std::make_shared<XsltTransform>()),
          ToolRegistry::ToolPtr(std::make_shared<FTPSend>(settings_)),
          ToolRegistry::ToolPtr(std::make_shared<MailSend>(settings_)),
          ToolRegistry::ToolPtr(std::make_shared<FTPReceive>(settings_, findFtpFolder))})
        tools_.addBuiltIn(tool->getName(), tool);
    // Plug-ins come after all built-in tools, so that a clash of names is noticed.
    const bool hasPlugins = PluginLoader::load(tools_, settings_);
    for (const QString &type : tools_.elementTypes())
        if (tools_.findTool(type)->getExecutionMode() == ExecutionMode::Concurrent)
            queue_.addConcurrentPlugin(type);
    return hasPlugins;
}

bool OstrelServer::loadFlows()
{
    const auto values = settings_.values();
    const auto loaded = flows_.loadFlows(values->flows);
    if (!loaded)
        return fail("Server can't start because flow definitions can't be loaded");
    if (!loaded->names.isEmpty())
        report(LogType::Info, QStringLiteral("Loaded flows: %1"), loaded->names.join(QStringLiteral("; ")), values->flows);
    if (!loaded->duplicates.isEmpty())
        report(LogType::Info, QStringLiteral("Following duplicate flows can't be loaded: %1"),
               loaded->duplicates.join(QStringLiteral("; ")), values->flows);
    const auto [oldRoot, newRoot] = settings_.getAppDataMoveInfo().value_or(std::pair<QString, QString>());
    submission_.repairPaths(oldRoot, newRoot);
    if (loaded->unreadable.isEmpty() && loaded->duplicates.isEmpty()) // nobody knows what the others name
        removeLeftovers(flows_, *values);
    settings_.finishAppDataMove();
    return true;
}

// What keeps a copy of a setting gets it here, at start-up and after each change. Everything else reads it where it is used.
void OstrelServer::applySettings(const SettingsValues &values)
{
    putInForce(values);
    housekeeping_.setNext("clean-up", nextCleanUp(values));
}

void OstrelServer::addMaintenance()
{
    maintenance_.add("flows", 1min, [this](std::stop_token) {
        schedule_.processScheduledFlows();
        if (schedule_.hasWork())
            maintenance_.setNext("flows", std::chrono::system_clock::now() + 100ms);
        else
            housekeeping_.wake("folders"); // those of a flow that has just started, and all every minute
    });
    maintenance_.add("overdue runs", 10s, [this](std::stop_token) {
        dispatcher_.closeOverdueRuns();
        processor_.endOverdueApplications();
    });
    maintenance_.add("disk space", 30s, [this](std::stop_token) { checkDiskSpace(); });
    schedule_.setWakeUp([this] { maintenance_.wake("flows"); });
}

void OstrelServer::addHousekeeping()
{
    constexpr auto onlyWhenAsked = 24h * 3650;
    housekeeping_.add("reactivation", onlyWhenAsked, [this](std::stop_token) {
        schedule_.reactivateFlows([this](const Flow &flow) { return readinessOf(flow); });
        if (!schedule_.recalledFlows().isEmpty())
            housekeeping_.setNext("reactivation", std::chrono::system_clock::now() + 5s);
        schedule_.startRemembering();
        housekeeping_.wake("folders");
    });
    housekeeping_.add("folders", onlyWhenAsked,
                      [this](std::stop_token) { folderCheck_.look(processor_.getActiveFlowIds() + schedule_.recalledFlows()); });
    housekeeping_.add("log", 1min, [this](std::stop_token) {
        LogManager::instance().deleteLogItems(3600ll * settings_.values()->keepLogHours);
    });
    housekeeping_.add("checkpoints", 30s, [this](std::stop_token stop) {
        sendOverdueCheckpointJobs(stop);
        remote_.requests.dropIdle();
    });
    housekeeping_.add("clean-up", onlyWhenAsked, [this](std::stop_token stop) { cleanUp(stop); });
}

FlowSchedule::Readiness OstrelServer::readinessOf(const Flow &flow)
{
    const QList<FlowObject> elements = flow.getFlowObjects();
    const bool isSearched = std::any_of(elements.begin(), elements.end(), [this](const FlowObject &element) {
        const auto *adaptor = dynamic_cast<FlowElementAdaptor *>(tools_.findPlugin(element.getType()));
        return adaptor && adaptor->isSearching();
    });
    if (isSearched || !findUnreachableFolders(flow).isEmpty())
        return FlowSchedule::Readiness::Later;
    return submission_.restoreFolders(flow.getId()) ? FlowSchedule::Readiness::Ready : FlowSchedule::Readiness::Invalid;
}

void OstrelServer::cleanUp(std::stop_token stop)
{
    const auto values = settings_.values();
    report(LogType::Info, QStringLiteral("Started cleaning up internal job tickets and logs"));
    remote_.forgetJobs(cleanUpJobs(*values, stop));
    LogManager::instance().deleteLogItems(3600ll * values->keepLogHours);
    report(LogType::Info, QStringLiteral("Finished cleaning up internal job tickets and logs"));
    housekeeping_.setNext("clean-up", nextCleanUp(*values));
}

void OstrelServer::sendOverdueCheckpointJobs(std::stop_token stop)
{
    for (const QString &flowId : flows_.getFlowIdList())
        if (const FlowPtr flow = flows_.getFlow(flowId); flow && flows_.isFlowRunning(flowId))
            sendOverdueJobs(*flow, queue_, stop);
}

void OstrelServer::checkDiskSpace()
{
    const auto values = settings_.values();
    const auto space = FileHandler::getFreeSpace(values->root);
    if (!space)
        return;
    const quint64 megabytes = *space >> 20;
    DiskSpace now = DiskSpace::Enough;
    if (megabytes < quint64(values->stopBelowMB))
        now = DiskSpace::TooLittle;
    else if (megabytes < quint64(values->alertBelowMB))
        now = DiskSpace::Little;
    const DiskSpace before = std::exchange(diskSpace_, now);
    if (now == DiskSpace::TooLittle && before != now) {
        const char *text = "There is not enough free disk space (%1 MB). All active flows will be stopped.";
        report(LogType::Error, QLatin1String(text), QString::number(megabytes));
        alert(text, QString::number(megabytes));
    }
    if (now == DiskSpace::Little && before != now) {
        const char *text = "There is free disk space less than %1 MB";
        report(LogType::Warning, QLatin1String(text), QString::number(values->alertBelowMB));
        alert(text, QString::number(values->alertBelowMB));
    }
    QStringList running;
    if (now == DiskSpace::TooLittle) // also those that somebody has started since
        (void)schedule_.stopAllFlows(running);
}

QString OstrelServer::getServerStatus() const
{
    const std::lock_guard lock(mutex_);
    return status_;
}

void OstrelServer::setStatus(const QString &status)
{
    const std::lock_guard lock(mutex_);
    status_ = status;
}

void OstrelServer::setStopped(std::function<void()> stopped)
{
    stopped_ = std::move(stopped);
}

// Files that lie in a watched folder count as activity for a while only: they may be held, or left there for good.
bool OstrelServer::isNoActivity()
{
    constexpr auto idleDespiteFilesAfter = 25s;
    const auto now = std::chrono::steady_clock::now();
    if (!queue_.isEmpty())
        lastActivity_ = now;
    const auto quietFor = now - std::max(lastActivity_.load(), dispatcher_.lastRunEnded());
    return quietFor > idleDespiteFilesAfter || (!processor_.hasWaitingItems() && quietFor > idleAfter);
}

void OstrelServer::shutdownServer()
{
    const std::lock_guard lock(mutex_);
    if (status_ == stoppingText || shutdown_.joinable())
        return;
    status_ = stoppingText;
    shutdown_ = std::thread([this] { stopWork(); });
}

// Running jobs finish. Who waits for them sees which they are.
void OstrelServer::stopFlows()
{
    schedule_.refuseStarts();
    const auto began = std::chrono::steady_clock::now();
    QStringList running, remembered;
    while (!schedule_.stopAllFlows(running)) {
        if (std::chrono::steady_clock::now() - began > forceQuitAfter) {
            setStatus(QStringLiteral("forcequit:") + describeRunningJobs(running));
            if (running != remembered)
                schedule_.rememberToSkip(remembered = running);
        }
        maintenance_.wake("flows");
        std::this_thread::sleep_for(20ms);
    }
    setStatus(stoppingText);
}

void OstrelServer::stopWork()
{
    std::jthread remoteStop([this] { remoteService_.stop(); }); // beside the flows, since an upload may take a while
    stopFlows();
    remoteStop.join();
    remote_.requests.clear();
    for (const auto &[name, tool] : tools_.plugins())
        tool->finalize();
    maintenance_.stop();
    housekeeping_.stop();
    dispatcher_.stop();
    processor_.stopWatching();
    ProblemJobManager::finalize();
    ProblemProcessManager::finalize();
    ProblemTransferManager::finalize();
    AlertManager::finalize();
    remote_.jobInfo.stop();
    FileManager::finalize();
    remote_.jobDb.closeDatabase();
    UserDBManager::instance().closeDatabase();
    LogManager::instance().closeDatabase();
    LogManager::instance().stopServerLog();
    designerService_.stop();
    watchedAppService_.stop();
    if (stopped_)
        stopped_();
}

QString OstrelServer::describeRunningJobs(const QStringList &flowIds) const
{
    XmlNode data{QStringLiteral("Data")};
    for (const QString &id : flowIds) {
        XmlNode &flow = data.add(QStringLiteral("FlowElements"));
        flow.setAttribute(QStringLiteral("FlowName"), flows_.getFlowName(id));
        for (const RunningJob &job : dispatcher_.runningJobs(id)) {
            flow.add(QStringLiteral("Action"))
                .setAttribute(QStringLiteral("Plugin"), job.module)
                .setAttribute(QStringLiteral("Object"), job.elementName)
                .setAttribute(QStringLiteral("FileName"), job.fileName);
        }
    }
    return QString::fromUtf8(data.toXml());
}
