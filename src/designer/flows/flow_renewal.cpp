#include "designer/flows/flow_renewal.h"

#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/flow/conversion_tables.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/users/user_db.h"
#include "designer/canvas/backing_folders.h"
#include "designer/connection/server_operation_dialog.h"
#include "designer/widgets/background.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/dialogs.h"
#include "designer/wizard/flow_package.h"
#include "env/env_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/settings_store.h"
#include "platform/single_instance.h"

#include <QDir>
#include <QSettings>

using namespace Qt::StringLiterals;
using GuiLib::Question;
using GuiLib::tell;
using ZECore::EnvManager;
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

// What a designer that was killed has left to do.
struct OpenWork
{
    // The flow that is being replaced. It may have been removed and not yet imported.
    QString flowId;
    QString package;

    // The names of the flows that run again in the end, since their ids change.
    QStringList running;

    static OpenWork load()
    {
        const QVariantMap stored = GuiLib::readDesignerSetting(key).toMap();
        return {stored[u"Flow"_s].toString(), stored[u"Package"_s].toString(), stored[u"Running"_s].toStringList()};
    }

    void save() const
    {
        GuiLib::writeDesignerSetting(key, QVariantMap{{u"Flow"_s, flowId}, {u"Package"_s, package}, {u"Running"_s, running}});
    }

    static void setReplaced(const QString &flowId, const QString &package)
    {
        OpenWork work = load();
        work.flowId = flowId;
        work.package = package;
        work.save();
    }

private:
    static inline const QString key = u"General/FlowRenewal"_s;
};

Question versionChangeQuestion()
{
    const QString name = EnvManager::displayName();
    Question question;
    question.title = FlowRenewal::tr("%1 version change detected - adjust existing flows").arg(name);
    question.text = FlowRenewal::tr("A %1 version change has been detected. %1 will export your existing flows to a backup "
                                    "location in the application data root, and then re-import them to ensure full "
                                    "compatibility with this %1 version. All active flows will be deactivated to perform "
                                    "this operation.")
                        .arg(name);
    question.buttons << FlowRenewal::tr("Proceed") << FlowRenewal::tr("Cancel");
    return question;
}

// Empty when the folder cannot be made. The user has then been told.
QString makeBackupFolder()
{
    const QString all = EnvManager::applicationDataPath() + u"/backup"_s;
    const QString folder = all + u'/' + QDateTime::currentDateTime().toString(u"yyyy-MM-dd--HH-mm-ss"_s);
    if (!QDir().mkpath(all))
        tell(FlowRenewal::tr("Failed to create flows backup folder"),
             FlowRenewal::tr("Failed to create flows backup folder: %1").arg(all));
    else if (!QDir().mkpath(folder))
        tell(FlowRenewal::tr("Failed to create flows backup subfolder"),
             FlowRenewal::tr("Failed to create flows backup subfolder: %1").arg(folder));
    else
        return folder;
    return {};
}

bool isEmpty(const QString &folder)
{
    return ZECore::namesIn(folder, ZECore::Names::OfVisible).isEmpty();
}

// Counts problem jobs too, and jobs that were received but not yet passed on. A folder that does not answer may hold some.
bool hasJobs(const FlowView &view)
{
    const auto isFilled = [](const BackingFolderInfo &folder) {
        return ZECore::FileHandler::ask(isEmpty, folder.folderPath) != true;
    };
    return std::ranges::any_of(view.backingFolders(), isFilled) || countFilesOf({view.flow()}) > 0;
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

// The import would leave out such an element with all its connections. Those of older types get their new one there.
bool lacksTool(const ZECore::Flow &flow)
{
    const auto isKnown = [](const QString &type) {
        return !ZECore::FlowStaticInfoManager::instance().getStaticObject(type).isNull();
    };
    return std::ranges::any_of(flow.getFlowObjects(), [&](const ZECore::FlowObject &object) {
        const conversion::TypeRule *rule = conversion::findType(object.getType());
        const QString successor = rule ? QString::fromLatin1(rule->newType) : conversion::renamedType(object.getType());
        return !isKnown(object.getType()) && !isKnown(successor);
    });
}

std::unique_ptr<QSettings> serverSettings()
{
    return platform::openSettings(platform::SettingsScope::Machine, EnvManager::serverId());
}

} // namespace

FlowRenewal::FlowRenewal(FlowManager &flows, FlowExchange &exchange, FlowActivation &activation, OstrelConnection &connection,
                         ServerOperationDialog &dialog)
    : m_flows(flows), m_exchange(exchange), m_activation(activation), m_connection(connection), m_dialog(dialog)
{
}

// The mark stays when the backup was cancelled or had no folder, so that the next start offers it again.
QFuture<bool> FlowRenewal::backupFlowsAfterVersionChange()
{
    co_await finishRenewal();
    // The designer that asks first renews all flows. A second one would stop and replace them once more.
    const platform::SingleInstance renewer(u"FlowRenewal"_s, QFileInfo(serverSettings()->fileName()).path());
    if (renewer.isRunning())
        co_return true;
    if (serverSettings()->value(XMLKey::VERSIONCHANGED).toString() != XMLValues::YES)
        co_return true;
    if (m_flows.flows().isEmpty()) {
        co_await m_connection.noteFlowsRenewed();
        co_return true;
    }
    const Question question = versionChangeQuestion();
    if (const auto answer = co_await GuiLib::ask(question); answer != 0)
        co_return false;
    const QString folder = makeBackupFolder();
    if (folder.isEmpty())
        co_return true;
    // Blocks edits, which would be lost with the old flow.
    ZECore::Lease hold = m_dialog.hold(tr("exporting flow"));
    // It may ask, and later nobody may be there to answer while the flows stand still.
    const auto settled = co_await m_flows.settleVersions(m_flows.flowIds());
    OpenWork work = OpenWork::load();
    for (const FlowView *view : m_flows.flows())
        if (view->isActive() && view->state() != ZECore::FlowState::Stopping)
            work.running << view->flowName();
    work.save();
    co_await m_activation.stopProcessing(true);
    // Flows that have not stopped by then are only exported.
    for (int i = 0; i < stoppingPolls && m_activation.isAnyFlowStopping() && !m_dialog.wasCancelled(); ++i)
        co_await GuiLib::pause(stoppingPollPause);
    co_await renewAll(folder, settled.value_or(QStringList()));
    const bool isComplete = !m_dialog.wasCancelled();
    m_activation.setProcessing(true);
    QStringList again;
    for (const FlowView *view : m_flows.flows())
        if (work.running.contains(view->flowName()))
            again << view->flowId();
    hold.release(); // also after Cancel the flows start again
    co_await m_activation.startFlows(again);
    OpenWork().save();
    // Last, so that a designer that is killed before finds out which flows have to run again.
    if (isComplete)
        co_await m_connection.noteFlowsRenewed();
    co_return true;
}

// One flow after the other. Each package is read back before its flow is removed.
QFuture<void> FlowRenewal::renewAll(QString folder, QStringList settled)
{
    const QStringList ids = m_flows.flowIds();
    QStringList missing;
    QStringList left;
    QStringList written;
    for (const QString &id : ids) {
        if (m_dialog.wasCancelled())
            break;
        const QString name = m_flows.flowNameById(id);
        if (!settled.contains(id)) {
            missing << name;
            continue;
        }
        m_dialog.setOperation(tr("renewing flow %1 of %2").arg(ids.indexOf(id) + 1).arg(ids.size()));
        written << unusedPackagePath(folder, name, written);
        m_flows.awaitSuccessor(id);
        if (const auto isExported = co_await exportOne(id, written.last()); isExported != Reply::Yes)
            missing << name;
        else if (const auto isReplaced = co_await replaceOne(id, written.last()); isReplaced != Reply::Yes)
            left << name;
    }
    m_flows.awaitSuccessor({});
    const QString title = versionChangeQuestion().title;
    if (!left.isEmpty())
        tell(title,
             tr("These flows are in the backup and stay as they are: they have jobs in their folders, other flows use their "
                "folders, another version of them is running, a tool that they use is missing, or they could not be imported."),
             left);
    if (!missing.isEmpty())
        tell(title, tr("These flows stay as they are. They could not be exported, so the backup is without them."), missing);
}

QFuture<bool> FlowRenewal::exportOne(QString id, QString path)
{
    const auto exported = co_await m_exchange.exportOne(id, path);
    if (!exported || !exported->isAnswered || !exported->reason.isEmpty())
        co_return false;
    const auto packed = flowInPackage(path);
    co_return packed && packed->getFlowName() == m_flows.flowNameById(id);
}

// False when the flow stays as it is, or could not be imported.
QFuture<bool> FlowRenewal::replaceOne(QString id, QString path)
{
    const FlowView *view = m_flows.flow(id);
    if (!view || view->isActive() || hasJobs(*view) || feedsAnother(*view, m_flows.flows()) || lacksTool(*view->flow()) ||
        m_dialog.wasCancelled())
        co_return false;
    OpenWork::setReplaced(id, path);
    // Whoever comes after a crash has to know of the package before the flow is gone.
    co_await GuiLib::inBackground(GuiLib::storeDesignerSettings);
    if (const auto isRemoved = co_await removeFromServer(id); isRemoved != Reply::Yes)
        co_return false;
    m_flows.forget({id});
    const auto isImported = co_await bringBack(id, path);
    co_return isImported == Reply::Yes;
}

// False when the flow had to be restored from its package directly, or could not be brought back.
QFuture<bool> FlowRenewal::bringBack(QString id, QString path)
{
    const QList<FlowView *> others = m_flows.flows();
    co_await m_exchange.importFlows(QStringList(path));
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
        OpenWork::setReplaced({}, {});
    }
    co_return isImported;
}

// After a designer that was killed while it replaced a flow.
QFuture<void> FlowRenewal::finishRenewal()
{
    const OpenWork work = OpenWork::load();
    const auto packed = work.flowId.isEmpty() ? nullptr : flowInPackage(work.package);
    if (!packed)
        co_return;
    const ZECore::Lease hold = m_dialog.hold(tr("importing flow"));
    QString presentId;
    for (const FlowView *view : m_flows.flows())
        if (view->flowId() == work.flowId || view->flowName() == packed->getFlowName())
            presentId = view->flowId();
    if (presentId.isEmpty()) {
        co_await bringBack(work.flowId, work.package);
        co_return;
    }
    if (presentId != work.flowId)
        co_await moveRights(work.flowId, presentId);
    OpenWork::setReplaced({}, {});
}

// Cancel interrupts the call, but the server may go on and remove the flow.
QFuture<bool> FlowRenewal::removeFromServer(QString id)
{
    if (const auto answer = co_await m_connection.removeFlowWithoutFiles(id); answer != Reply::None)
        co_return answer == Reply::Yes;
    for (int i = 0; i < removalPolls; ++i) {
        co_await GuiLib::pause(removalPollPause);
        if (const auto there = co_await m_connection.getFlowList(); there && !there->contains(id))
            co_return true;
    }
    co_return false;
}

// Moves the users' rights on submit points and checkpoints to the new flow.
QFuture<void> FlowRenewal::moveRights(QString fromId, QString toId)
{
    const auto path = co_await m_connection.getUserDatabase();
    ZECore::ClientUserDBManager users;
    if (!path || !users.openDatabase(*path) || !users.moveFlow(fromId, toId))
        tell(tr("Flow import problems"), tr("Users have lost their rights on '%1'.").arg(m_flows.flowNameById(toId)));
    m_flows.announcePoints();
}

} // namespace Pictora
