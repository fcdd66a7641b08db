#include "server/lifecycle/ostrel_server.h"

#include "corekit/base/in_parallel.h"
#include "corekit/base/time_text.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/file_types.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/known_mounts.h"
#include "corekit/files/leftovers.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/jobs/delivered_job.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/log/localize_manager.h"
#include "corekit/log/log_manager.h"
#include "corekit/metadata/metadata_manager.h"
#include "corekit/problems/alert_manager.h"
#include "corekit/problems/element_problems.h"
#include "corekit/problems/in_hand.h"
#include "corekit/problems/problem_jobs.h"
#include "corekit/tickets/count_manager.h"
#include "corekit/users/user_db.h"
#include "corekit/xml/xml_node.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/installation.h"
#include "platform/paths.h"
#include "scripthost/base_entries_manager.h"
#include "server/elements/flow_element_adaptor.h"
#include "server/elements/plugin_loader.h"
#include "server/flows/abandoned_folders.h"
#include "server/flows/chosen_folders.h"
#include "server/points/checkpoint_timeouts.h"
#include "server/processing/job_clean_up.h"
#include "server/processing/job_files.h"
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

#include <malloc.h>

using namespace Qt::StringLiterals;

using namespace ZECore;

namespace {

using namespace std::chrono_literals;

// The tasks that are also woken or rescheduled by name.
constexpr char flowsTask[] = "flows";
constexpr char diskSpaceTask[] = "disk space";
constexpr char reactivationTask[] = "reactivation";
constexpr char foldersTask[] = "folders";
constexpr char firstCleanUpTask[] = "first clean-up";
constexpr char cleanUpTask[] = "clean-up";

constexpr auto flowsPeriod = 1min;
constexpr auto flowsPeriodWhileBusy = 100ms;
constexpr auto memoryPeriod = 3s;
constexpr auto overdueRunsPeriod = 10s;
constexpr auto diskSpacePeriod = 30s;
constexpr auto reactivationRetry = 5s;
constexpr auto logPurgePeriod = 1min;
constexpr auto checkpointsPeriod = 30s;
constexpr auto onlyWhenAsked = std::chrono::years(10);

// The server may have been off at the time that is set for the clean-up.
constexpr auto firstCleanUpAfter = 1min;

// What the dashboard's entry is about.
const QString settingsTrouble = u"settings"_s;

constexpr quint64 bytesPerMB = 1 << 20;
constexpr auto idleAfter = 5s;
constexpr auto forceQuitAfter = 10s;

// The shutdown looks at the flows often, so that it is quick, but logs one try for each half second.
constexpr auto stoppingFlowsPoll = 20ms;
constexpr auto timePerStopTry = 500ms;

void report(LogType type, const QString &text, const QString &argument = {}, const QString &folder = {})
{
    LogMessage record{type, text, argument};
    record.folder = folder;
    Logging::instance().log(record);
}

// Earlier versions noted there which scripts ran.
void removeFormerRecord(const QString &root)
{
    const QDir folder(root + u"/running scripts"_s);
    for (const QString &name : folder.entryList({u"crash"_s, u"*.running"_s, u"*.charges"_s}, QDir::Files))
        QFile::remove(folder.filePath(name));
    QDir().rmdir(folder.path());
}

// None when the folder can't be reached: a share that hangs must not hold up the start.
QStringList foldersIn(const QString &root)
{
    QStringList folders;
    if (FileHandler::isReachable(root))
        folders = namesIn(root, Names::OfFolders);
    for (QString &folder : folders)
        folder.prepend(root + u'/');
    return folders;
}

// No flow looks after these folders, and the job of a copy that was cut short may never come there again.
void settleStagedCopiesBelow(const QString &root)
{
    for (const QString &folder : foldersIn(root))
        (void)FileManager::instance().settleStagedCopies(folder);
}

void alert(const char *text, const QString &argument)
{
    const QString translated = LocalizeManager::instance().translate(QLatin1String(text), u"Alert"_s);
    AlertManager::instance().addMessage(translated.arg(argument));
}

void purgeLog(const SettingsValues &values)
{
    LogManager::instance().deleteLogItems(std::chrono::seconds(std::chrono::hours(values.keepLogHours)).count());
}

// The clean-up runs at the chosen time of day, and from then on every so many hours.
std::chrono::system_clock::time_point nextCleanUp(const SettingsValues &values)
{
    const auto period = std::min<std::chrono::seconds>(std::chrono::hours(values.cleanUpEveryHours), std::chrono::years(1));
    QDateTime next(QDate::currentDate(), values.cleanUpAt);
    // Daylight saving may skip this time today. Nothing can be added to it then.
    if (!next.isValid())
        next = QDate::currentDate().startOfDay().addMSecs(values.cleanUpAt.msecsSinceStartOfDay());
    while (next <= QDateTime::currentDateTime())
        next = next.addDuration(period);
    return std::chrono::system_clock::from_time_t(next.toSecsSinceEpoch());
}

} // namespace

OstrelServer::OstrelServer(bool csvLog, bool verboseLog)
    : m_queue([this](const QString &elementType) {
          const IDawnlitPlugin *tool = m_tools.findTool(elementType);
          return tool ? tool->lockName() : QString();
      }),
      m_variables([this] { return m_settings.globalUserPreferences(); }),
      m_processor(m_queue, m_tools, m_recycleBins, m_settings, m_silentSites), m_dispatcher(m_queue, m_tools, m_settings),
      m_schedule(m_flows, m_processor, m_queue, m_dispatcher, m_settings), m_questions(m_tools),
      m_submission(m_flows, m_tools, m_questions, m_settings, m_queue), m_importer(m_submission, m_tools, m_settings),
      m_parts{.settings = m_settings,
              .tools = m_tools,
              .questions = m_questions,
              .flows = m_flows,
              .submission = m_submission,
              .importer = m_importer,
              .schedule = m_schedule,
              .processor = m_processor,
              .getServerStatus = [this] { return getServerStatus(); },
              .isNoActivity = [this] { return isNoActivity(); },
              .requestCleanUp = [this] { m_housekeeping.wake(cleanUpTask); },
              .shutdownServer = [this] { shutdownServer(); }},
      m_designerService(m_parts), m_watchedAppService(m_parts), m_csvLog(csvLog), m_verboseLog(verboseLog)
{
    IFlowManager::setInstance(&m_flows);
    ElementProblems::instance().setRetriers(&m_queue, &m_processor);
    m_schedule.setFlowStarts([this](const QString &flowId) {
        m_lastActivity = std::chrono::steady_clock::now();
        m_remote.invalidateFlow(flowId);
    });
    m_parts.answerJobDetails = [this](ServerRequest &request) { return answerJobDetailRequest(request, m_remote); };
}

OstrelServer::~OstrelServer()
{
    if (m_shutdown.joinable())
        m_shutdown.join();
    IFlowManager::setInstance(nullptr);
}

bool OstrelServer::fail(const char *why)
{
    m_errorText = QLatin1String(why);
    report(LogType::Error, m_errorText);
    if (!m_lastRunWasKilled) // An open log makes the next start report the kill, which this one has not done.
        LogManager::instance().closeDatabase();
    LogManager::instance().stopServerLog();
    return false;
}

bool OstrelServer::startWork()
{
    if (m_settings.load() == OstrelSettings::Loaded::Failed)
        return fail("Server can't start because settings can't be loaded");
    chooseLanguageEnvironment(*m_settings.values()); // Scripts and names are read with it.
    if (!openData())
        return false;
    PcExchange::createPcExchange(QCoreApplication::applicationDirPath() + u"/PcExchange.xml"_s); // The file is optional.
    putInForce(*m_settings.values()); // Scripts are read in the encoding that the user has chosen.
    if (!addTools())
        return fail("Server can't start because flow element implementations can't be loaded");
    if (!loadFlows())
        return false;
    addMaintenance();
    addHousekeeping();
    m_settings.setChanged([this](const SettingsValues &values) { applySettings(values); });
    if (m_lastRunWasKilled)
        report(LogType::Warning, u"Execution log was not properly finalized; probably the server was terminated unexpectedly"_s);
    if (m_lastRunWasKilled && AlertManager::instance().acceptNotFinalizedMessage())
        alert("Execution log was not properly finalized; probably the server was terminated unexpectedly\n"
              "The problem was detected during server startup at: %1\n",
              QDateTime::currentDateTime().toString(u"yyyy-MM-dd hh:mm:ss"_s));
    m_schedule.recallFlows(m_lastRunWasKilled);
    m_schedule.startRemembering();
    tellAboutSettings();
    AlertManager::instance().start();
    ProblemJobManager::instance().startScanning();
    m_dispatcher.start();
    checkDiskSpace();
    m_maintenance.start();
    m_housekeeping.wake(reactivationTask);
    m_housekeeping.setNext(firstCleanUpTask, std::chrono::system_clock::now() + firstCleanUpAfter);
    m_housekeeping.start();
    setStatus(XMLValues::SERVERRUNNING);
    // When the stop begins, the system may have no thread to spare.
    m_shutdown = std::thread([this] {
        m_mustStop.wait(false);
        m_isStarted.wait(false);
        stopWork();
    });
    startServices();
    m_isStarted.test_and_set();
    m_isStarted.notify_all();
    log_debug(u"Server has been started successfully: "_s + ticketTime(), "OstrelServer::startWork");
    return true;
}

// A port that is taken is an error in the log, and the service opens it as soon as it is free. Our own programs don't need it.
// Designers come last: when the server answers them, it is complete.
void OstrelServer::startServices()
{
    const auto values = m_settings.values();
    if (m_remoteService.start(values->clientPort, values->secureCommunication))
        m_responder.start();
    if (!m_watchedAppService.start(values->watchdogServerPort))
        report(LogType::Error, u"Port %1 for the watchdog can't be opened"_s, QString::number(values->watchdogServerPort));
    if (!m_designerService.start(values->designerPort))
        report(LogType::Error, u"Port %1 for the designer can't be opened"_s, QString::number(values->designerPort));
}

bool OstrelServer::openData()
{
    const auto values = m_settings.values();
    LogManager::instance().initialize(m_csvLog, m_verboseLog, values->logs + u"/ServerLog.txt"_s);
    if (!CountManager::instance().setFileName(values->settings + u"/CountSettings.xml"_s))
        return fail("Server can't start because counters can't be loaded");
    const auto log = LogManager::instance().setDatabaseFiles(values->logs);
    if (log == LogManager::Opened::Failed)
        return fail("Server can't start because log database can't be initialized");
    m_lastRunWasKilled = log == LogManager::Opened::NotClosed;
    InHand::openRecord(values->settings + u"/in hand"_s);
    // Leftovers on a share that is not mounted yet would seem to be gone.
    KnownMounts::open(values->tickets + u"/mounts.list"_s);
    Leftovers::instance().openRecord(values->settings + u"/leftovers"_s);
    AlertManager::instance().openRecord(values->settings + u"/alerts"_s);
    // What turns out to be damaged below is mailed, too.
    AlertManager::instance().setAlertSettings(values->mail, values->serverName);
    DeliveredJob::openRecord(values->settings + u"/delivered jobs.db"_s);
    removeFormerRecord(values->root);
    MetadataManager::instance().setDatasetsFolder(values->datasets);
    ProblemJobManager::instance().setProblemFilesFolder(values->problemFiles);
    const auto moved = m_settings.getAppDataMoveInfo().value_or(std::pair<QString, QString>());
    if (!FileManager::instance().open(values->tickets, moved.first, moved.second))
        return fail("Server can't start because job tickets can't be loaded");
    MovedFiles::putBackNoted(BaseEntriesManager::movedFilesFolder(values->settings), u"*"_s, moved);
    emptyTemporaryFolder();
    settleStagedCopiesBelow(values->taken);
    settleStagedCopiesBelow(values->problemFiles);
    // Where new jobs of scripts wait.
    for (const QString &flow : foldersIn(values->backing))
        settleStagedCopiesBelow(flow + u"/internal"_s);
    // Files are replaced there.
    settleStagedCopiesBelow(values->propertySets);
    for (const QString &folder : {values->flows, values->settings})
        (void)FileManager::instance().settleStagedCopies(folder);
    JobFiles::removeEmptyPlaces(values->taken);
    FileHandler::setTempFolder(values->temp);
    if (!UserDBManager::instance().setDatabaseFiles(values->settings))
        return fail("Server can't start because user database can't be initialized");
    report(LogType::Info, u"Opened user database in folder '%1'"_s, values->settings);
    if (!m_remote.jobDb.setDatabaseFiles(values->settings))
        return fail("Server can't start because job database can't be initialized");
    report(LogType::Info, u"Opened job database in folder '%1'"_s, values->settings);
    return true;
}

// The open job steps have been completed by now, so nothing in the folder is needed. It is renamed and removed in the
// background, because that may take long. What a stop interrupts, the next start removes.
void OstrelServer::emptyTemporaryFolder()
{
    const QString folder = m_settings.values()->temp;
    const QString old = folder + u".old-"_s + QUuid::createUuid().toString(QUuid::Id128);
    if (QFileInfo(folder).isSymLink() || !QDir().rename(folder, old)) { // A link or a mount point has to stay where it is.
        if (!FileHandler::cleanupFolder(folder))
            report(LogType::Warning, u"Failed to remove file '%1'"_s, folder);
        return;
    }
    if (!platform::makeClosedFolder(folder))
        report(LogType::Error, u"Folder '%1' can't be created"_s, folder);
    platform::shareWithMembers(folder);
    const QString pattern = QFileInfo(folder).fileName() + u".old-*"_s;
    std::thread([parent = QFileInfo(folder).path(), pattern] {
        for (const QFileInfo &left : QDir(parent).entryInfoList({pattern}, QDir::Dirs))
            (void)FileHandler::remove(left.absoluteFilePath());
    }).detach();
}

bool OstrelServer::addTools()
{
    m_expressions.emplace([this] { return m_settings.globalUserPreferences(); }, m_settings.values()->root);
    m_scripts.emplace(m_settings, m_queue, m_flows);
    m_tools.addBuiltIn(u"Arrival"_s, std::make_shared<ActionArrival>(m_queue));
    const auto move = std::make_shared<ActionMove>();
    m_tools.addBuiltIn(elementTypeText(ElementType::Folder), move);
    m_tools.addBuiltIn(elementTypeText(ElementType::Checkpoint), move);
    m_tools.addBuiltIn(elementTypeText(ElementType::ArchiveHierarchy), std::make_shared<ArchiveHierarchy>());
    m_tools.addBuiltIn(elementTypeText(ElementType::RecycleBin), std::make_shared<ActionRecycle>(m_recycleBins));
    const auto findFtpFolder = [this](const QString &flowId, const QString &elementId) {
        return m_processor.getFtpWatchFolder(flowId, elementId);
    };
    for (const ToolRegistry::ToolPtr &tool :
         {ToolRegistry::ToolPtr(std::make_shared<ActionDismantleJob>(m_settings)),
          ToolRegistry::ToolPtr(std::make_shared<Ostrel::FileType>()), ToolRegistry::ToolPtr(std::make_shared<Compress>()),
          ToolRegistry::ToolPtr(std::make_shared<UnCompress>()),
          ToolRegistry::ToolPtr(std::make_shared<XsltTransform>(m_settings)),
          ToolRegistry::ToolPtr(std::make_shared<FTPSend>(m_settings, m_silentSites)),
          ToolRegistry::ToolPtr(std::make_shared<MailSend>(m_settings, m_silentSites)),
          ToolRegistry::ToolPtr(std::make_shared<FTPReceive>(m_settings, m_silentSites, findFtpFolder))})
        m_tools.addBuiltIn(tool->getName(), tool);
    // Plug-ins come after all built-in tools, so that a clash of names is noticed.
    return PluginLoader::load(m_tools, m_settings);
}

bool OstrelServer::loadFlows()
{
    const auto values = m_settings.values();
    const auto loaded = m_flows.loadFlows(values->flows);
    if (!loaded)
        return fail("Server can't start because flow definitions can't be loaded");
    if (!loaded->names.isEmpty())
        report(LogType::Info, u"Loaded flows: %1"_s, loaded->names.join(u"; "_s), values->flows);
    if (!loaded->duplicates.isEmpty())
        report(LogType::Info, u"Following duplicate flows can't be loaded: %1"_s, loaded->duplicates.join(u"; "_s),
               values->flows);
    repairFlows();
    m_submission.addDeclaredProperties();
    if (loaded->unreadable.isEmpty() && loaded->duplicates.isEmpty()) // A flow that was not loaded may still need them.
        removeAbandonedFolders(m_flows, *values);
    return true;
}

// A flow that can't be read yet still has to follow the data.
void OstrelServer::repairFlows()
{
    const auto [oldRoot, newRoot] = m_settings.getAppDataMoveInfo().value_or(std::pair<QString, QString>());
    if (m_submission.repairPaths(oldRoot, newRoot) && m_flows.unreadFiles().isEmpty())
        m_settings.finishAppDataMove();
}

// When preferences are lost, the alerts may be off, too, so the dashboard shows it until somebody has stored them again.
void OstrelServer::tellAboutSettings()
{
    const auto [text, type] = m_settings.loadNotice();
    const LogMessage record{type, u"Server settings notification: %1"_s, text};
    if (type == LogType::Info)
        Logging::instance().log(record);
    else if (!text.isEmpty())
        AlertManager::instance().addTrouble(settingsTrouble, record);
}

// The parts that keep a copy of a setting get it here, at start-up and after each change. Everything else reads it where it is
// used.
void OstrelServer::applySettings(const SettingsValues &values)
{
    ElementProblems::instance().remove({}, settingsTrouble);
    putInForce(values);
    m_queue.offerAgain();
    // A folder may have long to wait until its next scan, which was put off by the former preferences.
    for (const QString &flowId : m_processor.getActiveFlowIds())
        m_processor.scanFoldersNow(flowId, {});
    m_maintenance.wake(diskSpaceTask);
    m_housekeeping.setNext(cleanUpTask, nextCleanUp(values));
}

void OstrelServer::addMaintenance()
{
    m_maintenance.add(flowsTask, flowsPeriod, [this](std::stop_token) {
        m_schedule.processScheduledFlows();
        if (m_schedule.hasWork())
            m_maintenance.setNext(flowsTask, std::chrono::system_clock::now() + flowsPeriodWhileBusy);
        else
            m_housekeeping.wake(foldersTask); // So folders are checked after each start of a flow, and every minute.
    });
    m_maintenance.add("overdue applications", overdueRunsPeriod, [this](std::stop_token) {
        m_processor.endOverdueApplications();
        m_processor.startRest();
    });
    m_maintenance.add("memory", memoryPeriod, [](std::stop_token) { InHand::noteKillsForMemory(); });
    m_maintenance.add(diskSpaceTask, diskSpacePeriod, [this](std::stop_token) { checkDiskSpace(); });
    m_schedule.setWakeUp([this] { m_maintenance.wake(flowsTask); });
}

void OstrelServer::addHousekeeping()
{
    m_housekeeping.add(reactivationTask, onlyWhenAsked, [this](std::stop_token) {
        const QStringList unread = m_flows.unreadFiles();
        (void)m_flows.readAgain();
        if (m_flows.unreadFiles() != unread)
            repairFlows();
        const bool mayStart = !m_waitsForDiskSpace; // Otherwise checkDiskSpace() wakes this task later.
        if (mayStart)
            m_schedule.reactivateFlows([this](const Flow &flow) { return readinessOf(flow); });
        if ((mayStart && !m_schedule.recalledFlows().isEmpty()) || !m_flows.unreadFiles().isEmpty())
            m_housekeeping.setNext(reactivationTask, std::chrono::system_clock::now() + reactivationRetry);
        m_housekeeping.wake(foldersTask);
    });
    m_housekeeping.add(foldersTask, onlyWhenAsked, [this](std::stop_token stop) {
        MovedFiles::putBackNoted(BaseEntriesManager::movedFilesFolder(m_settings.values()->settings), MovedFiles::unfinished);
        returnJobsOfRemovedFlows(stop);
        m_folderCheck.check(m_processor.getActiveFlowIds() + m_schedule.recalledFlows(), m_processor.closedFolders());
    });
    // The job of such a run, and what its script has moved, may have to be copied to another disk.
    m_housekeeping.add("overdue runs", overdueRunsPeriod, [this](std::stop_token) { m_dispatcher.closeOverdueRuns(); });
    m_housekeeping.add("log", logPurgePeriod, [this](std::stop_token) { purgeLog(*m_settings.values()); });
    m_housekeeping.add("checkpoints", checkpointsPeriod, [this](std::stop_token stop) {
        sendOverdueCheckpointJobs(stop);
        m_remote.requests.dropIdle();
    });
    for (const char *name : {firstCleanUpTask, cleanUpTask})
        m_housekeeping.add(name, onlyWhenAsked, [this](std::stop_token stop) { cleanUp(stop); });
}

FlowSchedule::Readiness OstrelServer::readinessOf(const Flow &flow)
{
    const QList<FlowObject> elements = flow.getFlowObjects();
    const bool isSearched = std::any_of(elements.begin(), elements.end(), [this](const FlowObject &element) {
        const auto *adaptor = dynamic_cast<FlowElementAdaptor *>(m_tools.findPlugin(element.getType()));
        return adaptor && adaptor->isSearching();
    });
    if (isSearched || !findUnreachableFolders(flow).isEmpty())
        return FlowSchedule::Readiness::Later;
    return m_submission.restoreFolders(flow.getId()) ? FlowSchedule::Readiness::Ready : FlowSchedule::Readiness::Invalid;
}

void OstrelServer::cleanUp(std::stop_token stop)
{
    const auto values = m_settings.values();
    report(LogType::Info, u"Started cleaning up internal job tickets and logs"_s);
    m_remote.forgetJobs(cleanUpJobs(*values, m_flows, stop));
    purgeLog(*values);
    m_remoteService.checkCertificates();
    // A busy day leaves free memory between blocks that are still in use, and the C library returns that only when asked.
    ::malloc_trim(0);
    report(LogType::Info, u"Finished cleaning up internal job tickets and logs"_s);
    m_housekeeping.setNext(cleanUpTask, nextCleanUp(*m_settings.values()));
}

// The clock also jumps forward while the machine sleeps, and that time counts for people who are to check jobs. But a machine
// without a clock battery begins with the time of its last shutdown, and the jobs of the first minutes are new.
void OstrelServer::sendOverdueCheckpointJobs(std::stop_token stop)
{
    const std::chrono::milliseconds jump = m_checkpointClock.jump();
    const auto uptime = std::chrono::ceil<std::chrono::milliseconds>(std::chrono::steady_clock::now() - m_began);
    const bool clockWasSet = jump > uptime;
    const QDateTime start = QDateTime::currentDateTime().addDuration(-jump - uptime);
    for (const QString &flowId : m_flows.getFlowIdList()) {
        const FlowPtr flow = m_flows.getFlow(flowId);
        if (flow && clockWasSet)
            restartTimeOuts(*flow, start);
        if (flow && m_flows.getFlowState(flowId) == FlowState::Running)
            sendOverdueJobs(*flow, m_queue, stop);
    }
}

void OstrelServer::checkDiskSpace()
{
    const auto values = m_settings.values();
    const auto space = FileHandler::getFreeSpace(values->root);
    if (!space)
        return;
    const quint64 megabytes = *space / bytesPerMB;
    const bool lacksInodes = FlowSchedule::lacksInodes(values->root);
    DiskSpace now = DiskSpace::Enough;
    if (lacksInodes || megabytes < quint64(values->stopBelowMB))
        now = DiskSpace::TooLittle;
    else if (megabytes < quint64(values->alertBelowMB))
        now = DiskSpace::Little;
    if (std::exchange(m_diskSpace, now) != now) {
        const QString name = u"Free disk space"_s;
        const auto tell = [&name](LogType type, const char *text, quint64 number) {
            AlertManager::instance().addTrouble(name, {type, QLatin1String(text), QString::number(number)});
        };
        ElementProblems::instance().remove({}, name);
        if (now == DiskSpace::TooLittle) {
            const char *text =
                lacksInodes ? "The disk has %1 MB free, but takes hardly any more files. All active flows will be stopped."
                            : "There is not enough free disk space (%1 MB). All active flows will be stopped. The preference "
                              "'Stop processing if free disk space for application data is less than, MB' asks for more";
            tell(LogType::Error, text, megabytes);
        }
        if (now == DiskSpace::Little) {
            const char *text = m_waitsForDiskSpace
                                   ? "There is free disk space less than %1 MB. All flows wait until there is more"
                                   : "There is free disk space less than %1 MB";
            tell(LogType::Warning, text, quint64(values->alertBelowMB));
        }
    }
    if (now == DiskSpace::TooLittle) {
        m_waitsForDiskSpace = true;
        m_schedule.pauseAllFlows(); // Each time, for some may have been starting at the last check.
    } else if (now == DiskSpace::Enough && m_waitsForDiskSpace.exchange(false)) {
        m_housekeeping.wake(reactivationTask);
    }
}

QString OstrelServer::getServerStatus() const
{
    const std::lock_guard lock(m_mutex);
    return m_status;
}

void OstrelServer::setStatus(const QString &status)
{
    const std::lock_guard lock(m_mutex);
    m_status = status;
}

void OstrelServer::setStopped(std::function<void()> stopped)
{
    m_stopped = std::move(stopped);
}

// Files that lie in a watched folder count as activity for a while only: they may be held, or left there for good.
bool OstrelServer::isNoActivity()
{
    constexpr auto idleDespiteFilesAfter = 25s;
    const auto now = std::chrono::steady_clock::now();
    if (!m_queue.isEmpty())
        m_lastActivity = now;
    const auto quietFor = now - std::max(m_lastActivity.load(), m_dispatcher.lastRunEnded());
    return quietFor > idleDespiteFilesAfter || (!m_processor.hasWaitingItems() && quietFor > idleAfter);
}

void OstrelServer::shutdownServer()
{
    if (m_mustStop.test_and_set())
        return;
    setStatus(XMLValues::SERVERSTOPPING);
    m_mustStop.notify_all();
}

// Waits for the running jobs. When that takes long, the server's status names them.
void OstrelServer::stopFlows()
{
    m_schedule.refuseStarts();
    const auto began = std::chrono::steady_clock::now();
    const auto onlyCopies = [this](const QString &flowId) {
        const QList<RunningJob> jobs = m_dispatcher.runningJobs(flowId);
        return std::ranges::all_of(jobs, &RunningJob::isChangingFiles) && !m_processor.hasRunningTimer(flowId);
    };
    QStringList remembered;
    int tries = 0;
    for (QStringList running = m_schedule.stopAllFlows(); !running.isEmpty(); running = m_schedule.stopAllFlows()) {
        const auto waited = std::chrono::steady_clock::now() - began;
        if (waited >= tries * timePerStopTry)
            log_debug(u"Stopping all flows: try number "_s + QString::number(tries++), "OstrelServer::stopFlows");
        if (waited > forceQuitAfter) {
            setStatus(XMLKey::FORCEQUIT + u':' + describeRunningJobs(running));
            running.removeIf(onlyCopies); // A script or a program that hangs may hold up each shutdown, but no copy does.
            if (running != remembered)
                m_schedule.rememberToSkip(running);
            remembered = running;
        }
        m_maintenance.wake(flowsTask);
        std::this_thread::sleep_for(stoppingFlowsPoll);
    }
    setStatus(XMLValues::SERVERSTOPPING);
}

void OstrelServer::stopWork()
{
    // In parallel, since an upload may take a while.
    const std::function<void()> stops[] = {[this] { m_remoteService.stop(); }, [this] { stopFlows(); }};
    inParallel(std::size(stops), std::size(stops), [&](size_t i) { stops[i](); });
    m_remote.requests.clear();
    for (const auto &[name, tool] : m_tools.plugins())
        tool->finalize();
    m_maintenance.stop();
    m_housekeeping.stop();
    m_dispatcher.stop();
    m_processor.stopWatching();
    ProblemJobManager::finalize();
    ElementProblems::finalize();
    AlertManager::finalize();
    m_remote.jobInfo.stop();
    m_submission.closeTickets();
    m_remote.jobDb.closeDatabase();
    UserDBManager::instance().closeDatabase();
    log_debug(u"Server has been stopped successfully: "_s + ticketTime(), "OstrelServer::stopWork");
    LogManager::instance().closeDatabase();
    LogManager::instance().stopServerLog();
    m_designerService.stop();
    m_watchedAppService.stop();
    if (m_stopped)
        m_stopped();
}

QString OstrelServer::describeRunningJobs(const QStringList &flowIds) const
{
    XmlNode data{XMLKey::DATA};
    for (const QString &id : flowIds) {
        XmlNode &flow = data.add(XMLKey::FLOWELEMENTS);
        flow.setAttribute(XMLKey::FLOWNAME, m_flows.getFlowName(id));
        for (const RunningJob &job : m_dispatcher.runningJobs(id)) {
            flow.add(XMLKey::ACTION)
                .setAttribute(XMLKey::PLUGIN, job.module)
                .setAttribute(XMLKey::OBJECT, job.elementName)
                .setAttribute(XMLKey::FILENAME, job.fileName);
        }
    }
    return QString::fromUtf8(data.toXml());
}
