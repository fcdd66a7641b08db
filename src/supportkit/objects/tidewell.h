/*
 * Declares what an element script can ask about its place in the flow and do with the jobs held
 * there. TidewellBasic answers questions from a flow, an element and a ticket that are constant
 * once it is built, so an object stays with one element for its whole life. Tidewell inherits that
 * constructor and adds logging, held and new jobs, and the timer. Scripts reach the Q_INVOKABLE
 * methods through Qt's meta-object, where each Q_CLASSINFO entry pairs a method name with its
 * description.
 */
#pragma once

#include "corekit/flow/flow.h"
#include "corekit/tickets/ijt.h"
#include "supportkit/objects/environment.h"

// Pointers are all this header needs of these classes. The generated meta-object code gets the
// full Connection through Q_MOC_INCLUDE, because an invokable method takes a pointer to it.
class Connection;
class Job;
class JobBasic;
class ObjectList;

// The element in its flow, as expressions may ask about it.
class TidewellBasic : public Environment
{
    Q_OBJECT
    Q_MOC_INCLUDE("supportkit/objects/connection.h")
    Q_CLASSINFO("getFlowName", "The name of the flow.")
    Q_CLASSINFO("getElementName", "The name of the element in the flow.")
    Q_CLASSINFO("getElementID", "The id of the element in the flow.")
    Q_CLASSINFO("getScriptName", "The name of the script package.")
    Q_CLASSINFO("getOutgoingName", "The name of the element behind the first outgoing connection.")
    Q_CLASSINFO("getPropertyValue", "The value of a property of the element, worked out for the job given or the one that "
                                    "arrived. A timer without a job gets variables as they are written.")
    Q_CLASSINFO("getPropertyValueList", "The values of a property that holds a list.")
    Q_CLASSINFO("getPropertyEditor", "The editor chosen for the property in the designer; else the Subtype of its declaration.")
    Q_CLASSINFO("isPropertyValueStatic", "Whether the property has the same value for every job.")
    Q_CLASSINFO("isPropertyValueActual", "Whether the property applies, given the values of the others.")
    Q_CLASSINFO("getInConnections", "The incoming connections, in the order of the flow.")
    Q_CLASSINFO("getOutConnections", "The outgoing connections, in the order of the flow.")
public:
    TidewellBasic(ZECore::FlowPtr flow, const QString &elementId, std::shared_ptr<BaseFrameworkEnvironment> environment,
                  std::shared_ptr<ZECore::IJT> ticket);

    Q_INVOKABLE QString getFlowName() const;
    Q_INVOKABLE QString getElementName() const;
    Q_INVOKABLE QString getElementID() const;
    Q_INVOKABLE QString getScriptName() const;
    Q_INVOKABLE QString getOutgoingName() const;
    // The default argument makes moc register a second, shorter signature as well, so a script may
    // leave the job out.
    Q_INVOKABLE QString getPropertyValue(const QString &tag, JobBasic *job = nullptr) const;
    Q_INVOKABLE QStringList getPropertyValueList(const QString &tag, JobBasic *job = nullptr) const;
    Q_INVOKABLE QString getPropertyEditor(const QString &tag) const;
    Q_INVOKABLE bool isPropertyValueStatic(const QString &tag) const;
    Q_INVOKABLE bool isPropertyValueActual(const QString &tag) const;
    Q_INVOKABLE ObjectList *getInConnections() const;
    Q_INVOKABLE ObjectList *getOutConnections() const;

    // The element that this object stands for.
    ZECore::FlowObject getFlowObject() const { return m_element; }

    // Both accessors return a reference to the member, which is valid only while this object
    // lives. Copy the pointer to keep the flow or the ticket longer.
    const ZECore::FlowPtr &flow() const { return m_flow; }
    const std::shared_ptr<ZECore::IJT> &ticket() const { return m_ticket; }

private:
    ObjectList *connectionList(const QList<ZECore::FlowObject> &connections) const;

    // Members are initialised in the order of their declaration, so the flow is ready before the
    // element, whatever order an initialiser list has. As all three are const, they can only be
    // set there.
    const ZECore::FlowPtr m_flow;
    const ZECore::FlowObject m_element;
    const std::shared_ptr<ZECore::IJT> m_ticket;
};

// The root object s of element scripts.
class Tidewell : public TidewellBasic
{
    Q_OBJECT
    Q_CLASSINFO("log_2", "The same as log.")
    Q_CLASSINFO("getJobs", "The jobs that are held at this element. Those that the call neither sends nor fails go back on hold.")
    Q_CLASSINFO("getJobsForConnection", "Those of them that came over this connection.")
    Q_CLASSINFO("createNewJob", "A job without a file. It comes into being when something is sent for it.")
    Q_CLASSINFO("setTimerInterval", "How many seconds lie between the end of one timerFired and the next.")
    Q_CLASSINFO("getTimerInterval",
                "The seconds between two calls of timerFired; 0 during the first one, until the script has chosen them.")
    Q_CLASSINFO("isDeactivating", "Whether the flow is being stopped.")
    Q_CLASSINFO(
        "failProcess",
        "Reports a problem of the element itself. The job that has arrived waits until that is retried, by hand or as the "
        "preferences say; a timer goes on.")
public:
    using TidewellBasic::TidewellBasic;

    // Passes its arguments on unchanged to the inherited log. Without an extra value, an invalid
    // QVariant goes along.
    Q_INVOKABLE void log_2(int level, const QString &message, const QVariant &extra = {}) const { log(level, message, extra); }
    Q_INVOKABLE ObjectList *getJobs() const;
    Q_INVOKABLE ObjectList *getJobsForConnection(Connection *connection) const;
    Q_INVOKABLE Job *createNewJob(const QString &origin = {}) const;
    // Neither class here has a field for the interval, and the method is const, so the number is
    // kept outside the fields declared here.
    Q_INVOKABLE void setTimerInterval(int seconds) const;
    Q_INVOKABLE int getTimerInterval() const;
    Q_INVOKABLE bool isDeactivating() const;
    Q_INVOKABLE void failProcess(const QString &message, const QVariant &extra = {}) const;

private:
    ObjectList *heldJobs(const QString &connectionId) const;
};
