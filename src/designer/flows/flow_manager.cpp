/*
 * Keeps the flows of this designer in step with the disk, the server and the canvas. loadFlows()
 * fills the map of views; from then on, what a view reports as edited is saved and noted as known
 * or unknown to the server. Work that waits for the server or the disk runs in coroutines, during
 * which a flow may go, so views are looked up again by id after a wait. The edited, unsaved and
 * last agreed versions are kept by id beside the views and have to change together with them.
 * Views have to leave the canvas before they are destroyed.
 */
#include "designer/flows/flow_manager.h"

#include "corekit/files/moved_data.h"
#include "corekit/text/name_text.h"
#include "designer/canvas/backing_folders.h"
#include "designer/canvas/canvas_edits.h"
#include "designer/canvas/flow_scene.h"
#include "designer/connection/server_operation_dialog.h"
#include "designer/widgets/background.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/dialogs.h"
#include "env/env_manager.h"
#include "env/xml_key.h"
#include "env/xml_values.h"
#include "platform/secrets.h"

#include <QGraphicsView>
#include <QSet>
#include <QTimer>

using namespace Qt::StringLiterals;
using GuiLib::readDesignerSetting;
using GuiLib::tell;
using GuiLib::writeDesignerSetting;
using ZECore::FlowObject;
using ZECore::FlowState;
using ZECore::XMLKey;
using ZECore::XMLValues;

namespace Pictora {

namespace {

const QString dataRootKey = u"General/LastApplicationDataRoot"_s;
const QString serverKey = u"General/LastServer"_s;

constexpr int saveAgainMilliseconds = 10000;
constexpr int followMilliseconds = 10000;

// The number of flows is divided by this: 1000 flows give a pause of 250 ms, and fewer than 4 give
// 0, so that nothing is batched.
constexpr int flowsPerMillisecondOfPause = 4;

// The first reason gets no dash, so a caller that shows a list puts one in front. Callers also use
// the empty result to see that there is no message at all.
QString reasons(const FlowValidator &validator)
{
    return (validator.messages + validator.fatalMessages).join(u"\n- "_s);
}

// Warns when two objects of the flow have the same id, and returns whether it did.
bool reportDuplicateObjectId(const ZECore::Flow &flow)
{
    QSet<QString> ids;
    for (const ZECore::FlowObject &object : flow.getFlowObjects()) {
        const QString id = object.getId();
        if (ids.contains(id)) {
            // The two texts are filled in by number, not by position: %2 comes first in the
            // sentence but takes the company, and %1 takes the id.
            tell(FlowView::tr("Internal Error"),
                 FlowView::tr("An internal error caused the flow design to become inconsistent. Please report this problem to "
                              "%2, including an overview of your editing actions leading to this error. Thank you for "
                              "your cooperation.\n\nDetails: duplicate element ID, %1.")
                     .arg(id, ZECore::EnvManager::displayCompany()));
            return true;
        }
        ids.insert(id);
    }
    return false;
}

} // namespace

FlowManager::FlowManager(FlowStore &store, OstrelConnection &connection, ServerOperationDialog &dialog, ShownFlows &shown)
    : m_store(store), m_connection(connection), m_dialog(dialog), m_shown(shown), m_follow(new QTimer(this)),
      m_batch(new QTimer(this))
{
    m_batch->setSingleShot(true);
    connect(m_batch, &QTimer::timeout, this, [this] {
        // The flag is cleared before the announcement, not after it. A listener may change a flow
        // while it is told, which sets the flag anew for the pause that has just begun, and
        // clearing it afterwards would lose that change.
        if (std::exchange(m_hasBatchedChange, false))
            announceChange();
    });
    auto *nextTry = new QTimer(this);
    connect(nextTry, &QTimer::timeout, this, &FlowManager::saveAgain);
    // This timer repeats from the start on. While no flow is unsaved, its runs do nothing.
    nextTry->start(saveAgainMilliseconds);
    // Unlike the timer for saving, this one fires once for each start and is not started here;
    // loadFlows() does that when there are flows to compare.
    m_follow->setSingleShot(true);
    m_follow->setInterval(followMilliseconds);
    connect(m_follow, &QTimer::timeout, this, &FlowManager::followRegularly);
    connect(&shown, &ShownFlows::changed, this, &FlowManager::compareOpened);
}

FlowManager::~FlowManager()
{
    // A flow that goes while it is shown would lead back here when this object is half gone.
    m_shown.show({});
}

// Merges the stored flows with those of the server and rebuilds all views from the result. When
// the merge gives nothing, the answer is false and the present views stay as they are.
QFuture<bool> FlowManager::loadFlows(QStringList fromServer)
{
    // Each server counts its flows from 1, so an id that was stored for another server means another flow here.
    const QString server = platform::installationSecret(u"server-id"_s);
    // Without an id of the server, or without a stored one to compare it with, the flows are taken
    // to belong to this server.
    const bool isSame = server.isEmpty() || readDesignerSetting(serverKey, server).toString() == server;
    const auto origin = isSame ? FlowStore::Origin::ThisServer : FlowStore::Origin::AnotherServer;
    if (!isSame)
        writeDesignerSetting(lastActiveFlowsKey, {});
    // The merge needs the ids of these flows, and replaceFlows() the versions from which their
    // edits came. Both are read here because rememberEdits() stores a new state further down.
    const QVariantMap edited = rememberedEdits();
    const auto merged = co_await m_store.merge(fromServer, edited.keys(), origin);
    if (!merged)
        co_return false;
    // The new server id is stored only when the merged flows are on the disk. After a failed write
    // the next load still finds the old id and treats the stored flows as those of another server
    // again.
    if (merged->isStored && !server.isEmpty())
        writeDesignerSetting(serverKey, server);
    // The views do not survive replaceFlows(), so what is shown is remembered by id.
    QStringList shownIds;
    for (const FlowView *view : m_shown.flows())
        shownIds << view->flowId();
    m_shown.show({});
    replaceFlows(merged->flows, edited);
    rememberEdits();
    m_follow->start();
    // Versions that the disk has not taken were carried over into the new views. They are tried at
    // once instead of at the next run of the timer.
    saveAgain();
    co_await followDataRoot();
    // The views are looked up only after the last wait, because a flow may go during it. Ids
    // without a flow are left out.
    QList<FlowView *> shown;
    for (const QString &id : std::as_const(shownIds))
        if (FlowView *view = flow(id))
            shown << view;
    m_shown.show(shown);
    reportMerge(*merged);
    emit statesInDoubt(flowIds());
    emit flowsChanged();
    emit pointsChanged();
    co_return true;
}

// Builds the views and the notes about edits and agreed versions anew. The list of unsaved ids
// stays, so that saving them is still retried.
void FlowManager::replaceFlows(const QList<StoredFlow> &flows, const QVariantMap &edited)
{
    QMap<QString, ZECore::FlowPtr> unsaved; // the disk has not taken them yet
    // The views hold the only copy of these contents, so they have to be taken out before the map
    // is cleared.
    for (const QString &id : std::as_const(m_unsaved))
        if (const FlowView *view = flow(id))
            unsaved[id] = view->flow();
    m_flows.clear();
    m_edited.clear();
    m_agreed.clear();
    // When its data have moved, the server has changed all flows itself.
    const bool isMoved = serverDataRoot() != readDesignerSetting(dataRootKey).toString();
    for (const StoredFlow &stored : flows) {
        const QString id = stored.flow->getId();
        // An unsaved version takes precedence over the stored one but keeps its path, so the next
        // save goes to the same file.
        add({stored.path, unsaved.value(id, stored.flow)});
        // For a flow without changes of its own, the server's version is the common one. For an
        // edited flow this is replaced below by the version from which the edit came; otherwise a
        // change made on the server meanwhile would pass for one that is known here.
        m_agreed[id] = QtFuture::makeReadyFuture(stored.serverVersion);
        if (!stored.isEdited && !unsaved.contains(id))
            continue;
        m_edited.insert(id);
        // Without a remembered version, whatever the server has is news.
        if (!isMoved)
            m_agreed[id] = QtFuture::makeReadyFuture(edited.value(id).toByteArray());
    }
}

// Tells what has not gone well, and sends the mended flows to the server.
void FlowManager::reportMerge(const MergeResult &merged)
{
    if (!merged.setAside.isEmpty()) {
        beginImportAtKeptFlows();
        tell(
            tr("Failed to load flow"),
            tr("These flows could not be read, or the server does not know them. They are kept in '%1'; packages can be imported "
               "from there.")
                .arg(m_store.backupFolder()),
            merged.setAside);
    }
    if (!merged.isStored)
        tell(tr("Flow not saved"), tr("The flows cannot be written to the disk. You can go on working; changes are kept, and "
                                      "written as soon as it works again."));
    QStringList mended;
    for (const QString &id : merged.repaired) {
        FlowView *view = flow(id);
        if (!view)
            continue;
        mended << view->flowName();
        // The edit is noted before the save. Should the save fail, saveAgain() asks isEdited()
        // whether to renew the time stamp.
        noteEdit(id);
        save(view, view->flow(), true); // newer than the server's
    }
    if (!mended.isEmpty())
        tell(tr("Corrupt flow definition"),
             tr("A corrupt flow definition has been encountered. Some flow objects have been removed from the flow.") +
                 u"\n\n"_s + tr("The flows as they were are kept in '%1'.").arg(m_store.backupFolder()),
             mended);
}

// When its data move, the server corrects the paths in its own flows. A flow with edits that it has not seen is corrected here.
QFuture<void> FlowManager::followDataRoot()
{
    const QString before = readDesignerSetting(dataRootKey).toString();
    const QString now = serverDataRoot();
    // An empty answer says nothing about a move, so the stored root is left alone until a real one
    // is known.
    if (now.isEmpty() || now == before)
        co_return;
    // Without an earlier root there is nothing to compare, and the present one is just stored
    // below.
    if (!before.isEmpty()) {
        const QFuture<ZECore::MovedData> compared = GuiLib::inBackground([=] { return ZECore::MovedData(before, now); });
        const auto data = co_await compared;
        // The correction is tried on a clone. The view gets the clone only where follow() says
        // yes, so other flows do not count as edited.
        for (FlowView *view : flows())
            if (const auto moved = view->flow()->clone(); data && data->follow(*moved))
                view->replaceFlow(moved->freeze(), true);
    }
    // The new root is stored only after the pending saves are through and none is left over.
    // Otherwise the old one stays, and the next load compares the two roots again.
    co_await m_store.flush();
    if (m_unsaved.isEmpty())
        writeDesignerSetting(dataRootKey, now);
}

// Creates the view, puts it into the map under its id and connects it. The map owns the view, so
// the reference is good until the flow is forgotten or the flows are loaded anew. Nothing is
// written to the disk here.
FlowView &FlowManager::add(const StoredFlow &stored)
{
    auto made = std::make_unique<FlowView>(stored.flow, stored.path, m_connection);
    FlowView &view = *made;
    const QString id = view.flowId();
    m_flows[id] = std::move(made);
    // The flag tells an edit that the server does not know from content that both sides now share.
    // The note about it is made before the save, since a retry of the save relies on it.
    connect(&view, &FlowView::edited, this, [this, &view](const ZECore::FlowPtr &flow, bool isNews) {
        if (isNews)
            noteEdit(flow->getId());
        else
            agreeOn(flow->getId(), flow);
        save(&view, flow, isNews);
        // A connection of a running flow is held there, too. Any later edit would make the versions look like the work of two.
        if (isNews && view.isActive())
            showServerVersion(flow->getId());
    });
    // The flag lives in the lambda, so there is one for each view. After the first warning the
    // check is skipped, and further edits of the same flow do not bring up the message again.
    connect(&view, &FlowView::edited, this, [isReported = false](const ZECore::FlowPtr &flow) mutable {
        if (!isReported)
            isReported = reportDuplicateObjectId(*flow);
    });
    connect(&view, &FlowView::nameEntered, this, [this, id](const QString &name) { renameFlow(id, name); });
    // The future of the previous rename is handed to the next one, which waits for it. Two quick
    // renames of a flow are therefore checked one after the other, in the order in which they were
    // made.
    connect(&view, &FlowView::renamed, this,
            [this, id](const QString &before) { m_renames[id] = agreeOnName(id, before, m_renames.value(id)); });
    connect(&view, &FlowView::externalEditorUsed, this, [this, id] { synchronizeFlow(id); });
    for (const auto change : {&FlowView::stateChanged, &FlowView::flowChanged})
        connect(&view, change, this, [this, id] {
            emit flowTouched(id);
            announceChange();
        });
    emit flowTouched(id);
    return view;
}

// Listeners look at all flows. The pause grows with their number, so that a change of all of them costs linear time.
void FlowManager::announceChange()
{
    // With 400 flows the first change is announced at once and starts a pause of 100 ms. All
    // changes within it only set the flag and lead to one announcement at its end.
    if (m_batch->isActive()) {
        m_hasBatchedChange = true;
        return;
    }
    // The pause starts before the signal goes out, so that a change made by a listener is batched
    // instead of announced from within this announcement.
    if (const int pause = int(m_flows.size()) / flowsPerMillisecondOfPause; pause > 0)
        m_batch->start(pause);
    emit flowsChanged();
}

// A failed save warns once for each flow. The edits stay in memory, and saveAgain() retries.
QFuture<void> FlowManager::save(QPointer<FlowView> view, ZECore::FlowPtr flow, bool renewTimeStamp)
{
    // Id and name are copied now because the view may be gone when the store answers. After the
    // wait nothing here touches the view.
    const QString id = view->flowId();
    const QString name = view->flowName();
    const auto saved = co_await m_store.save(flow, view->flowPath(), renewTimeStamp);
    if (saved == Reply::Yes)
        m_unsaved.removeAll(id);
    // An answer that is neither yes nor no leaves the list as it is. An id that is in the list
    // already has had its warning, so failed retries stay silent.
    if (saved != Reply::No || m_unsaved.contains(id))
        co_return;
    m_unsaved << id;
    tell(
        tr("Flow not saved"),
        tr("The changes to '%1' cannot be written to the disk. They are kept, and written as soon as it works again.").arg(name));
}

QStringList FlowManager::unsavedFlows() const
{
    QStringList names;
    for (const QString &id : m_unsaved)
        names << flowNameById(id);
    return names;
}

void FlowManager::saveAgain()
{
    // Iterates over a copy, because a save that finishes at once changes the list.
    for (const QString &id : QStringList(m_unsaved))
        if (FlowView *view = flow(id))
            save(view, view->flow(), isEdited(id));
}

QList<FlowView *> FlowManager::flows() const
{
    // The map is sorted by text. Among ids of one length, that is the order of their numbers.
    QMap<qsizetype, QList<FlowView *>> byLength;
    // The ids 2, 9 and 10 come from the map as 10, 2, 9. Collected by length they are 2, 9 and
    // then 10.
    for (const auto &[id, view] : m_flows)
        byLength[id.size()] << view.get();
    QList<FlowView *> views;
    for (const QList<FlowView *> &ofOneLength : std::as_const(byLength))
        views << ofOneLength;
    return views;
}

QStringList FlowManager::flowIds() const
{
    QStringList ids;
    for (const FlowView *view : flows())
        ids << view->flowId();
    return ids;
}

// Null for an unknown id. Callers that wait have to ask again afterwards instead of keeping the
// pointer.
FlowView *FlowManager::flow(const QString &id) const
{
    const auto found = m_flows.find(id);
    return found == m_flows.end() ? nullptr : found->second.get();
}

QString FlowManager::flowNameById(const QString &id) const
{
    const FlowView *view = flow(id);
    return view ? view->flowName() : QString();
}

QString FlowManager::elementName(const QString &flowId, const QString &elementId) const
{
    const FlowView *view = flow(flowId);
    return view ? view->flow()->getFlowObject(elementId).getName() : QString();
}

QString FlowManager::uniqueFlowName(const QString &name, const QString &exceptId) const
{
    QStringList taken;
    // The folder names count as taken beside the flow names. The flow to be renamed is left out,
    // or its own present name would be refused to it.
    for (const auto &[id, view] : m_flows)
        if (id != exceptId) // A flow whose folder others use keeps that folder's name when it is renamed.
            taken << view->flowName() << view->flow()->getFolderName();
    const QString base = name.isEmpty() ? tr("New flow") : name;
    QString unique = base;
    // When 'Scan' and 'Scan 1' are taken, 'Scan' becomes 'Scan 2'. The number is added to the name
    // as given, so a taken 'Scan 1' becomes 'Scan 1 1'.
    for (int number = 1; taken.contains(unique); ++number)
        unique = base + u' ' + QString::number(number);
    return unique;
}

QList<QuillonPoint> FlowManager::collectSubmitPoints() const
{
    QList<QuillonPoint> points;
    for (const FlowView *view : flows())
        for (const FlowObject &element : view->flow()->getFlowObjects())
            if (element.is(ZECore::ElementType::SubmitPoint) || element.is(ZECore::ElementType::Checkpoint))
                points.append({view->flowId(), element.getId(), view->flowName(), element.getName(),
                               element.is(ZECore::ElementType::Checkpoint)});
    return points;
}

QFuture<FlowView *> FlowManager::addFlow(std::shared_ptr<ZECore::Flow> flow)
{
    const ZECore::Lease hold = m_dialog.hold(tr("creating new flow"));
    const auto id = co_await m_connection.getUniqueId();
    if (!id || id->isEmpty()) {
        co_await giveUp(flow, tr("Failed to add flow"),
                        tr("Failed to add flow with the following message:\n\t") +
                            tr("Failed to receive the flow ID from server."));
        co_return nullptr;
    }
    flow->setId(*id);
    // The name is chosen after the wait for the id, so that flows which have come meanwhile count
    // as well.
    flow->setFlowName(uniqueFlowName(ZECore::sanitizeNameKeepTail(flow->getFlowName()).trimmed()));
    FlowObject header = flow->getHeader();
    if (header.getFieldAsString(XMLKey::DESCRIPTION).isEmpty())
        header.createField(XMLKey::DESCRIPTION)
            .setValue(tr("Created at %1").arg(QDateTime::currentDateTime().toString(u"dd MMM yyyy hh:mm:ss"_s)));

    // It is not validated: a new flow may be incomplete.
    const auto answer = co_await m_connection.submitFlow(flow->freeze(), false);
    const FlowValidator validator = answer ? FlowValidator::fromXml(answer->resultXml) : FlowValidator();
    // The flow counts as created only when there is an answer, its result text is empty and it
    // brings a flow. Without an answer the validator has no messages, and the general text is
    // shown.
    if (!answer || !answer->resultXml.isEmpty() || !answer->flow) {
        const QString why = answer && !reasons(validator).isEmpty()
                                ? tr("Flow creation failed due to the following reasons:") + u"\n\n- "_s + reasons(validator)
                                : tr("Failed to submit the flow to server. See log for the details");
        co_await giveUp(flow, tr("Flow creation failed"), why);
        co_return nullptr;
    }
    // From here on the flow as the server returned it is used, not the one that was submitted.
    co_return takeOver(answer->flow);
}

// A new flow that the server refuses is kept as a package, so that the user's work is not lost.
QFuture<void> FlowManager::giveUp(ZECore::FlowPtr flow, QString title, QString why)
{
    const QList<ZECore::FlowPtr> flows{flow};
    const auto stored = co_await m_store.keepPackages(flows);
    // A failed store and an empty list both end as an empty path. The message then does not
    // promise a package.
    const QString package = stored.value_or(QStringList()).value(0);
    if (!package.isEmpty())
        beginImportAtKeptFlows();
    tell(title,
         package.isEmpty() ? why : why + u"\n\n"_s + tr("The flow is kept in '%1'; it can be imported from there.").arg(package));
}

void FlowManager::beginImportAtKeptFlows() const
{
    writeDesignerSetting(lastImportKey, m_store.backupFolder());
}

FlowView *FlowManager::takeOver(std::shared_ptr<ZECore::Flow> flow)
{
    // It may have been noticed on the server before its answer came.
    FlowView *known = this->flow(flow->getId());
    FlowView &view = known ? *known : take(flow, FlowMaker::ThisDesigner);
    // This replaces whatever was on the canvas, also when the flow was known before.
    m_shown.show({&view});
    return &view;
}

FlowView &FlowManager::take(const std::shared_ptr<ZECore::Flow> &flow, FlowMaker maker)
{
    FlowView &view = add({m_store.nextFlowFileName(), flow->freeze()});
    // From here on the server's version is the one with which later changes are compared.
    agreeOn(view.flowId(), flow);
    // The server has the same content, so this is no edit and the time stamp stays.
    save(&view, view.flow(), false);
    view.setState(FlowState::Ready);
    emit statesInDoubt({view.flowId()});
    emit flowAdded(&view, maker);
    // This goes out directly and not through announceChange(), so a new flow is not held back by a
    // running pause.
    emit flowsChanged();
    if (view.hasSubmitPoints())
        emit pointsChanged();
    return view;
}

// Submits a flow that is ready and applies the answer to it. False stands for every way in which
// this can end without acceptance, including a flow that is gone after a wait.
QFuture<bool> FlowManager::synchronizeFlow(QString id)
{
    if (!flow(id) || flow(id)->state() != FlowState::Ready)
        co_return false;
    const auto settled = co_await settleVersions(QStringList(id));
    if (!settled || settled->isEmpty() || !flow(id))
        co_return false;
    // The dialog is held only from here on, because settling the versions may ask the user.
    const ZECore::Lease hold = m_dialog.hold(tr("synchronizing flow"));
    const ZECore::Lease handedOver = flow(id)->handOver();
    const auto ours = co_await forSubmission(id);
    // The outer check is for a wait without a result, the inner one for a flow that is gone.
    if (!ours || !*ours)
        co_return false;
    const auto answer = co_await m_connection.submitFlow(*ours, true);
    FlowView *view = flow(id);
    if (!answer || !view)
        co_return false;
    co_return view->applySubmissionResult(*answer).accepted;
}

// True says that the name is in place here, possibly with a number added, or was the same already.
// The server has not agreed yet at that moment; a refusal brings the old name back later.
QFuture<bool> FlowManager::renameFlow(QString id, QString name)
{
    FlowView *view = flow(id);
    if (!view)
        co_return false;
    const QString fit = uniqueFlowName(ZECore::sanitizeNameKeepTail(name).trimmed(), id);
    if (fit != view->flowName())
        // The change triggers agreeOnName(), which asks the server.
        edits::changeHeader(*view, XMLKey::NAME, fit);
    co_return true;
}

// After an edit, undo or redo of the name. When the server refuses it, the old one comes back.
QFuture<void> FlowManager::agreeOnName(QString id, QString before, QFuture<void> earlier)
{
    co_await earlier; // It makes the version that this one is to replace.
    const auto settled = co_await settle(QStringList(id));
    FlowView *view = flow(id);
    if (!settled || !view)
        co_return;
    // An empty list means that the flow may not be submitted, so the new name cannot be checked
    // and is taken back.
    if (settled->isEmpty()) {
        restoreName(id, before);
        co_return;
    }
    const ZECore::Lease hold = m_dialog.hold(tr("renaming flow"));
    const auto ours = co_await forSubmission(id);
    if (!ours || !*ours)
        co_return;
    const auto answer = co_await m_connection.submitFlowName(*ours);
    view = flow(id);
    if (!view)
        co_return;
    const FlowValidator validator = answer ? FlowValidator::fromXml(answer->resultXml) : FlowValidator();
    // Acceptance alone is not enough: a single message from the validator also counts as a refusal
    // of the name.
    if (answer && validator.accepted && reasons(validator).isEmpty()) {
        if (answer->flow)
            view->replaceFlow(answer->flow->freeze());
        co_return;
    }
    // The lines are worked out while the flow still has the refused content; restoreName() changes
    // it.
    const QStringList why = problemLines(*view->flow(), validator);
    restoreName(id, before);
    const QString text =
        answer ? tr("The given flow name has been rejected by %1 service. Original name restored. See the log messages for more "
                    "details.")
               : tr("%1 service has not answered, so the given flow name could not be checked. Original name restored.");
    tell(answer ? tr("Flow name rejected") : tr("Flow not renamed"), text.arg(ZECore::EnvManager::displayName()), why);
}

// Listeners look at all flows, so many are dropped together.
void FlowManager::forget(const QStringList &ids)
{
    // The views are destroyed when they are erased below, so they have to leave the canvas first.
    // The other shown flows stay on it.
    QList<FlowView *> shown = m_shown.flows();
    shown.removeIf([&](const FlowView *view) { return ids.contains(view->flowId()); });
    m_shown.show(shown);
    bool hadPoints = false;
    bool hadEdits = false;
    for (const QString &id : ids) {
        const auto found = m_flows.find(id);
        if (found == m_flows.end())
            continue;
        hadPoints |= found->second->hasSubmitPoints();
        hadEdits |= m_edited.remove(id);
        // The path is read from the view, so this has to come before the entry is erased.
        m_store.remove(found->second->flowPath());
        m_unsaved.removeAll(id);
        m_agreed.remove(id);
        m_flows.erase(found);
    }
    if (hadEdits)
        rememberEdits();
    // The signals wait until all the flows are out of the map, so a listener that asks for the
    // flows does not meet one that is about to go. Ids that were not known here are announced,
    // too.
    for (const QString &id : ids)
        emit flowRemoved(id);
    emit flowsChanged();
    if (hadPoints)
        emit pointsChanged();
}

void FlowManager::showFlows(const QStringList &ids)
{
    QList<FlowView *> views;
    for (const QString &id : ids)
        if (FlowView *view = flow(id))
            views << view;
    // Unknown ids are skipped. When none is left, the canvas keeps what it shows instead of
    // becoming empty.
    if (!views.isEmpty())
        m_shown.show(views);
}

bool FlowManager::isShown(const QString &id) const
{
    // Nothing may be in hand, and then the answer is false for any id.
    const FlowView *view = m_shown.inHand();
    return view && view->flowId() == id;
}

void FlowManager::showFlowElement(const QString &flowId, const QString &elementId)
{
    FlowView *view = flow(flowId);
    if (!view)
        return;
    // The flow is shown before the loop below asks its scene for the canvases that display it.
    // Where the scene has no item for the element, the view is not moved.
    m_shown.show({view});
    view->select({elementId});
    for (QGraphicsView *canvas : view->scene().views())
        if (const FlowItem *item = view->scene().flowItem(elementId))
            canvas->centerOn(item);
}

void FlowManager::showProblemJob(const QString &flowId, const QString &elementId)
{
    const FlowView *view = flow(flowId);
    const QList<FlowObject> folders =
        view ? view->flow()->getFlowObjects(ZECore::ElementType::ProblemFilesFolder) : QList<FlowObject>();
    // With several such folders the last one is taken. An unknown flow gives an empty list, and
    // showFlowElement() then does nothing.
    showFlowElement(flowId, folders.isEmpty() ? elementId : folders.last().getId());
}

} // namespace Pictora
