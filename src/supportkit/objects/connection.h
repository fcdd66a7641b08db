/*
 * Declares the script view of a connection as seen from one element. The Q_INVOKABLE methods can
 * be called by name through Qt's meta-object system, and the Q_CLASSINFO texts describe them at
 * run time. The root element decides which end counts as the other one. All fields are const, so
 * an object stays tied to the same connection, root id and ticket for its whole life.
 */
#pragma once

#include "corekit/flow/flow_object.h"
#include "supportkit/base/framework_object.h"
#include "supportkit/objects/job.h"

// A forward declaration is enough, since the constructor takes the element by reference.
class TidewellBasic;

// One incoming or outgoing connection of the element.
class Connection : public FrameworkObject
{
    Q_OBJECT
    Q_CLASSINFO("getName", "The name of the connection.")
    Q_CLASSINFO("getElementID", "The id of the element at the other end.")
    Q_CLASSINFO("getFolderName", "The name of the element at the other end.")
    Q_CLASSINFO("getConnectionType", "Move, Filter or TrafficLight.")
    Q_CLASSINFO("getPropertyValue", "The value of a property of the connection, worked out for the job given or the one that "
                                    "arrived.")
    Q_CLASSINFO("getPropertyValueList", "The values of a property that holds a list.")
    Q_CLASSINFO("getPropertyEditor", "The editor chosen for the property in the designer; else the Subtype of its declaration.")
    Q_CLASSINFO("isPropertyValueStatic", "Whether the property has the same value for every job.")
    Q_CLASSINFO("isPropertyValueActual", "Whether the property applies, given the values of the others.")
    Q_CLASSINFO("isOnHold", "Whether the connection keeps its jobs back.")
    Q_CLASSINFO("getFileCount",
                "The number of files and folders at the other end; with nested true that of all files, also in subfolders.")
    Q_CLASSINFO("getByteCount", "The size of all files at the other end.")
    Q_CLASSINFO("allowsSuccess", "Whether it carries results of the level success.")
    Q_CLASSINFO("allowsWarning", "Whether it carries results of the level warning.")
    Q_CLASSINFO("allowsError", "Whether it carries results of the level error.")
public:
    // The root is read during construction and no reference to it is kept, so the id and the
    // ticket are those of this moment.
    Connection(const ZECore::FlowObject &connection, const TidewellBasic &root);

    Q_INVOKABLE QString getName() const;
    Q_INVOKABLE QString getElementID() const;
    Q_INVOKABLE QString getFolderName() const;
    Q_INVOKABLE QString getConnectionType() const;
    // Without a job the value is worked out for the ticket taken from the root. A job passed in is
    // used for this call and not remembered.
    Q_INVOKABLE QString getPropertyValue(const QString &tag, JobBasic *job = nullptr) const;
    Q_INVOKABLE QStringList getPropertyValueList(const QString &tag, JobBasic *job = nullptr) const;
    Q_INVOKABLE QString getPropertyEditor(const QString &tag) const;
    Q_INVOKABLE bool isPropertyValueStatic(const QString &tag) const;
    Q_INVOKABLE bool isPropertyValueActual(const QString &tag) const;
    Q_INVOKABLE bool isOnHold() const;
    // Gives 0 when the other end has no folder path, as getByteCount() does.
    Q_INVOKABLE int getFileCount(bool nested = false) const;
    Q_INVOKABLE double getByteCount() const;
    Q_INVOKABLE bool allowsSuccess() const;
    Q_INVOKABLE bool allowsWarning() const;
    Q_INVOKABLE bool allowsError() const;

    // For C++ code that needs the flow connection itself. The reference is valid only as long as
    // this object lives.
    const ZECore::FlowObject &getFlowObject() const { return m_connection; }

private:
    ZECore::FlowObject otherEnd() const;

    const ZECore::FlowObject m_connection;
    // Compared with the source id of the connection to find the far end.
    const QString m_rootId;
    // Shared ownership keeps the ticket alive for as long as a script holds on to this object.
    const std::shared_ptr<ZECore::IJT> m_ticket;
};
