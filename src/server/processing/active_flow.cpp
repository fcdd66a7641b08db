/*
 * Turns the elements of a flow into the runnables of an ActiveFlow: watch folders, application
 * inputs and receivers. Each add function walks the elements of one type, and one that can't be
 * set up is left out while the others go on. addApplications has to run before addFolders, because
 * it fills applicationInputs and applicationOutputs, by which addFolders skips some folders and
 * chooses the class and period of others. Hidden folders and lists of originals come from shared
 * helpers, whose result decides whether an element is watched.
 */
#include "server/processing/active_flow.h"

#include "corekit/files/file_handler.h"
#include "corekit/jobs/file_manager.h"
#include "corekit/log/log_manager.h"
#include "corekit/mail/mail_protocol_manager.h"
#include "corekit/problems/alert_manager.h"
#include "env/env_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/settings_store.h"
#include "server/flows/chosen_folders.h"
#include "server/flows/hidden_fields.h"
#include "server/settings/ostrel_settings.h"
#include "server/transfer/ftp_access.h"
#include "server/transfer/mail_receive.h"
#include "server/watch/ftp_watch_folder.h"
#include "server/watch/submit_hierarchy.h"

#include <QDir>
#include <QFileInfo>

using namespace Qt::StringLiterals;

using namespace ZECore;

namespace {

ScanPeriod periodOf(const ActiveFlow &active, int SettingsValues::*preference)
{
    // The function reads the preference anew at each call and keeps its own copy of the settings
    // pointer, so a changed preference can take effect while the flow runs.
    return ScanPeriod([settings = active.settings, preference] { return (*settings->values()).*preference; });
}

// A period of the element's own is a fixed number, so "30" gives 30 whatever the preference says.
// Text that is no number, and 0 or less, falls back to the preference.
ScanPeriod inputPeriod(const ActiveFlow &active, const FlowObject &element = {})
{
    // "Default" reads as 0.
    const int own = element.getFieldAsString(XMLKey::SCANEVERY).toInt();
    return own > 0 ? ScanPeriod(own) : periodOf(active, &SettingsValues::scanInputSeconds);
}

// The flow runs without this element, and nobody would notice that no jobs come from there.
void reportFailure(const Flow &flow, const FlowObject &element, const char *text, const QString &folder)
{
    const LogMessage record{.type = LogType::Error,
                            .text = QLatin1String(text),
                            .argument = folder,
                            .flow = flow.getFlowName(),
                            .element = element.getName(),
                            .folder = folder};
    AlertManager::instance().addTrouble(element.getId(), record, flow.getId());
}

// The folder that the server keeps for an element: jobs arrive there from outside, or as copies of originals left in place.
bool addHiddenFolder(ActiveFlow &active, const FlowObject &element)
{
    const QString folder = internalFolderOf(element, *active.settings->values());
    if (folder.isEmpty() || !QDir().mkpath(folder)) {
        reportFailure(*active.flow, element, "Folder '%1' can't be created", element.getFieldAsString(internalFolderField));
        return false;
    }
    // Done before the folder is watched, so that these files aren't taken for jobs.
    FileManager::instance().removeForeignFiles(folder);
    active.addWatchFolder(std::make_shared<WatchFolder>(folder, inputPeriod(active)), element);
    return true;
}

// An element that watches another place than before begins a new list.
std::shared_ptr<LeaveOriginalsList> originalsOf(const ActiveFlow &active, const FlowObject &element, const QString &watched)
{
    const QString file = originalsListOf(element, *active.settings->values());
    auto list = file.isEmpty() ? nullptr : LeaveOriginalsList::openOrCreate(file, watched);
    // Each original would fail by itself, and seem to lack disk space.
    if (list && !QFileInfo(file).isWritable())
        list.reset();
    // A file that exists but gave no list is left as it is, and the user has to choose to start
    // over, since a new list would process all originals again. A missing file means that it
    // couldn't be created. Both cases return null, and the callers then don't watch the element.
    if (!list && QFileInfo::exists(file)) {
        reportFailure(
            *active.flow, element,
            "The list of the originals that have been taken, '%1', can't be used, so no more are taken. To process all of them "
            "again, choose \"Reprocess originals\" and restart the flow",
            file);
    } else if (!list) {
        log_assert(u"Can't create or open leaveOriginals list"_s, "originalsOf");
        reportFailure(*active.flow, element, "Folder '%1' can't be created",
                      QFileInfo(element.getFieldAsString(originalsListField)).path());
    }
    return list;
}

// Receivers have a list in any case: where originals are to go, an entry means "taken, still to be removed from the server".
std::shared_ptr<LeaveOriginalsList> takenList(const ActiveFlow &active, const FlowObject &element, const QString &watched)
{
    // Earlier versions wrote the place like this where originals were to go.
    const QString marked = watched + u" (taken)"_s;
    // A place other than the one in the list would begin a new one. So if the list has
    // "in_host_anna (taken)" and the place is "in_host_anna", the marked text is passed on and the
    // entries are kept.
    const auto known = LeaveOriginalsList::open(originalsListOf(element, *active.settings->values()));
    return originalsOf(active, element, known && known->getBackingFolderPath() == marked ? marked : watched);
}

// The folder may have moved with its files, for instance because a share is mounted elsewhere.
void followFolder(const ActiveFlow &active, const FlowObject &element)
{
    const auto list = LeaveOriginalsList::open(originalsListOf(element, *active.settings->values()));
    const QString former = list ? list->getBackingFolderPath() : QString();
    const QString present = element.getFieldAsString(XMLKey::PATH);
    // A folder that is still there has not moved: the flow is to watch another one.
    const bool hasMoved = QDir::cleanPath(former) != QDir::cleanPath(present) && !FileHandler::isReachable(former);
    // Going from /mnt/a/in to /mnt/b/in keeps the entries when /mnt/a/in can't be reached any
    // more. If it still can, the list stays with the old place, and originalsOf begins a new one.
    if (list && hasMoved && list->moveTo(present))
        Logging::instance().log(
            {.type = LogType::Info,
             .text =
                 u"Files that were processed in folder '%1' are not processed again, unless you choose \"Reprocess originals\""_s,
             .argument = former,
             .flow = active.flow->getFlowName(),
             .element = element.getName()});
}

bool leaveOriginals(ActiveFlow &active, const FlowObject &element, BasicWatchFolder &folder)
{
    if (!element.getFieldAsBool(XMLKey::LEAVEORIGINALS)) {
        // Should they be left again some day, files of these names are new ones.
        const QString list = originalsListOf(element, *active.settings->values());
        if (!list.isEmpty() && QFile::exists(list) && !QFile::remove(list))
            log_debug(u"Can't remove list of originals: "_s + list, "leaveOriginals");
        return true;
    }
    const bool ignoresUpdates = element.getFieldAsBool(XMLKey::LEAVEORIGINALSIGNOREUPDATES);
    // By its name alone, another file in the new place would count as processed.
    if (!ignoresUpdates)
        followFolder(active, element);
    // Only after followFolder, which may write the new place into the list. In the other order the
    // changed path would already have begun a new list.
    const auto list = originalsOf(active, element, element.getFieldAsString(XMLKey::PATH));
    if (!list)
        return false;
    folder.setLeaveOriginals(list, true, ignoresUpdates);
    // The copies of the originals go there, so without that folder none may be taken.
    return addHiddenFolder(active, element);
}

// An application outlives its flow, and the server too. Two of them would do each job twice. A script may have become another
// program ("exec java ...") or have left one behind, so what was launched is remembered.
std::optional<ProcessRef> startOnce(const QString &program)
{
    const QFileInfo file(program);
    const QList<ProcessRef> running = SystemProcess::find(file.fileName(), file.path());
    if (!running.isEmpty())
        return running.first();
    const auto launched = platform::openSettings(platform::SettingsScope::User, EnvManager::serverId());
    launched->beginGroup("LaunchedApplications" + program);
    // The start time goes with the id, because the system may give the id of a dead process to
    // another one later. Without a record both read as 0.
    const ProcessRef last{launched->value(u"Process"_s).toLongLong(), launched->value(u"StartTime"_s).toULongLong()};
    // Another boot gives the same ids to other processes.
    const QString boot = QString::fromLatin1(QSysInfo::bootUniqueId());
    if (launched->value(u"Boot"_s) == boot && SystemProcess::isGroupAlive(last))
        return last;
    const std::optional<ProcessRef> process = SystemProcess::startDetached(program, {});
    if (process) {
        launched->setValue(u"Process"_s, process->pid);
        launched->setValue(u"StartTime"_s, process->startTime);
        launched->setValue(u"Boot"_s, boot);
    }
    return process;
}

void launch(const ActiveFlow &active, const FlowObject &application, GAInputFolder *input)
{
    if (!application.getFieldAsBool(XMLKey::GENAPPKNOWN) || !application.getFieldAsBool(XMLKey::GENAPPLAUNCH))
        return;
    const QString program = application.getFieldAsString(XMLKey::PATH);
    const auto process = FileHandler::isReachable(program) ? startOnce(program) : std::nullopt;
    if (!process) {
        reportFailure(*active.flow, application, "Failed to start generic application: %1", program);
        return;
    }
    // The time limit is fixed when the application is launched: at 9:00 with 20 minutes set it is
    // 9:20, and a later change of the setting doesn't move it. The steady clock keeps it
    // unaffected when the system time is set. Without an incoming connection there is no input to
    // tell.
    if (input && application.getFieldAsBool(XMLKey::GENAPPABORT))
        input->setApplication(*process, std::chrono::steady_clock::now() +
                                            std::chrono::minutes(active.settings->values()->abortProcessesMinutes));
}

QStringList placesOf(const FlowObject &element)
{
    QStringList places{element.getFolderPath(), formerFolderOf(element)};
    // A null string equals an empty one, so this drops whichever of the two isn't set. A caller
    // that loops over the rest watches the former folder beside the present one, and does nothing
    // when both are empty.
    places.removeAll({});
    return places;
}

std::shared_ptr<WatchFolder> makeFolder(const ActiveFlow &active, const FlowObject &element, const QString &path,
                                        const ScanPeriod &period)
{
    // Holds the input folders of all applications that lead to this element. An unknown id gives
    // an empty set and adds nothing to the table.
    const auto inputs = active.applicationOutputs.value(element.getId());
    if (!inputs.isEmpty())
        return std::make_shared<GAOutputFolder>(path, period, inputs);
    return std::make_shared<WatchFolder>(path, period);
}

} // namespace

void ActiveFlow::add(std::shared_ptr<Runnable> runnable)
{
    runnables.push_back(std::move(runnable));
}

void ActiveFlow::addWatchFolder(std::shared_ptr<BasicWatchFolder> folder, const FlowObject &element)
{
    folder->setFlowObject(flow->getId(), element.getId());
    folder->addObserver(folderObserver);
    add(folder);
}

// The three limits are independent of each other, and one whose field is off isn't set. For the
// day of the month only 1 to 31 pass: 0 or 32 is logged and that limit is left out, while the
// others stay in force.
TimeWindow timeWindowOf(const FlowObject &element)
{
    TimeWindow window;
    if (element.getFieldAsBool(XMLKey::TIMEOFDAYWINDOW))
        window.setTimeOfDayWindow(element.getFieldAsString(XMLKey::ALLOWFROMHOUR), element.getFieldAsString(XMLKey::ALLOWTOHOUR));
    if (element.getFieldAsBool(XMLKey::DAYOFWEEKWINDOW))
        window.setDayOfWeekWindow(element.getFieldAsString(XMLKey::ALLOWFROMDAY), element.getFieldAsString(XMLKey::ALLOWTODAY));
    if (element.getFieldAsBool(XMLKey::DAYOFMONTHWINDOW)) {
        const int day = element.getFieldAsInt(XMLKey::DAY);
        if (day >= 1 && day <= 31)
            window.setDayOfMonthWindow(day, element.getFieldAsString(XMLKey::RELATIVETO));
        else
            log_assert(u"Day-of-month window is invalid"_s, "FlowProcessor::timeWindow");
    }
    return window;
}

void addSubmitPoints(ActiveFlow &active)
{
    for (const FlowObject &element : active.flow->getFlowObjects(ElementType::SubmitPoint)) {
        const QString folder = element.getFolderPath();
        // SubmitPoint::fireJob puts the uploads into this folder, and from here they go on as
        // jobs. An empty path needs no alert here, as SubmitPoint::find reports it when a user
        // opens the point.
        if (!folder.isEmpty())
            active.addWatchFolder(std::make_shared<WatchFolder>(folder, inputPeriod(active)), element);
    }
}

void addDismantlers(ActiveFlow &active)
{
    for (const FlowObject &element : active.flow->getFlowObjects(ElementType::JobDismantler)) {
        // Both checks are made here for the sake of their own texts. addHiddenFolder repeats them,
        // which does no harm since mkpath also succeeds for a folder that exists.
        const QString folder = internalFolderOf(element, *active.settings->values());
        if (folder.isEmpty())
            reportFailure(*active.flow, element, "Job dismantler backing folder path is empty", {});
        else if (!QDir().mkpath(folder))
            reportFailure(*active.flow, element, "Job dismantler backing folder '%1' does not exist", folder);
        else
            addHiddenFolder(active, element);
    }
}

// The application takes jobs from the folder before it and leaves its results in those behind it.
void addApplications(ActiveFlow &active)
{
    for (const FlowObject &element : active.flow->getFlowObjects(ElementType::Application)) {
        const QList<FlowObject> incoming = active.flow->getIncomingConnections(element.getId());
        // With several connections the first one counts. With none there is no input folder, but
        // the application may still be launched below.
        if (incoming.size() != 1)
            log_debug(u"Generic application should have only one input connection"_s, "addApplications");
        std::shared_ptr<GAInputFolder> input;
        if (!incoming.isEmpty()) {
            const QString sourceId = incoming.first().sourceId();
            input = std::make_shared<GAInputFolder>(
                active.flow->getFlowObject(sourceId).getFolderPath(), element.getFieldAsBool(XMLKey::GENAPPPERFORMCLEANUP),
                element.getFieldAsInt(XMLKey::GENAPPCLEANUPFILESNR),
                std::chrono::minutes(element.getFieldAsInt(XMLKey::GENAPPCLEANUPINTERVAL)),
                LogManager::instance().createLogInterface(Logging::instance().moduleName(), active.flow->getFlowName(),
                                                          element.getName()));
            // addFolders skips this source, or else a plain watch folder would take the jobs that
            // the application is to get.
            active.applicationInputs.insert(sourceId);
            // A folder behind two applications collects the inputs of both. addFolders later makes
            // it a GAOutputFolder with them.
            for (const FlowObject &connection : active.flow->getOutgoingConnections(element.getId()))
                active.applicationOutputs[connection.destinationId()].insert(input);
            active.add(input);
        }
        launch(active, element, input.get());
    }
}

void addFolders(ActiveFlow &active)
{
    for (const FlowObject &element : active.flow->getFlowObjects(ElementType::Folder)) {
        const QString path = element.getFolderPath();
        if (path.isEmpty() && element.isEndFolder() && element.getFieldAsBool(XMLKey::STRIPUNIKNAME))
            log_assert(u"Automanaged path is empty"_s, "addFolders");
        // Passed over are folders that an application takes jobs from, those without a path, and
        // those that lead nowhere, where finished jobs stay.
        if (active.applicationInputs.contains(element.getId()) || path.isEmpty() ||
            active.flow->getOutgoingConnections(element.getId()).isEmpty())
            continue;
        const bool isInput = active.flow->getIncomingConnections(element.getId()).isEmpty();
        const bool isOutput = active.applicationOutputs.contains(element.getId());
        // A folder without incoming connections goes by its own period or the input preference.
        // One behind an application also gets the input preference, since its files come from
        // outside the server, and one further inside the flow gets the intermediate preference. An
        // own period of 30 counts only in the first case.
        const ScanPeriod usual = isOutput ? inputPeriod(active) : periodOf(active, &SettingsValues::scanIntermediateSeconds);
        const ScanPeriod period = isInput ? inputPeriod(active, element) : usual;
        for (const QString &place : placesOf(element)) {
            const auto folder = makeFolder(active, element, place, period);
            if (isInput) {
                folder->setTimeWindow(timeWindowOf(element));
                if (!leaveOriginals(active, element, *folder))
                    continue;
            }
            active.addWatchFolder(folder, element);
        }
    }
}

void addSubmitHierarchies(ActiveFlow &active)
{
    for (const FlowObject &element : active.flow->getFlowObjects(ElementType::SubmitHierarchy)) {
        for (const QString &path : placesOf(element)) {
            const auto folder = std::make_shared<SubmitHierarchy>(path, element, element.getFieldAsInt(XMLKey::SUBFOLDERLEVELS),
                                                                  inputPeriod(active, element));
            folder->attachHierarchyInfo(
                element.getFieldAsBool(XMLKey::ATTACHHIERARCHYINFO), element.getFieldAsBool(XMLKey::INCLUDEHIERARCHYNAME),
                element.getFieldAsInt(XMLKey::INCLUDESUBFOLDERSLEVEL), element.getFieldAsBool(XMLKey::INCLUDETOPSUBFOLDERS));
            folder->allowCleanUp(element.getFieldAsBool(XMLKey::ALLOWCLEANUP), element.getFieldAsInt(XMLKey::STARTINGLEVEL));
            folder->setTimeWindow(timeWindowOf(element));
            if (leaveOriginals(active, element, *folder))
                active.addWatchFolder(folder, element);
        }
    }
}

// Problem jobs of this flow, or of all flows, go on over the first such element that leads somewhere.
void addProblemFolder(ActiveFlow &active)
{
    for (const FlowObject &element : active.flow->getFlowObjects(ElementType::ProblemFilesFolder)) {
        if (active.flow->getOutgoingConnections(element.getId()).isEmpty())
            continue;
        const auto settings = active.settings->values();
        const bool allFlows = element.getFieldAsString(XMLKey::PROBLEMFILESFOLDERSCOPE) == XMLValues::GLOBAL;
        // With "/data/problem" as the place for problem jobs and "Ads" as the flow's folder name,
        // this is "/data/problem/Ads". For all flows the parent is watched one level deep, which
        // takes in each such folder.
        const QString own = settings->problemFiles + u'/' + active.flow->getFolderName();
        if (!QDir().mkpath(settings->problemFiles)) {
            reportFailure(*active.flow, element,
                          allFlows ? "Global problem jobs folder '%2' does not exist"
                                   : "Global problem jobs folder does not exist",
                          settings->problemFiles);
        } else if (allFlows) {
            active.addWatchFolder(std::make_shared<SubmitHierarchy>(settings->problemFiles, FlowObject(), 1, inputPeriod(active)),
                                  element);
        } else if (QDir().mkpath(own)) {
            active.addWatchFolder(std::make_shared<WatchFolder>(own, inputPeriod(active)), element);
        } else {
            reportFailure(*active.flow, element, "Problem jobs folder '%2' for this flow does not exist", own);
        }
        // Ends the search even if the folder couldn't be set up. A second element would compete
        // for the same jobs.
        return;
    }
}

void addFtpReceivers(ActiveFlow &active)
{
    for (const FlowObject &element : active.flow->getFlowObjects(ElementType::FTPReceive)) {
        const auto askAccess = [element, settings = active.settings, silentSites = active.silentSites] {
            // Captures copies, since the folder keeps this function beyond the loop. It can ask
            // again and so gets the access data by the settings of that moment.
            return ftpAccessOf(element, *settings->values(), *silentSites);
        };
        const FtpAccess access = askAccess();
        const auto log =
            LogManager::instance().createLogInterface(u"FTP receive"_s, active.flow->getFlowName(), element.getName());
        // A check time of 0 or less becomes one minute, or the server would be asked without a
        // pause.
        const auto folder =
            std::make_shared<FtpWatchFolder>(askAccess, element.getFieldAsInt(XMLKey::SUBFOLDERLEVELS),
                                             std::chrono::minutes(std::max(1, element.getFieldAsInt(XMLKey::CHECKTIME))), log);
        folder->allowCleanUp(element.getFieldAsBool(XMLKey::ALLOWCLEANUP), element.getFieldAsInt(XMLKey::STARTINGLEVEL));
        folder->setTimeWindow(timeWindowOf(element));
        // Directory, server and login together name the place, for example "in_host_anna". If one
        // of them changes, a new list begins.
        const auto list = takenList(
            active, element, FileHandler::splitOffSlashesFromPath(access.directory) + u'_' + access.server + u'_' + access.login);
        // The order matters: addHiddenFolder makes the folder that setDownloadFolder is then
        // given. If only the last step fails, the hidden folder is already among the runnables,
        // and jobs that lie in it still go on.
        if (!list || !addHiddenFolder(active, element) ||
            !folder->setDownloadFolder(element.getFieldAsString(internalFolderField)))
            continue;
        folder->setLeaveOriginals(list, element.getFieldAsBool(XMLKey::LEAVEORIGINALS),
                                  element.getFieldAsBool(XMLKey::LEAVEORIGINALSIGNOREUPDATES));
        // Not done through addWatchFolder, which would attach folderObserver instead of
        // ftpObserver.
        folder->setFlowObject(active.flow->getId(), element.getId());
        folder->addObserver(active.ftpObserver);
        active.add(folder);
    }
}

void addMailReceivers(ActiveFlow &active)
{
    for (const FlowObject &element : active.flow->getFlowObjects(ElementType::MailReceive)) {
        const QString serverType = element.getFieldAsString(XMLKey::SERVERTYPE);
        // The protocol object is made only to see whether the type is known, and is dropped at
        // once.
        if (!MailProtocolManager::create(serverType)) {
            reportFailure(*active.flow, element, "Unknown type of mail server '%1'", serverType);
            continue;
        }
        // The place is a fixed text, so a change of server or login doesn't begin a new list.
        const auto list = takenList(active, element, u"unnecessary"_s);
        if (list && addHiddenFolder(active, element))
            active.add(std::make_shared<MailReceive>(active.flow->getId(), element.getId(),
                                                     std::chrono::minutes(element.getFieldAsInt(XMLKey::CHECKTIME)),
                                                     *active.settings, *active.silentSites, list, timeWindowOf(element)));
    }
}
