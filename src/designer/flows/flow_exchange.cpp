#include "designer/flows/flow_exchange.h"

#include "corekit/files/file_handler.h"
#include "corekit/text/name_text.h"
#include "corekit/users/user_db.h"
#include "designer/canvas/backing_folders.h"
#include "designer/canvas/flow_lock.h"
#include "designer/connection/server_operation_dialog.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/dialogs.h"
#include "designer/widgets/new_password_dialog.h"
#include "designer/widgets/warning_message_dialog.h"
#include "designer/wizard/flow_package.h"
#include "env/env_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/settings_store.h"

#include <QDir>
#include <QFileInfo>
#include <QSettings>
#include <QUuid>
#include <QtConcurrentRun>

#include <numeric>
#include <sys/stat.h>
#include <unistd.h>

using namespace Qt::StringLiterals;
using GuiLib::Choose;
using GuiLib::choose;
using GuiLib::Question;
using GuiLib::readDesignerSetting;
using GuiLib::tell;
using GuiLib::writeDesignerSetting;
using ZECore::EnvManager;
using ZECore::FlowObject;
using ZECore::XMLKey;
using ZECore::XMLValues;

namespace Pictora {

namespace {

// Flows get a minute to stop before a backup.
constexpr int stoppingPolls = 200;
constexpr int stoppingPollPause = 300;

// A server that did not answer gets ten seconds to show whether it has removed a flow.
constexpr int removalPolls = 20;
constexpr int removalPollPause = 500;

// The id and the package of the flow that is being renewed. They outlast a designer that is killed between the removal of the
// flow and its import.
const QString renewalKey = u"General/FlowInRenewal"_s;

// The names of the flows that run again after all flows have been renewed.
const QString restartKey = u"General/FlowsToRestart"_s;

// An answer may be lost while the server goes on working.
QString silenceText()
{
    return FlowExchange::tr(
        "The server does not answer. It may still do this for some of these flows, so look at them before you "
        "try again:");
}

QString packageFilter()
{
    return FlowExchange::tr("%1 flows").arg(EnvManager::displayName()) + u" (*.sflow)"_s;
}

QString packageName(const QString &flowName)
{
    return packageNameOf(flowName) + u".sflow"_s;
}

// Different flow names may give the same file name. On many shares and sticks, "ads.sflow" would replace "Ads.sflow".
QString unusedPackagePath(const QString &folder, const QString &flowName, const QStringList &used)
{
    QString path = QDir(folder).filePath(packageName(flowName));
    const QString stem = path.section(u'.', 0, -2);
    for (int number = 1; used.contains(path, Qt::CaseInsensitive); ++number)
        path = u"%1 %2.sflow"_s.arg(stem, QString::number(number));
    return path;
}

Question versionChangeQuestion()
{
    const QString name = EnvManager::displayName();
    Question question;
    question.title = FlowExchange::tr("%1 version change detected - adjust existing flows").arg(name);
    question.text = FlowExchange::tr("A %1 version change has been detected. %1 will export your existing flows to a backup "
                                     "location in the application data root, and then re-import them to ensure full "
                                     "compatibility with this %1 version. All active flows will be deactivated to perform "
                                     "this operation.")
                        .arg(name);
    question.buttons << FlowExchange::tr("Proceed") << FlowExchange::tr("Cancel");
    return question;
}

// Empty when the folder cannot be made. The user has then been told.
QString makeBackupFolder()
{
    const QString all = EnvManager::applicationDataPath() + u"/backup"_s;
    const QString folder = all + u'/' + QDateTime::currentDateTime().toString(u"yyyy-MM-dd--HH-mm-ss"_s);
    if (!QDir().mkpath(all))
        tell(FlowExchange::tr("Failed to create flows backup folder"),
             FlowExchange::tr("Failed to create flows backup folder: %1").arg(all));
    else if (!QDir().mkpath(folder))
        tell(FlowExchange::tr("Failed to create flows backup subfolder"),
             FlowExchange::tr("Failed to create flows backup subfolder: %1").arg(folder));
    else
        return folder;
    return {};
}

// Counts problem jobs too, and jobs that were received but not yet passed on.
bool hasJobs(const FlowView &view)
{
    const auto isFilled = [](const BackingFolderInfo &folder) { return !QDir(folder.folderPath).isEmpty(); };
    return std::ranges::any_of(view.backingFolders(), isFilled) || countFilesOf(*view.flow()) > 0;
}

// True when another flow takes its jobs from a folder that the server keeps for this one. It would not follow to the folders of a
// new flow.
bool feedsAnother(const FlowView &view, const QList<FlowView *> &flows)
{
    const ZECore::FlowPtr own = view.flow();
    const auto isOurs = [&](const BackingFolderInfo &folder) {
        const ZECore::FlowObject keeper = own->getFlowObject(own->findFolderObjectId(folder.folderPath));
        return keeper.getFieldAsString(XMLKey::PATH) == XMLValues::AUTOMANAGED;
    };
    return std::ranges::any_of(
        flows, [&](const FlowView *other) { return other != &view && std::ranges::any_of(other->backingFolders(), isOurs); });
}

// A server that runs as a service cannot reach the folders of this user, so packages pass through its folder for temporary files,
// which is open to all who use the designer. Empty when the server runs as this user.
QString pathForBoth(const QString &package, ZECore::FileAutoCleaner &places)
{
    const QFileInfo folder(serverDataRoot() + u"/temp"_s);
    const QString place = folder.filePath() + u'/' + QUuid::createUuid().toString(QUuid::Id128);
    if (!folder.isDir() || folder.ownerId() == ::geteuid() || !QDir().mkdir(place))
        return {};
    places.add(place);
    // Strangers cannot enter the folder above it.
    if (::chmod(QFile::encodeName(place), 0777) != 0)
        return {};
    return place + u'/' + QFileInfo(package).fileName();
}

QString readableByServer(const QString &package, ZECore::FileAutoCleaner &places)
{
    const QString copy = pathForBoth(package, places);
    const auto rights = QFile::ReadOwner | QFile::WriteOwner | QFile::ReadGroup | QFile::ReadOther;
    const bool isCopied = !copy.isEmpty() && ZECore::FileHandler::copy(package, copy) && QFile::setPermissions(copy, rights);
    return isCopied ? copy : package;
}

QString writableByServer(const QString &package, ZECore::FileAutoCleaner &places)
{
    const bool isOurs = QFileInfo(QFileInfo(package).path()).isWritable();
    const QString shared = isOurs ? pathForBoth(package, places) : QString();
    return shared.isEmpty() ? package : shared;
}

std::unique_ptr<QSettings> serverSettings()
{
    return platform::openSettings(platform::SettingsScope::Machine, EnvManager::serverId());
}

} // namespace

FlowExchange::FlowExchange(FlowManager &flows, FlowActivation &activation, OstrelConnection &connection,
                           RequestCollector &requests, ServerOperationDialog &dialog)
    : m_flows(flows), m_activation(activation), m_connection(connection), m_requests(requests), m_dialog(dialog)
{
}

QFuture<void> FlowExchange::chooseAndImport()
{
    const auto paths = co_await choose(Choose::OpenFiles, tr("Import flows"), packageFilter(), u"General/LastImportPath"_s);
    if (paths && !paths->isEmpty())
        co_await importFlows(*paths);
}

QFuture<void> FlowExchange::importFlows(QStringList paths)
{
    ZECore::FileAutoCleaner places;
    QStringList readable;
    for (const QString &path : paths)
        readable << readableByServer(path, places);
    const QList<QFuture<SubmitAnswer>> answers = m_requests.importFlows(readable);
    QStringList problems;
    QStringList unanswered;
    for (qsizetype i = 0; i < answers.size(); ++i) {
        const auto answer = co_await answers[i];
        const QString file = QFileInfo(paths[i]).fileName();
        if (!answer || (answer->outputFlowXml.isEmpty() && answer->resultXml.isEmpty())) {
            unanswered << file;
            continue;
        }
        const FlowValidator validator = FlowValidator::fromXml(answer->resultXml);
        const auto flow = ZECore::Flow::openFromString(answer->outputFlowXml);
        if (flow && validator.messages.isEmpty()) {
            m_flows.takeOver(flow)->applySubmissionResult({{}, answer->resultXml});
            if (!validator.fatalMessages.isEmpty())
                problems << file + u":\n\n- "_s + validator.fatalMessages.join(u"\n- "_s);
            continue;
        }
        if (validator.messages.isEmpty() && validator.fatalMessages.isEmpty()) {
            tell(tr("Failed to load imported flow"), tr("Failed to imported flow from file %1: file access error").arg(file));
            continue;
        }
        tell(tr("Flow import failed"), tr("Flow import from file %1 failed due to the following reasons:").arg(file),
             validator.messages + validator.fatalMessages);
    }
    if (!unanswered.isEmpty() && !m_dialog.wasCancelled())
        tell(tr("Flow import failed"), silenceText(), unanswered);
    if (!problems.isEmpty())
        (new GuiLib::WarningMessageDialog(problems.join(u"\n\n"_s), GuiLib::mainWindow()))->open();
}

QFuture<void> FlowExchange::chooseAndExport(QStringList ids)
{
    const bool isOne = ids.size() == 1;
    const QString title = isOne ? tr("Export flow") : tr("Export flows");
    const QString name = isOne ? packageName(m_flows.flowNameById(ids.first())) : QString();
    const Choose what = isOne ? Choose::SaveFile : Choose::Folder;
    const auto target = co_await choose(what, title, packageFilter(), u"General/LastExportPath"_s, name);
    if (target && !target->isEmpty())
        co_await exportFlows(ids, target->first());
}

QFuture<void> FlowExchange::chooseAndExportAll()
{
    const auto folder = co_await choose(Choose::Folder, tr("Export all flows"), {}, u"General/LastExportAllPath"_s);
    if (!folder || folder->isEmpty())
        co_return;
    const QStringList ids = m_flows.flowIds();
    QString target = folder->first();
    if (ids.size() == 1)
        target = QDir(target).filePath(packageName(m_flows.flowNameById(ids.first())));
    co_await exportFlows(ids, target);
}

QFuture<void> FlowExchange::exportFlows(QStringList ids, QString target)
{
    const bool isToFile = ids.size() == 1;
    const auto settled = co_await m_flows.settleVersions(ids);
    ids = settled.value_or(QStringList());
    const ZECore::Lease hold = m_dialog.hold(tr("exporting flow"));
    QStringList problems;
    QStringList written;
    for (qsizetype i = 0; i < ids.size(); ++i) {
        const QString name = m_flows.flowNameById(ids[i]);
        m_dialog.setOperation(ids.size() > 1 ? tr("exporting flow %1 of %2").arg(i + 1).arg(ids.size()) : tr("exporting flow"));
        written << (isToFile ? target : unusedPackagePath(target, name, written));
        const auto exported = co_await exportOne(ids[i], written.last());
        if (!exported || !exported->isAnswered) {
            explainSilence(tr("Flow export failed"), ids.mid(i));
            break;
        }
        if (!exported->reason.isEmpty())
            problems << name + u": "_s + exported->reason;
    }
    if (problems.isEmpty())
        co_return;
    if (isToFile)
        tell(tr("Flow export failed"),
             tr("%1 failed to export the flow to the given location").arg(EnvManager::displayServerName()), problems);
    else
        tell(tr("Flow export problems"), tr("Some problems occurred during the export of the following flows:"), problems);
}

// Says nothing when the user has pressed Cancel.
void FlowExchange::explainSilence(const QString &title, const QStringList &leftIds) const
{
    QStringList left;
    for (const QString &id : leftIds)
        left << m_flows.flowNameById(id);
    if (!m_dialog.wasCancelled())
        tell(title, silenceText(), left);
}

// What was edited here reaches the server first.
QFuture<FlowExchange::Exported> FlowExchange::exportOne(QString id, QString path)
{
    FlowView *view = m_flows.flow(id);
    if (view && !view->isActive()) {
        const auto submitted = co_await m_connection.submitFlow(view->flow()->toXmlString(), false);
        if (!submitted)
            co_return Exported();
        view = m_flows.flow(id);
        if (view)
            view->applySubmissionResult(*submitted);
        if (!submitted->resultXml.isEmpty()) { // refused: the server has the flow as it was before
            const FlowValidator refusal = FlowValidator::fromXml(submitted->resultXml);
            co_return Exported{true, (refusal.messages + refusal.fieldMessages.values()).join(u'\n')};
        }
    }
    ZECore::FileAutoCleaner places;
    const QString written = writableByServer(path, places);
    const auto refusal = co_await m_connection.exportFlow(id, written);
    if (!refusal)
        co_return Exported();
    Exported exported{true, {}};
    view = m_flows.flow(id);
    if (!refusal->isEmpty() || (written != path && !ZECore::FileHandler::replace(written, path))) {
        exported.reason = tr("'%1' cannot be written.").arg(path);
    } else if (view && view->isActive()) { // the server takes no change of a running flow, not even its lock
        const auto hasOurLock = co_await QtConcurrent::run(FlowLock::putIntoPackage, view->flow(), path);
        if (hasOurLock != true)
            exported.reason =
                tr("'%1' was written without the present lock of the flow. Deactivate the flow and export it again.").arg(path);
    }
    co_return exported;
}

QFuture<void> FlowExchange::duplicateFlows(QStringList ids)
{
    QStringList copies;
    for (const QString &id : ids) {
        const FlowView *view = m_flows.flow(id);
        if (!view)
            continue;
        const std::shared_ptr<ZECore::Flow> copy = view->flow()->clone();
        copy->removeFolderName();
        for (const FlowObject &object : copy->getFlowObjects()) // it has processed nothing yet
            for (const QString &name :
                 {XMLValues::INJECTEDPATH, XMLKey::LEAVEORIGINALSLISTPATH, XMLKey::LEAVEORIGINALSLISTPATHEXPORTED})
                if (object.hasField(name))
                    object.getField(name).setValue({});
        QString name;
        for (int number = 0; name.isEmpty() || m_flows.uniqueFlowName(name) != name; ++number)
            name = view->flowName() + u" ["_s + tr("Copy") + (number ? QString::number(number) : QString()) + u']';
        copy->setFlowName(name);
        emit successorComes(id);
        const auto added = co_await m_flows.addFlow(copy);
        if (!added || !*added)
            break;
        copies << (*added)->flowId();
    }
    emit successorComes({});
    m_flows.showFlows(copies);
}

QFuture<void> FlowExchange::deleteFlows(QStringList ids)
{
    ids.removeIf([this](const QString &id) { return !m_flows.flow(id) || m_flows.flow(id)->isActive(); });
    if (!ids.isEmpty()) {
        Question question;
        question.title = tr("Confirm flow removal");
        question.text = ids.size() == 1
                            ? tr("Are you sure you want to delete the '%1' flow?").arg(m_flows.flowNameById(ids.first()))
                            : tr("Are you sure you want to delete %1 flows?").arg(ids.size());
        const int files = std::accumulate(ids.begin(), ids.end(), 0, [this](int count, const QString &id) {
            return count + countFilesOf(*m_flows.flow(id)->flow());
        });
        if (files > 0)
            question.text += u"\n\n"_s + tr("Files in the folders that will be deleted, too: %1").arg(files);
        question.buttons << tr("&Yes") << tr("&No");
        question.standard = 1;
        if (const auto answer = co_await GuiLib::ask(question); answer != 0)
            co_return;
    }
    emit deletionBegins();
    const ZECore::Lease hold = m_dialog.hold(tr("deleting flow"));
    QStringList refused;
    for (qsizetype i = 0; i < ids.size(); ++i) {
        if (ids.size() > 1)
            m_dialog.setOperation(tr("deleting flow %1 of %2").arg(i + 1).arg(ids.size()));
        const auto gone = co_await m_connection.removeFlow(ids[i]);
        if (!gone) { // cancelled or lost: the others stay
            explainSilence(tr("Flow removal failed"), ids.mid(i));
            break;
        }
        if (*gone)
            m_flows.forget(ids[i]);
        else
            refused << m_flows.flowNameById(ids[i]);
    }
    emit flowsDeleted();
    if (!refused.isEmpty())
        tell(tr("Flow removal failed"), tr("Failed to remove some of the selected flows."), refused);
}

QFuture<void> FlowExchange::lockFlows(QStringList ids)
{
    GuiLib::Shown<GuiLib::NewPasswordDialog> dialog(
        tr("Enter lock password"),
        tr("A locked flow can't be modified in any way (other than activating it). If you provide a password below, the flow can "
           "be unlocked only by providing the same password again (and there is no way to retrieve the password when it is lost "
           "or forgotten). If you leave the password field blank, the flow can be easily unlocked without providing a password."),
        true);
    if (const auto answer = co_await dialog.accepted(); answer != true)
        co_return;
    for (const QString &id : ids)
        if (FlowView *view = m_flows.flow(id); view && !view->isLocked())
            view->lock(dialog->password());
}

QFuture<void> FlowExchange::unlockFlows(QStringList ids)
{
    const bool needsPassword = std::any_of(ids.begin(), ids.end(), [this](const QString &id) {
        return m_flows.flow(id) && m_flows.flow(id)->isLockedWithPassword();
    });
    QString password;
    if (needsPassword) {
        const auto given =
            co_await GuiLib::askPassword(tr("Enter unlock password"), tr("Enter the password for unlocking selected flows."));
        if (!given)
            co_return;
        password = *given;
    }
    QStringList refused;
    for (const QString &id : ids)
        if (FlowView *view = m_flows.flow(id);
            view && view->isLocked() && !view->unlock(view->isLockedWithPassword() ? password : QString()))
            refused << view->flowName();
    if (!refused.isEmpty())
        tell(tr("Unlock failed"), tr("The password specified failed to unlock some of the selected flows."), refused);
}

// The mark stays when the backup was cancelled or had no folder, so that the next start offers it again.
QFuture<bool> FlowExchange::backupFlowsAfterVersionChange()
{
    co_await finishRenewal();
    if (serverSettings()->value(XMLKey::VERSIONCHANGED).toString() != XMLValues::YES)
        co_return true;
    if (m_flows.flows().isEmpty()) {
        serverSettings()->setValue(XMLKey::VERSIONCHANGED, XMLValues::NO);
        co_return true;
    }
    const Question question = versionChangeQuestion();
    if (const auto answer = co_await GuiLib::ask(question); answer != 0)
        co_return false;
    const QString folder = makeBackupFolder();
    if (folder.isEmpty())
        co_return true;
    // Blocks edits, which would be lost with the old flow.
    const ZECore::Lease hold = m_dialog.hold(tr("exporting flow"));
    // Holds names, because the ids change. A designer that was killed meanwhile has left the first ones.
    QStringList running = readDesignerSetting(restartKey).toStringList();
    for (const FlowView *view : m_flows.flows())
        if (view->state() == ZECore::FlowState::Running || view->state() == ZECore::FlowState::Starting)
            running << view->flowName();
    writeDesignerSetting(restartKey, running);
    co_await m_activation.stopProcessing(true);
    // Flows that have not stopped by then are skipped.
    for (int i = 0; i < stoppingPolls && m_activation.isAnyFlowStopping() && !m_dialog.wasCancelled(); ++i)
        co_await GuiLib::pause(stoppingPollPause);
    co_await renewAll(folder);
    if (!m_dialog.wasCancelled())
        serverSettings()->setValue(XMLKey::VERSIONCHANGED, XMLValues::NO);
    FlowActivation::setProcessing(true);
    emit m_activation.processingChanged();
    QStringList again;
    for (const FlowView *view : m_flows.flows())
        if (running.contains(view->flowName()))
            again << view->flowId();
    co_await m_activation.startFlows(again);
    writeDesignerSetting(restartKey, {});
    co_return true;
}

// Renews one flow at a time, and reads its package back before removing it. Flows that hold jobs, or whose folders others use,
// are skipped.
QFuture<void> FlowExchange::renewAll(QString folder)
{
    const QStringList ids = m_flows.flowIds();
    QStringList left;
    QStringList written;
    for (const QString &id : ids) {
        const QString name = m_flows.flowNameById(id);
        written << unusedPackagePath(folder, name, written);
        emit successorComes(id);
        const auto renewed = co_await renewOne(id, written.last());
        if (renewed != true)
            left << name;
    }
    emit successorComes({});
    if (!left.isEmpty())
        tell(versionChangeQuestion().title,
             tr("These flows stay as they are: they have jobs in their folders, other flows use their folders, or they could not "
                "be exported and imported."),
             left);
}

QFuture<bool> FlowExchange::renewOne(QString id, QString path)
{
    const FlowView *view = m_flows.flow(id);
    if (!view || view->isActive() || hasJobs(*view) || feedsAnother(*view, m_flows.flows()) || m_dialog.wasCancelled())
        co_return false;
    const auto exported = co_await exportOne(id, path);
    const auto packed = flowInPackage(path);
    view = m_flows.flow(id);
    if (!exported || !exported->isAnswered || !exported->reason.isEmpty() || !packed || !view ||
        packed->getFlowName() != view->flowName() || hasJobs(*view)) // A job may have arrived during the export.
        co_return false;
    writeDesignerSetting(renewalKey, QStringList{id, path});
    if (const auto isRemoved = co_await removeFromServer(id); isRemoved != true)
        co_return false;
    m_flows.forget(id);
    const auto isImported = co_await bringBack(id, path);
    co_return isImported == true;
}

// False when the flow had to be restored from its package directly, or could not be brought back.
QFuture<bool> FlowExchange::bringBack(QString id, QString path)
{
    const QList<FlowView *> others = m_flows.flows();
    co_await importFlows(QStringList(path));
    const bool isImported = m_flows.flows().size() > others.size();
    if (const auto packed = isImported ? nullptr : flowInPackage(path)) {
        packed->removeFolderName();
        co_await m_flows.addFlow(packed);
    }
    QString newId;
    for (const FlowView *flow : m_flows.flows())
        if (!others.contains(flow))
            newId = flow->flowId();
    if (!newId.isEmpty()) {
        co_await moveRights(id, newId);
        writeDesignerSetting(renewalKey, {});
    }
    co_return isImported;
}

// After a designer that was killed while it renewed a flow.
QFuture<void> FlowExchange::finishRenewal()
{
    const QStringList renewal = readDesignerSetting(renewalKey).toStringList();
    const auto packed = renewal.size() == 2 ? flowInPackage(renewal[1]) : nullptr;
    if (!packed)
        co_return;
    const ZECore::Lease hold = m_dialog.hold(tr("importing flow"));
    QString presentId;
    for (const FlowView *view : m_flows.flows())
        if (view->flowId() == renewal[0] || view->flowName() == packed->getFlowName())
            presentId = view->flowId();
    if (presentId.isEmpty()) {
        co_await bringBack(renewal[0], renewal[1]);
        co_return;
    }
    if (presentId != renewal[0])
        co_await moveRights(renewal[0], presentId);
    writeDesignerSetting(renewalKey, {});
}

// Cancel interrupts the call, but the server may go on and remove the flow.
QFuture<bool> FlowExchange::removeFromServer(QString id)
{
    if (const auto answer = co_await m_connection.removeFlow(id))
        co_return *answer;
    for (int i = 0; i < removalPolls; ++i) {
        co_await GuiLib::pause(removalPollPause);
        if (const auto there = co_await m_connection.getFlowList(); there && !there->contains(id))
            co_return true;
    }
    co_return false;
}

// Moves the users' rights on submit points and checkpoints to the new flow.
QFuture<void> FlowExchange::moveRights(QString fromId, QString toId)
{
    const auto path = co_await m_connection.getUserDatabase();
    ZECore::ClientUserDBManager users;
    if (!path || !users.openDatabase(*path) || !users.moveFlow(fromId, toId))
        tell(tr("Flow import problems"), tr("Users have lost their rights on '%1'.").arg(m_flows.flowNameById(toId)));
    emit m_flows.pointsChanged();
}

} // namespace Pictora
