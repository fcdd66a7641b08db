#pragma once

#include "corekit/log/log_interface.h"
#include "corekit/tickets/ijt.h"
#include "corekit/values/value_document.h"

#include <QFileInfo>
#include <QList>
#include <QString>
#include <QStringList>

#include <memory>

namespace ZECore {

using FlowPtr = std::shared_ptr<const Flow>;
class FlowObject;
struct FieldValues { QString kind; QStringList values; };
class FlowObjectField {  // handle on one field of one object
public:
    bool isNull() const;
    QString getName() const, getValue() const, getSubType() const;  // subtype: the editor chosen for the value
    void setValue(const QString &, bool isDocument = false);  // true: a value document or condition, see below
    QString getProperty(const QString &attribute) const;  // empty when absent
    bool hasProperty(const QString &) const;
    void setProperty(const QString &, const QString &), removeProperty(const QString &);
    QStringList propertyNames() const;
    bool isOpaque() const;  // the value names a file that travels with the flow
    void setOpaque(bool = true);
    bool isDynamic() const;  // scriptexp, *textwithvar, conditionwithvar: computed per job
    bool containsScriptExpression() const, containsVariableFromGroup(const QString &) const;  // edition gates: false here
};

// A handle: copies mean the same object. Objects of a frozen flow are read by any number of threads; writing to one
// is a log_assert and changes nothing. Reads of what is missing give a null field, an empty text, 0, false.
class FlowObject {
public:
    bool isNull() const, operator==(const FlowObject &) const;
    QString getId() const, getType() const, getName() const, getUniqueId() const;  // unique id: flow id "_" object id
    FlowPtr getFlow() const;  // null for declarations and removed objects
    QString getProperty(const QString &) const;  // "Class", "Id", "LocalizedTagName", "ObjectType", "Base"
    void setProperty(const QString &, const QString &);
    QList<FlowObjectField> getFields() const;  // stored order
    QList<FlowObjectField> getFieldsDepended(const QString &key, const QString &value) const;
    FlowObjectField getField(const QString &) const, createField(const QString &);
    bool hasField(const QString &) const, applies(const FlowObjectField &) const;  // applies: Dependency, Dependencyvalue, DependencyCondition
    void addField(const FlowObjectField &), removeField(const QString &), removeAllFields();
    // Without ticket the stored value; with one the value for that job, trouble goes to the log.
    QString getFieldAsString(const QString &, const IJT * = nullptr, ILogInterface * = nullptr) const;
    bool getFieldAsBool(const QString &, const IJT * = nullptr, ILogInterface * = nullptr) const;  // "yes", "true", any case
    int getFieldAsInt(const QString &, const IJT * = nullptr, ILogInterface * = nullptr) const;  // "100.8" is 101
    double getFieldAsDouble(const QString &) const;
    FieldValues getFieldAsValues(const QString &, const IJT * = nullptr, ILogInterface * = nullptr) const;
    QString getFolderPath() const;  // "Path", or its AutomanagedPath; empty while there is none
    bool isEndFolder() const;  // jobs that reach it have left the flow
    bool acceptFile() const;  // connection: not on hold. Tool: no outgoing connection, or one not on hold
    bool canTransmitFile(const QFileInfo &job, const IJT &, const QList<FlowObject> &siblings, ILogInterface *) const;  // a connection's masks
    bool canTransmitFile(const QString &relativePath, bool isFolder) const;  // an element's folder rules, for remote items
    QList<EmailInfo> getEmailInfoFromMap(const QString &key, const IJT * = nullptr, ILogInterface * = nullptr) const;
    static QList<EmailInfo> createEmailInfoList(const QString &addresses, const QString &bodyText);
    QStringList getPOP3Accounts() const;  // "login;password"
    bool hasNonHoldOutgoingConnection() const, uses3rdPartyApplication() const, canHaveLeaveOriginalsProperty() const;
    bool injectPropertiesFromXML(const QString &), injectScriptProperties(const QString &package), injectScriptConnectProp(const QString &package);
    QString toXmlString() const;
    FlowObject copy() const;  // private copy, belongs to no flow
};

} // namespace ZECore
