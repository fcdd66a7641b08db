#include "designer/flows/flow_activation.h"

#include "corekit/text/cdata_fixer.h"
#include "designer/connection/request_collector.h"
#include "designer/connection/server_operation_dialog.h"
#include "designer/widgets/background.h"
#include "designer/widgets/designer_settings.h"
#include "designer/widgets/dialogs.h"
#include "env/env_manager.h"
#include "env/xml_values.h"

#include <QTimer>

using namespace Qt::StringLiterals;
using GuiLib::readDesignerSetting;
using GuiLib::tell;
using GuiLib::writeDesignerSetting;
using ZECore::FlowState;
using ZECore::XMLValues;

namespace Pictora {

namespace {

const QString processingKey = u"General/IsProcessing"_s;
const QString lastActiveSeparator = u"||"_s;

constexpr int statePollMilliseconds = 500;
constexpr int startingPollMilliseconds = 50;
constexpr int fullPollMilliseconds = 10000;

bool isSettled(FlowState state)
{
    return state != FlowState::Starting && state != FlowState::Stopping && state != FlowState::Undefined;
}

bool isOn(const FlowView *flow)
{
    return flow->isActive() && flow->state() != FlowState::Stopping;
}

QList<FlowText> flowTexts(const QList<ZECore::FlowPtr> &flows)
{
    QList<FlowText> texts;
    for (const ZECore::FlowPtr &flow : flows)
        texts.append({flow->getId(), flow->getFlowName(), ZECore::CDATAFixer::encodeCDATASection(flow->toXmlString())});
    return texts;
}

// True when the canvas and the properties pane explain what is wrong: it is all about single elements.
bool isExplainedByElements(const FlowValidator &validator)
{
    return validator.messages.isEmpty() && validator.fatalMessages.isEmpty() && !validator.objectIds.isEmpty();
}

} // namespace

QString silenceText()
{
    return FlowActivation::tr("The server does not answer. It may still do this for some of these flows, so look at them before "
                              "you try again:");
}

FlowActivation::FlowActivation(FlowManager &flows, OstrelConnection &connection, RequestCollector &requests,
                               ServerOperationDialog &dialog)
    : m_flows(flows), m_connection(connection), m_requests(requests), m_dialog(dialog), m_statePoll(new QTimer(this))
{
    connect(&flows, &FlowManager::statesInDoubt, this, &FlowActivation::watchStates);
    m_statePoll->setInterval(statePollMilliseconds);
    connect(m_statePoll, &QTimer::timeout, this, &FlowActivation::askStates);
    // The server stops flows on its own when the disk is full, and takes its time to start them again when it comes up.
    auto *fullPoll = new QTimer(this);
    connect(fullPoll, &QTimer::timeout, this, [this] { watchStates(m_flows.flowIds()); });
    fullPoll->start(fullPollMilliseconds);
}

QFuture<void> FlowActivation::startFlows(QStringList ids)
{
    {
        // Another designer may have activated some since the last look, and the server refuses to replace what runs.
        const ZECore::Lease hold = m_dialog.hold(tr("activating flow"));
        co_await showStates(ids);
        if (m_dialog.wasCancelled())
            co_return;
    }
    // The server may still be checking a flow when somebody clicks again. One that was stopping at the last look may have stopped
    // since; otherwise the server says that it can't start yet.
    ids.removeIf([this](const QString &id) {
        const FlowView *view = m_flows.flow(id);
        return !view || isOn(view) || view->isHandedOver();
    });
    const auto settled = co_await m_flows.settleVersions(ids);
    ZECore::Lease hold = m_dialog.hold(tr("activating flow"));
    QList<ZECore::FlowPtr> snapshots;
    // Blocks edits that the server's answer would overwrite.
    std::vector<ZECore::Lease> handedOver;
    for (const QString &id : settled.value_or(QStringList())) {
        FlowView *view = m_flows.flow(id);
        if (!view || isOn(view))
            continue;
        ZECore::Lease handOver = view->handOver();
        const auto ours = co_await m_flows.forSubmission(id);
        if (!ours || !*ours)
            continue;
        snapshots << *ours;
        handedOver.push_back(std::move(handOver));
    }
    const auto written = co_await GuiLib::inBackground(flowTexts, snapshots);
    if (m_dialog.wasCancelled())
        co_return;
    const QList<FlowText> texts = written.value_or(QList<FlowText>());
    const QList<QFuture<StartAnswer>> answers = m_requests.startFlows(texts);
    hold.release(); // The rest goes on beside other work.
    QStringList stayedOff;
    QStringList unanswered;
    for (qsizetype i = 0; i < answers.size(); ++i) {
        const auto answer = co_await answers[i];
        handedOver[size_t(i)].release();
        watchStates({texts[i].id}); // also after Cancel: it may have been too late
        FlowView *view = m_flows.flow(texts[i].id);
        if (!answer || !view)
            continue;
        const FlowValidator &validator = view->applySubmissionResult(answer->submitted);
        if (answer->started) {
            view->setState(FlowState::Starting);
            continue;
        }
        // Whoever works on another flow by now keeps that one: his keys would change this one.
        if (texts.size() == 1 && isExplainedByElements(validator) && m_flows.isShown(texts[i].id)) {
            m_flows.showFlowElement(texts[i].id, validator.objectIds.first());
            continue;
        }
        const QStringList lines = problemLines(*view->flow(), validator);
        if (!lines.isEmpty())
            stayedOff << (QStringList(texts[i].name) + lines).join(u"\n - "_s);
        else if (!m_dialog.wasCancelled())
            unanswered << texts[i].name;
    }
    if (!stayedOff.isEmpty())
        tell(tr("Flow activation failed"), tr("These flows could not be activated:"), stayedOff);
    if (!unanswered.isEmpty())
        tell(tr("Flow activation failed"), silenceText(), unanswered);
}

QFuture<void> FlowActivation::stopFlows(QStringList ids, bool submitAfterwards)
{
    const QString operation = submitAfterwards ? tr("deactivating and synchronizing flow") : tr("deactivating flow");
    const ZECore::Lease hold = m_dialog.hold(operation);
    for (qsizetype i = 0; i < ids.size(); ++i) {
        if (!m_flows.flow(ids[i]) || !m_flows.flow(ids[i])->isActive())
            continue;
        if (ids.size() > 1)
            m_dialog.setOperation(operation + tr(" %1 of %2").arg(i + 1).arg(ids.size()));
        co_await waitUntilStarted(ids[i]);
        if (m_dialog.wasCancelled())
            break;
        const auto stopped = co_await m_connection.stopFlow(ids[i]);
        if (stopped == Reply::None)
            break; // cancelled or lost: the others go on running
        if (FlowView *view = m_flows.flow(ids[i]); view && stopped == Reply::Yes)
            view->setState(FlowState::Stopping);
        watchStates({ids[i]});
    }
}

// The server refuses to stop a flow that is still starting. After a crash it answers when it is back, and reactivates the flows
// that nobody stops then.
QFuture<void> FlowActivation::waitUntilStarted(QString id)
{
    while (!m_dialog.wasCancelled()) {
        const auto state = co_await m_connection.getFlowStatus(id);
        if (state && state != ZECore::flowStateText(FlowState::Starting))
            co_return;
        co_await GuiLib::pause(startingPollMilliseconds);
    }
}

bool FlowActivation::isProcessing()
{
    return readDesignerSetting(processingKey, XMLValues::YES).toString() == XMLValues::YES;
}

void FlowActivation::setProcessing(bool processing)
{
    writeDesignerSetting(processingKey, processing ? XMLValues::YES : XMLValues::NO);
    emit processingChanged();
}

// Without a server nothing changes, so that the remembered flows still start at the next try or the next session.
QFuture<void> FlowActivation::startProcessing()
{
    const auto status = co_await m_connection.getServerStatus();
    if (status != XMLValues::SERVERRUNNING) {
        tell(tr("Processing is stopped"),
             tr("%1 does not answer. When it is back, choose 'Start processing' in the File menu to activate the flows again.")
                 .arg(ZECore::EnvManager::displayServerName()));
        co_return;
    }
    setProcessing(true);
    QStringList ids = readDesignerSetting(lastActiveFlowsKey).toString().split(lastActiveSeparator, Qt::SkipEmptyParts);
    const QList<ZECore::FlowPtr> unfinished = std::exchange(m_unfinished, {});
    for (const ZECore::FlowPtr &ours : unfinished) {
        const QString id = ours->getId();
        FlowView *view = m_flows.flow(id);
        if (!view || view->flow() != ours || !ids.removeOne(id) || isOn(view))
            continue;
        const auto started = co_await m_connection.startFlow(id);
        view = m_flows.flow(id);
        if (view && started == Reply::Yes)
            view->setState(FlowState::Starting);
        watchStates({id});
    }
    co_await startFlows(ids);
}

QFuture<void> FlowActivation::stopProcessing(bool submit)
{
    QStringList active;
    m_unfinished.clear();
    for (const FlowView *view : m_flows.flows()) {
        // What is submitted would replace the version that runs. A lock alone makes no other version.
        if (!isOn(view) || (submit && view->serverHasAnother()))
            continue;
        active << view->flowId();
        if (m_flows.isEdited(view->flowId()))
            m_unfinished << view->flow();
    }
    writeDesignerSetting(lastActiveFlowsKey, active.join(lastActiveSeparator));
    setProcessing(false);
    co_await stopFlows(active, submit);
    // After Cancel, or without an answer, flows go on running, and the window must not claim that processing is stopped.
    if (std::ranges::any_of(m_flows.flows(), isOn))
        setProcessing(true);
}

void FlowActivation::watchStates(const QStringList &ids)
{
    for (const QString &id : ids)
        m_unsettled.insert(id);
    if (!m_unsettled.isEmpty() && !m_statePoll->isActive())
        m_statePoll->start();
}

// Polls only while no other request is pending, so a click never waits for more than one short call.
QFuture<void> FlowActivation::askStates()
{
    if (m_isAsking || m_connection.isRequestPending())
        co_return;
    m_isAsking = true;
    co_await showStates(m_unsettled.values());
    m_isAsking = false;
    if (m_unsettled.isEmpty())
        m_statePoll->stop();
}

QFuture<void> FlowActivation::showStates(QStringList ids)
{
    // These were accepted but then failed to start, which only their state shows.
    QStringList notStarted;
    const auto texts = co_await m_connection.getFlowsStatus(ids);
    for (qsizetype i = 0; i < ids.size(); ++i) {
        const QString &id = ids[i];
        FlowView *view = m_flows.flow(id);
        if (!view) {
            m_unsettled.remove(id);
            continue;
        }
        // A flow that was handed over comes back with the server's answer, which may follow after it has started there.
        if (!texts || view->isHandedOver())
            continue;
        const FlowState before = view->state();
        const bool wasActive = view->isActive();
        const FlowState state = ZECore::flowStateFromText(texts->value(i));
        if (before == FlowState::Starting && state == FlowState::Ready)
            notStarted << view->flowName();
        view->setState(state);
        const bool hasStarted = !wasActive && view->isActive() && (before == FlowState::Ready || m_flows.isEdited(id));
        const bool hasStopped = wasActive && state == FlowState::Ready;
        // Another designer may have changed the flow before it was activated, or held its connections since.
        if (hasStarted || hasStopped)
            m_flows.showServerVersion(id);
        if (isSettled(view->state()))
            m_unsettled.remove(id);
        else
            watchStates({id});
    }
    if (!notStarted.isEmpty())
        tell(tr("Flow activation failed"), tr("These flows could not be activated. See the log messages for the reason."),
             notStarted);
}

bool FlowActivation::isAnyFlowRunning() const
{
    return std::ranges::any_of(m_flows.flows(), [](const FlowView *flow) { return flow->state() == FlowState::Running; });
}

bool FlowActivation::isAnyFlowStopping() const
{
    return std::ranges::any_of(m_flows.flows(), [](const FlowView *flow) { return flow->state() == FlowState::Stopping; });
}

QFuture<bool> FlowActivation::isAnyFlowActiveNow()
{
    // A flow that was handed over may be about to start.
    if (std::ranges::any_of(m_flows.flows(), [](const FlowView *flow) { return flow->isActive() || flow->isHandedOver(); }))
        co_return true;
    // Another designer may have made one that we have not seen yet.
    const auto ids = co_await m_connection.getFlowList();
    const auto texts = co_await m_connection.getFlowsStatus(ids.value_or(QStringList()));
    co_return std::ranges::any_of(texts.value_or(QStringList()),
                                  [](const QString &text) { return ZECore::isActive(ZECore::flowStateFromText(text)); });
}

} // namespace Pictora
