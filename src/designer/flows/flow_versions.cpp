// How the flow manager keeps in step with the server's flows, which other designers change too.
#include "designer/connection/server_operation_dialog.h"
#include "designer/flows/flow_manager.h"
#include "designer/widgets/background.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/dialogs.h"
#include "env/xml_key.h"

using namespace Qt::StringLiterals;
using ZECore::versionOf;

namespace Pictora {

namespace {

// Of the flows with changes that the server does not know, the versions that it had when they began.
const QString editsKey = u"General/EditedFlows"_s;

// Leaves out the header: a lock that was set while the flow runs makes no other flow of it. Nor does the place that the server
// has given to a new folder, when its answer was lost.
QStringList drawingOf(const ZECore::Flow &flow)
{
    QStringList objects;
    for (const ZECore::FlowObject &object : flow.getFlowObjects()) {
        const ZECore::FlowObject drawn = object.copy();
        if (drawn.hasField(ZECore::XMLKey::PATH))
            drawn.getField(ZECore::XMLKey::PATH).removeProperty(ZECore::XMLKey::AUTOMANAGEDPATH);
        objects << drawn.toXmlString();
    }
    return objects;
}

// A lock counts only where the other designer has set one.
bool hasSameHeader(const ZECore::Flow &theirs, const ZECore::Flow &ours)
{
    if (theirs.getHeader().getFieldAsBool(ZECore::XMLKey::LOCKED))
        return theirs.getHeader().toXmlString() == ours.getHeader().toXmlString();
    const auto withoutLock = [](const ZECore::Flow &flow) {
        ZECore::FlowObject header = flow.getHeader().copy();
        header.removeField(ZECore::XMLKey::LOCKED);
        return header.toXmlString();
    };
    return withoutLock(theirs) == withoutLock(ours);
}

// A large flow takes a second, so this is done beside the window.
std::shared_ptr<ZECore::Flow> readFlow(const std::optional<QString> &xml)
{
    return xml ? ZECore::Flow::openFromString(*xml) : nullptr;
}

QByteArray versionOfFlow(const ZECore::FlowPtr &flow)
{
    return versionOf(flow->toXmlString());
}

// What the server has, beside what is shown.
struct ServerVersion
{
    // Null when it is no flow, or when nothing has changed on either side.
    std::shared_ptr<ZECore::Flow> flow;

    QByteArray version;

    // True when this is not the version that both sides last had in common.
    bool isNews = false;

    bool isOurs = false;
    bool isDrawnLikeOurs = false;

    // They differ in the time stamp and our lock at most.
    bool saysTheSame = false;
};

ServerVersion compare(const QString &xml, const QByteArray &agreed, const ZECore::FlowPtr &ours, bool isEdited)
{
    if (!isEdited && versionOf(xml) == agreed)
        return {};
    const auto there = ZECore::Flow::openFromString(xml);
    if (!there)
        return {};
    const QByteArray version = versionOfFlow(there);
    const bool isDrawnLikeOurs = drawingOf(*there) == drawingOf(*ours);
    return {.flow = there,
            .version = version,
            .isNews = version != agreed,
            .isOurs = version == versionOfFlow(ours),
            .isDrawnLikeOurs = isDrawnLikeOurs,
            .saysTheSame = isDrawnLikeOurs && hasSameHeader(*there, *ours)};
}

} // namespace

void FlowManager::agreeOn(const QString &id, const ZECore::FlowPtr &flow)
{
    m_agreed[id] = GuiLib::inBackground(versionOfFlow, flow);
    if (FlowView *view = this->flow(id))
        view->setServerHasAnother(false);
    if (m_edited.remove(id))
        rememberEdits();
}

QFuture<ZECore::FlowPtr> FlowManager::forSubmission(QString id)
{
    const auto agreed = co_await m_agreed.value(id);
    const FlowView *view = flow(id);
    if (!view || !agreed)
        co_return view ? view->flow() : nullptr;
    const std::shared_ptr<ZECore::Flow> marked = view->flow()->clone();
    marked->setReplacedVersion(*agreed);
    co_return marked->freeze();
}

// When nothing else was changed, the flow is the server's again, and follows what others do to it.
QFuture<void> FlowManager::restoreName(QString id, QString name)
{
    const std::shared_ptr<ZECore::Flow> changed = flow(id)->flow()->clone();
    changed->setFlowName(name);
    const ZECore::FlowPtr restored = changed->freeze();
    flow(id)->replaceFlow(restored, true);
    const auto agreed = co_await m_agreed.value(id);
    const auto version = co_await GuiLib::inBackground(versionOfFlow, restored);
    if (!agreed || version != agreed || !flow(id) || flow(id)->flow() != restored)
        co_return;
    agreeOn(id, restored);
    save(flow(id), restored, false);
}

void FlowManager::noteEdit(const QString &id)
{
    if (m_edited.contains(id))
        return;
    m_edited.insert(id);
    rememberEdits();
}

QVariantMap FlowManager::rememberedEdits()
{
    return GuiLib::readDesignerSetting(editsKey).toMap();
}

QFuture<void> FlowManager::rememberEdits()
{
    // The version of a large flow may still be worked out.
    const QStringList edited = m_edited.values();
    for (const QString &id : edited)
        co_await m_agreed.value(id);
    QVariantMap edits;
    for (const QString &id : std::as_const(m_edited))
        if (const QFuture<QByteArray> agreed = m_agreed.value(id); agreed.isFinished() && agreed.resultCount() > 0)
            edits[id] = agreed.result();
    GuiLib::writeDesignerSetting(editsKey, edits);
}

QFuture<void> FlowManager::resynchronize()
{
    emit statesInDoubt(flowIds());
    co_await followOthers();
}

QFuture<void> FlowManager::followRegularly()
{
    co_await m_connection.idle();
    if (!m_dialog.isHeld())
        co_await followOthers();
    m_follow->start();
}

QFuture<void> FlowManager::followOthers()
{
    const QStringList known = flowIds();
    const auto there = co_await m_connection.getFlowList();
    // An operation of our own that has begun meanwhile shows its result itself.
    if (there && !m_dialog.isHeld()) {
        QStringList deleted = known;
        deleted.removeIf([&](const QString &id) { return there->contains(id) || !flow(id); });
        co_await dropDeleted(deleted);
        for (const QString &id : *there) {
            if (flow(id))
                continue;
            const auto xml = co_await m_connection.getFlowById(id);
            const auto created = co_await GuiLib::inBackground(readFlow, xml);
            if (created && *created && !flow(id) && !m_dialog.isHeld())
                take(*created, FlowMaker::AnotherDesigner);
        }
    }
    // Texts may be large, so only those of changed flows are read. A flow that was changed here is compared before it is sent.
    QStringList ids = flowIds();
    ids.removeIf([this](const QString &id) { return isEdited(id) && !flow(id)->isActive(); });
    const auto versions = co_await m_connection.getFlowVersions(ids);
    for (qsizetype i = 0; versions && i < ids.size(); ++i) {
        const auto agreed = co_await m_agreed.value(ids[i]);
        if (m_dialog.isHeld())
            co_return;
        if (versions->value(i).toLatin1() != agreed.value_or(QByteArray()))
            co_await showServerVersion(ids[i]);
    }
}

// A flow stays until its package can be stored, and when it was edited meanwhile.
QFuture<void> FlowManager::dropDeleted(QStringList ids)
{
    if (ids.isEmpty())
        co_return;
    QList<ZECore::FlowPtr> flows;
    for (const QString &id : ids)
        flows << flow(id)->flow();
    const auto stored = co_await m_store.keepPackages(flows);
    ids.clear();
    QStringList edited;
    for (qsizetype i = 0; i < flows.size(); ++i) {
        const QString id = flows[i]->getId();
        if (!flow(id) || flow(id)->flow() != flows[i] || stored.value_or(QStringList()).value(i).isEmpty())
            continue;
        if (m_edited.contains(id))
            edited << flowNameById(id);
        ids << id;
    }
    if (!ids.isEmpty())
        forget(ids);
    if (edited.isEmpty())
        co_return;
    beginImportAtKeptFlows();
    GuiLib::tell(tr("Flow removed"),
                 tr("Another designer has deleted these flows, which were changed here. They are kept in '%1' and can be "
                    "imported from there.")
                     .arg(m_store.backupFolder()),
                 edited);
}

// Another designer may have changed the flow since we saw it last. While the server is busy for us, this can wait.
QFuture<void> FlowManager::compareOpened()
{
    const QPointer<FlowView> opened = m_shown.current();
    co_await m_connection.idle();
    if (opened && opened == m_shown.current() && !m_dialog.isHeld())
        showServerVersion(opened->flowId());
}

QFuture<FlowManager::Comparison> FlowManager::showServerVersion(QString id)
{
    ServerVersion there;
    ZECore::FlowPtr compared;
    // When ours changes meanwhile, by an edit or by the server's answer to another call, both are compared anew.
    while (flow(id) && flow(id)->flow() != compared) {
        compared = flow(id)->flow();
        const auto xml = co_await m_connection.getFlowById(id);
        if (!xml)
            co_return Comparison::NoAnswer;
        const auto agreed = co_await m_agreed.value(id);
        const auto found = co_await GuiLib::inBackground(compare, *xml, agreed.value_or(QByteArray()), compared, isEdited(id));
        there = found.value_or(ServerVersion());
    }
    FlowView *view = flow(id);
    if (!there.flow || !view)
        co_return Comparison::Agreed;
    if (view->isInHand() && !m_dialog.isHeld()) // Nobody waits for the answer, and the next look finds the other version, too.
        co_return Comparison::Agreed;
    if (there.isNews && there.saysTheSame && !view->isLocked()) {
        view->replaceFlow(there.flow->freeze()); // It also says where the folders are.
    } else if (there.isOurs) {
        agreeOn(id, there.flow);
        // Since the edit our file counts as newer than the server's flow, whoever changes that next.
        save(view, compared, false);
    } else if (there.isNews && !isEdited(id)) {
        replaceVersion(*view, there.flow);
    }
    if (!isEdited(id))
        co_return Comparison::Agreed;
    view->setServerHasAnother(!there.isDrawnLikeOurs);
    if (there.isNews && there.saysTheSame) {
        // When we hold a connection of a running flow, the server does so in its version, too.
        m_agreed[id] = QtFuture::makeReadyFuture(there.version);
        rememberEdits();
        co_return Comparison::Agreed;
    }
    co_return there.isNews ? Comparison::Disputed : Comparison::Agreed;
}

// Undoing older steps would take back what the other designer has done.
void FlowManager::replaceVersion(FlowView &view, const std::shared_ptr<ZECore::Flow> &theirs)
{
    view.undoStack().clear();
    view.replaceFlow(theirs->freeze());
    // The view may have had to repair it.
    agreeOn(view.flowId(), theirs);
}

QFuture<QStringList> FlowManager::settleVersions(QStringList ids)
{
    // A new name that is still on its way to the server makes another version there.
    for (const QString &id : std::as_const(ids))
        co_await m_renames.value(id);
    const auto settled = co_await settle(ids);
    co_return settled.value_or(QStringList());
}

QFuture<QStringList> FlowManager::settle(QStringList ids)
{
    QStringList disputed;
    QStringList names;
    {
        const ZECore::Lease hold = m_dialog.hold(tr("comparing flows"));
        for (qsizetype i = 0; i < ids.size() && !m_dialog.wasCancelled(); ++i) {
            const QString id = ids[i];
            if (ids.size() > 1)
                m_dialog.setOperation(tr("comparing flow %1 of %2").arg(i + 1).arg(ids.size()));
            const auto result = co_await showServerVersion(id);
            if (result == Comparison::NoAnswer)
                break; // the operation itself will say so
            if (result != Comparison::Disputed)
                continue;
            disputed << id;
            names << flowNameById(id);
        }
        if (m_dialog.wasCancelled())
            co_return {};
    }
    if (disputed.isEmpty())
        co_return ids;
    GuiLib::Question question;
    question.title = tr("Flow changed by another designer");
    question.text = tr("Another designer has changed these flows since you began to change them:") + u"\n\n"_s +
                    names.join(u'\n') + u"\n\n"_s +
                    tr("Which version do you want to keep? The other one is stored in '%1' and can be imported from there.")
                        .arg(m_store.backupFolder());
    question.buttons << tr("&Mine") << tr("&Theirs") << tr("Cancel");
    question.standard = 2;
    enum { Mine, Theirs };
    const auto answer = co_await GuiLib::ask(question);
    if (answer != Mine && answer != Theirs) {
        ids.removeIf([&](const QString &id) { return disputed.contains(id); });
        co_return ids;
    }
    for (const QString &id : disputed)
        if (const auto isSettled = co_await keepVersion(id, answer == Mine); isSettled != Reply::Yes)
            ids.removeAll(id);
    co_return ids;
}

QFuture<bool> FlowManager::keepVersion(QString id, bool isOurs)
{
    const auto xml = co_await m_connection.getFlowById(id);
    const auto read = co_await GuiLib::inBackground(readFlow, xml);
    const auto there = read.value_or(nullptr);
    if (!there || !flow(id))
        co_return false;
    // An edit from now on would be in neither version.
    const ZECore::Lease handedOver = flow(id)->handOver();
    const QList<ZECore::FlowPtr> other{isOurs ? there : flow(id)->flow()};
    const auto stored = co_await m_store.keepPackages(other);
    beginImportAtKeptFlows();
    FlowView *view = flow(id);
    if (!view)
        co_return false;
    if (stored.value_or(QStringList()).value(0).isEmpty()) {
        GuiLib::tell(tr("Flow changed by another designer"),
                     tr("The other version of '%1' cannot be stored, so both stay.").arg(view->flowName()));
        co_return false;
    }
    if (!isOurs) {
        replaceVersion(*view, there);
        co_return true;
    }
    m_agreed[id] = GuiLib::inBackground(versionOfFlow, ZECore::FlowPtr(there));
    co_await m_agreed.value(id);
    rememberEdits();
    co_return true;
}

} // namespace Pictora
