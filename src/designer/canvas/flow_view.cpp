/*
 * Keeps one flow with its selection, its state on the server and the server's objections, and
 * signals changes to the rest of the designer. The flow is not altered in place: a change works on
 * a clone, and the frozen result goes to show() or replaceFlow(). These swap it in, drop selected
 * ids that no longer exist, refresh the scene and then emit the signals. The scene is made on the
 * first call of scene(), so the other methods check for it before they use it.
 */
#include "designer/canvas/flow_view.h"

#include "designer/canvas/backing_folders.h"
#include "designer/canvas/flow_lock.h"
#include "designer/canvas/flow_scene.h"
#include "designer/elements/new_objects.h"

using namespace Qt::StringLiterals;
using ZECore::Flow;
using ZECore::FlowObject;
using ZECore::FlowPtr;
using ZECore::FlowState;

namespace Pictora {

namespace {

// Elements, or connections: the first one decides.
QStringList ofOneKind(const Flow &flow, const QStringList &ids)
{
    QStringList kept;
    QSet<QString> known;
    bool areElements = false;
    for (const QString &id : ids) {
        const FlowObject object = flow.getFlowObject(id);
        if (object.isNull() || known.contains(id))
            continue;
        // The first id that exists decides, not the first in the list. If e is an element and c
        // and d are connections, {c, e, d, c} gives {c, d}: e is of the other kind, and the second
        // c is a duplicate.
        if (kept.isEmpty())
            areElements = isElement(object);
        if (isElement(object) != areElements)
            continue;
        known.insert(id);
        kept << id;
    }
    return kept;
}

} // namespace

// Removes connections that lack an element at either end. Null means that there was nothing to
// remove, so the caller keeps its own flow and no clone is made. One pass is enough, because
// removing a connection takes no end from another.
FlowPtr repaired(const FlowPtr &flow)
{
    const auto isElementAt = [&flow](const QString &id) { return isElement(flow->getFlowObject(id)); };
    QStringList loose;
    for (const FlowObject &object : flow->getFlowObjects())
        if (!isElement(object) && !(isElementAt(object.sourceId()) && isElementAt(object.destinationId())))
            loose << object.getId();
    if (loose.isEmpty())
        return nullptr;
    const std::shared_ptr<Flow> whole = flow->clone();
    for (const QString &id : std::as_const(loose))
        whole->removeFlowObject(id);
    return whole->freeze();
}

FlowView::FlowView(FlowPtr flow, const QString &path, OstrelConnection &connection)
    : m_flow(std::move(flow)), m_path(path), m_connection(connection)
{
    // No signal is needed, since nobody can be connected to the view yet.
    if (const FlowPtr whole = repaired(m_flow))
        m_flow = whole;
}

FlowView::~FlowView() = default;

QString FlowView::flowId() const
{
    return m_flow->getId();
}

QString FlowView::flowName() const
{
    return m_flow->getFlowName();
}

ShownState FlowView::shownState() const
{
    // Doubt outranks the last known state, which may be out of date.
    if (m_isInDoubt)
        return ShownState::Undefined;
    switch (m_state) {
    case FlowState::Undefined:
        return ShownState::Undefined;
    case FlowState::Waiting:
        return ShownState::Waiting;
    case FlowState::Starting:
        return ShownState::Starting;
    case FlowState::Running:
        return ShownState::Running;
    case FlowState::Stopping:
        return ShownState::Stopping;
    case FlowState::Ready:
    case FlowState::CheckedOut:
        break;
    }
    // Reached only by a flow at rest. Objections outrank a lock, so a refused flow that is also
    // locked is shown as invalid.
    if (!m_validator.objectIds.isEmpty())
        return ShownState::Invalid;
    if (isLocked())
        return ShownState::Locked;
    return m_state == FlowState::Ready ? ShownState::Ready : ShownState::CheckedOut;
}

// The first reason that applies is given, so the narrower cases come before the general ones:
// running and locked before just running. An empty text is not the same as isEditable(), which
// also looks at whether the flow is handed over.
QString FlowView::whyNotEditable() const
{
    if (m_isInDoubt && isActive())
        return tr("The server does not answer, so nobody knows whether the flow is running.");
    if (m_state == FlowState::Stopping)
        return tr("Stopping. The flow can be changed when its jobs have finished.");
    if (m_state == FlowState::Waiting)
        return tr(
            "Waiting for its folders, its applications or disk space. Then the flow starts by itself. Deactivate it to keep it "
            "off.");
    if (isActive() && m_serverHasAnother)
        return tr("Another version is running, without what was changed here. Deactivate the flow to go on with yours.");
    if (isActive() && isLocked())
        return tr("Running and locked. Deactivate and unlock the flow to change it.");
    if (isActive())
        return tr("Running. Deactivate the flow to change it.");
    if (isLocked())
        return tr("Locked. Unlock the flow to change it.");
    return {};
}

void FlowView::setState(FlowState state)
{
    if (state == m_state)
        return;
    const FlowState before = std::exchange(m_state, state);
    // What the server has refused no longer matters when the flow runs, started by another designer, for example. It may also
    // have refused the flow only because that was stopping, but then it has nothing against single elements.
    if (state == FlowState::Running)
        m_validator = FlowValidator();
    else if (before == FlowState::Stopping)
        m_validator.messages.clear();
    emit stateChanged();
}

void FlowView::setServerHasAnother(bool hasAnother)
{
    if (std::exchange(m_serverHasAnother, hasAnother) != hasAnother)
        emit stateChanged();
}

void FlowView::setInDoubt(bool isInDoubt)
{
    if (std::exchange(m_isInDoubt, isInDoubt) != isInDoubt)
        emit stateChanged();
}

bool FlowView::isEditable() const
{
    // The number of open leases must be zero as well.
    return (m_state == FlowState::Ready || m_state == FlowState::CheckedOut) && !m_handedOver && !isLocked();
}

bool FlowView::isActive() const
{
    return ZECore::isActive(m_state);
}

bool FlowView::hasSubmitPoints() const
{
    return !m_flow->getFlowObjects(ZECore::ElementType::SubmitPoint).isEmpty() ||
           !m_flow->getFlowObjects(ZECore::ElementType::Checkpoint).isEmpty();
}

bool FlowView::isLocked() const
{
    return FlowLock::isLocked(m_flow->getHeader());
}

bool FlowView::isLockedWithPassword() const
{
    return FlowLock::hasPassword(m_flow->getHeader());
}

void FlowView::lock(const QString &password)
{
    changeWithoutStep([&](Flow &flow) { FlowLock::lock(flow.getHeader(), password); });
    // show() does not announce the state, but a lock changes both shownState() and isEditable().
    emit stateChanged();
}

bool FlowView::unlock(const QString &password)
{
    // The password is tried on a clone. If it is wrong, the clone is dropped, and the flow and its
    // listeners notice nothing.
    const std::shared_ptr<Flow> flow = m_flow->clone();
    if (!FlowLock::unlock(flow->getHeader(), password))
        return false;
    show(flow->freeze(), m_selected);
    emit stateChanged();
    return true;
}

void FlowView::changeWithoutStep(const std::function<void(Flow &)> &change)
{
    // Whoever still holds the old flow sees it unchanged, because only the clone is altered.
    const std::shared_ptr<Flow> flow = m_flow->clone();
    change(*flow);
    show(flow->freeze(), m_selected);
}

// Blocks editing until the lease is given back. Leases are counted, so with two of them the flow
// can be edited again only after both have ended.
ZECore::Lease FlowView::handOver()
{
    ++m_handedOver;
    emit stateChanged();
    // The lease may outlive the view, and then there is nothing left to count down.
    return ZECore::Lease([view = QPointer(this)] {
        if (!view)
            return;
        --view->m_handedOver;
        emit view->stateChanged();
    });
}

// Takes in a flow that did not come from an edit here, so its connections are checked first.
// Unlike show(), it leaves the validator alone, which applySubmissionResult() has set just before.
void FlowView::replaceFlow(FlowPtr flow, bool isNews)
{
    if (const FlowPtr whole = repaired(flow))
        flow = whole;
    m_flow = std::move(flow);
    m_selected = ofOneKind(*m_flow, m_selected);
    if (m_scene)
        m_scene->showFlow();
    emit edited(m_flow, isNews);
    emit flowChanged();
    announceFolders();
}

// When the server refuses a flow we keep ours, whose time stamp marks it as newer than the server's.
const FlowValidator &FlowView::applySubmissionResult(const SubmitAnswer &answer)
{
    m_validator = FlowValidator::fromXml(answer.resultXml);
    // Only an answer without a result text brings in its flow.
    if (answer.resultXml.isEmpty() && answer.flow)
        replaceFlow(answer.flow->freeze());
    // This follows the replacement, because select() drops ids that the current flow does not
    // have.
    if (!m_validator.objectIds.isEmpty())
        select({m_validator.objectIds.first()});
    // select() does nothing when that object is selected already, so the scene is refreshed here
    // in any case.
    if (m_scene)
        m_scene->showFlow();
    emit flowChanged();
    emit stateChanged();
    return m_validator;
}

void FlowView::setRefusedFields(const QString &objectId, const QStringList &fields)
{
    // The messages are compared before and after, so an answer that changes nothing causes no
    // redrawing.
    const QMap<QString, QString> before = m_validator.messagesOf(objectId);
    m_validator.setRefusedFields(objectId, fields);
    if (m_validator.messagesOf(objectId) == before)
        return;
    // The answer comes at any time, and showFlow() would end a drag or the typing of a name.
    if (m_scene)
        m_scene->showSelection();
    emit flowChanged();
}

// An edit, undo or redo.
void FlowView::show(FlowPtr flow, const QStringList &selection)
{
    // The old flow is kept to the end, to compare the objects and the name.
    const FlowPtr before = std::exchange(m_flow, std::move(flow));
    m_validator.forgetChanged(*before, *m_flow);
    m_selected = ofOneKind(*m_flow, selection);
    if (m_scene)
        m_scene->showFlow();
    // The flow, the selection and the scene are up to date before the first signal, so listeners
    // can read any of them.
    emit edited(m_flow, true);
    emit flowChanged();
    emit selectionChanged();
    announceFolders();
    // The signal carries the old name. The new one is in flowName().
    if (flowName() != before->getFlowName())
        emit renamed(before->getFlowName());
}

void FlowView::select(const QStringList &ids)
{
    const QStringList wanted = ofOneKind(*m_flow, ids);
    // The order counts: {a, b} and {b, a} differ, because the first id is the one that F2 renames.
    // Returning early also keeps a listener that selects the same ids from starting a loop.
    if (wanted == m_selected)
        return;
    m_selected = wanted;
    if (m_scene)
        m_scene->showSelection();
    emit selectionChanged();
    announceFolders();
}

void FlowView::reveal()
{
    if (!m_scene)
        return;
    if (m_selected.isEmpty())
        m_scene->revealAny();
    else
        m_scene->reveal(m_selected);
}

bool FlowView::isInHand() const
{
    return m_scene && (m_scene->isNaming() || m_scene->followsPointer());
}

void FlowView::setSearchHits(const QStringList &ids)
{
    m_searchHits = ids;
    if (m_scene)
        m_scene->showSelection();
}

QList<BackingFolderInfo> FlowView::backingFolders(bool forSamples) const
{
    QList<BackingFolderInfo> folders;
    // An element without a folder is left out. The test uses the ordinary folder even when the one
    // for samples is asked for.
    for (const FlowObject &element : m_flow->getFlowObjects())
        if (hasBackingFolder(element) && !backingFolder(element).isEmpty())
            folders << BackingFolderInfo{backingFolder(element, forSamples), flowId(), element.getId(), element.getName()};
    return folders;
}

QList<BackingFolderInfo> FlowView::selectedBackingFolders() const
{
    QList<BackingFolderInfo> folders;
    for (const QString &id : m_selected) {
        const FlowObject element = m_flow->getFlowObject(id);
        if (!hasBackingFolder(element))
            continue;
        // Each selected element with a backing folder gets an entry, whatever path is found, and
        // in the order of the selection.
        folders << BackingFolderInfo{existingBackingFolder(element), flowId(), id, element.getName()};
    }
    return folders;
}

void FlowView::folderAppeared(const QString &element)
{
    // There may be no scene yet, or no item for this element any more.
    if (FlowItem *item = m_scene ? m_scene->flowItem(element) : nullptr)
        item->recheck();
    // The flow is the same, but what is drawn of it may differ. FlowTiles marks its picture as
    // stale on this signal, for example.
    emit flowChanged();
    announceFolders();
}

void FlowView::announceFolders()
{
    const QList<BackingFolderInfo> folders = selectedBackingFolders();
    // This runs after changes of the flow, the selection and the folders, and many of them leave
    // the list as it was. Only a different list is sent.
    if (folders == m_shownFolders)
        return;
    m_shownFolders = folders;
    emit selectedBackingFoldersChanged(flowId(), folders);
}

FlowScene &FlowView::scene()
{
    if (!m_scene)
        m_scene = std::make_unique<FlowScene>(*this, m_connection);
    return *m_scene;
}

} // namespace Pictora
