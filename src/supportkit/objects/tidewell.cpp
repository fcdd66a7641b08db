/*
 * Shows a script the flow element it runs for. TidewellBasic answers questions about names,
 * connections and properties from the flow and element fixed at construction, and also announces
 * that element to the shared environment, where the sending methods of Job look it up. Tidewell
 * adds jobs, timer and stop state; held jobs are claimed from the entries manager, entered in the
 * environment's job list and then wrapped as Job objects. Flow and manager may both be null, so
 * most methods check them and fall back to empty results or zero.
 */
#include "supportkit/objects/tidewell.h"

#include "corekit/flow/flow_manager.h"
#include "corekit/jobs/next_hop.h"
#include "supportkit/base/lists.h"
#include "supportkit/environment/entries_manager.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/objects/connection.h"
#include "supportkit/objects/job.h"
#include "supportkit/objects/property_values.h"

using namespace Qt::StringLiterals;
using ZECore::FlowObject;

// The element is looked up through m_flow, since the parameter has already been moved from. This
// needs m_flow to be declared before m_element.
TidewellBasic::TidewellBasic(ZECore::FlowPtr flow, const QString &elementId,
                             std::shared_ptr<BaseFrameworkEnvironment> environment, std::shared_ptr<ZECore::IJT> ticket)
    : Environment(std::move(environment), u"s"_s), m_flow(std::move(flow)),
      m_element(m_flow ? m_flow->getFlowObject(elementId) : FlowObject()), m_ticket(std::move(ticket))
{
    this->environment()->setElement(m_element);
}

QString TidewellBasic::getFlowName() const
{
    return m_flow ? m_flow->getFlowName() : QString();
}

QString TidewellBasic::getElementName() const
{
    return m_element.getName();
}

QString TidewellBasic::getElementID() const
{
    return m_element.getId();
}

QString TidewellBasic::getScriptName() const
{
    // Taken from the call, not from m_element.
    return environment()->call().elementName;
}

// Connections

QString TidewellBasic::getOutgoingName() const
{
    const auto connections = m_flow ? m_flow->getOutgoingConnections(getElementID()) : QList<FlowObject>();
    // With several outgoing connections the first one decides.
    return connections.isEmpty() ? QString() : Connection(connections.first(), *this).getFolderName();
}

ObjectList *TidewellBasic::getInConnections() const
{
    return connectionList(m_flow ? m_flow->getIncomingConnections(getElementID()) : QList<FlowObject>());
}

ObjectList *TidewellBasic::getOutConnections() const
{
    return connectionList(m_flow ? m_flow->getOutgoingConnections(getElementID()) : QList<FlowObject>());
}

ObjectList *TidewellBasic::connectionList(const QList<FlowObject> &connections) const
{
    // The lambda shares ownership of this root, so it lives as long as the lambda does.
    // Constructing it sets the environment's element again, to the same one.
    const auto root = std::make_shared<TidewellBasic>(m_flow, getElementID(), environment(), m_ticket);
    return makeObjectList(environment(), connections,
                          [root](const FlowObject &connection) { return new Connection(connection, *root); });
}

// Properties

QString TidewellBasic::getPropertyValue(const QString &tag, JobBasic *job) const
{
    // The ticket of a given job goes before the one held here. With neither, propertyValue()
    // returns the value without checking whether a path leads out of its folder.
    return propertyValue(m_element, tag, job ? job->ticket() : m_ticket, *environment());
}

QStringList TidewellBasic::getPropertyValueList(const QString &tag, JobBasic *job) const
{
    return propertyValueList(m_element, tag, job ? job->ticket() : m_ticket, *environment());
}

QString TidewellBasic::getPropertyEditor(const QString &tag) const
{
    return m_element.getField(tag).getSubType();
}

bool TidewellBasic::isPropertyValueStatic(const QString &tag) const
{
    return !m_element.getField(tag).isDynamic();
}

bool TidewellBasic::isPropertyValueActual(const QString &tag) const
{
    return m_element.hasField(tag) && m_element.applies(m_element.getField(tag));
}

// Jobs

ObjectList *Tidewell::getJobs() const
{
    return heldJobs({});
}

ObjectList *Tidewell::getJobsForConnection(Connection *connection) const
{
    // A null connection means no filter and gives all held jobs, unlike Job::sendTo(), where null
    // matches nothing.
    return heldJobs(connection ? connection->getFlowObject().getId() : QString());
}

// Claims newly held jobs first, then lists all held tickets, including those that earlier calls
// have claimed. An empty id means every connection.
ObjectList *Tidewell::heldJobs(const QString &connectionId) const
{
    IFrameworkEntriesManager *manager = IFrameworkEntriesManager::instance();
    if (manager && flow())
        for (ZECore::JobClaim &claim : manager->takeHeldJobs(flow()->getId(), getElementID())) {
            // The ticket must be copied out before the claim is moved into the job list on the
            // next line.
            const auto ticket = std::make_shared<ZECore::IJT>(claim.ticket());
            environment()->jobs().add(ticket, CallJob::Origin::Held, std::move(claim));
        }
    QList<std::shared_ptr<ZECore::IJT>> tickets = environment()->jobs().heldTickets();
    // The ticket of a job that only waits may still name a connection that was drawn anew since.
    if (!connectionId.isEmpty())
        tickets.removeIf([&](const auto &ticket) {
            // The next action is worked out against the present flow before the ids are compared.
            return ZECore::withNextAction(*ticket, *flow()).getCopiedForConnection() != connectionId;
        });
    return makeObjectList(environment(), tickets, [call = environment()](const auto &ticket) { return new Job(ticket, call); });
}

Job *Tidewell::createNewJob(const QString &origin) const
{
    const auto ticket =
        std::make_shared<ZECore::IJT>(ZECore::IJT::createIJT({}, flow() ? flow()->getId() : QString(), getFlowName()));
    ticket->setOriginalPath(origin);
    // It is made of the one that has arrived. A corrected job may have overtaken that, and must not be replaced by this one.
    if (const CallJob *arrived = environment()->jobs().arrivedJob()) {
        // Owner and arrival stamp are carried over from the arrived job; without one the new
        // ticket keeps those it was created with.
        ticket->setOwner(arrived->ticket->getOwner());
        ticket->setArrivalStamp(arrived->ticket->getArrivalStamp());
    }
    // Entered as New before the Job exists, because the constructor of Job passes the same ticket
    // to add() again, as Arrived.
    environment()->jobs().add(ticket, CallJob::Origin::New);
    return new Job(ticket, environment());
}

void Tidewell::failProcess(const QString &message, const QVariant &extra) const
{
    const ZECore::LogMessage reason = scriptMessage(ZECore::LogType::Error, message, extra);
    // The job list gets the reason first; if it returns false, the problem is reported through the
    // environment instead.
    if (!environment()->jobs().failProcess(reason))
        environment()->reportProblemProcess(reason, {});
}

// The timer

void Tidewell::setTimerInterval(int seconds) const
{
    // Zero and negative intervals are ignored, so they leave the present one as it is and can't
    // switch the timer off.
    if (IFrameworkEntriesManager *manager = IFrameworkEntriesManager::instance(); manager && flow() && seconds > 0)
        manager->setTimerInterval(flow()->getId(), getElementID(), seconds);
}

int Tidewell::getTimerInterval() const
{
    IFrameworkEntriesManager *manager = IFrameworkEntriesManager::instance();
    return manager && flow() ? manager->getTimerInterval(flow()->getId(), getElementID()) : 0;
}

bool Tidewell::isDeactivating() const
{
    // Without a flow, an abort is the one sign of stopping.
    return environment()->isAborting() || (flow() && !ZECore::IFlowManager::instance()->isFlowRunning(flow()->getId()));
}
