#pragma once

#include "corekit/flow/element_type.h"
#include "corekit/values/value_document.h"

#include <QFileInfo>
#include <QList>
#include <QString>
#include <QStringList>

#include <memory>

namespace ZECore {

class Flow;
class FlowObjectField;
class IJT;
class ILogInterface;
struct FieldData;
struct ObjectData;
using FlowPtr = std::shared_ptr<const Flow>;

struct FieldValues
{
    QString kind; // the editor that made the value
    QStringList values;
};

// An element or a connection. A handle: copies mean the same object. Objects of a frozen flow are read by any number of
// threads; writing to one is a log_assert and changes nothing. Reads of what is missing give a null field, an empty text,
// 0, false. A handle keeps the snapshot that it came from, and stays readable after the object was removed.
class FlowObject
{
public:
    FlowObject() = default;
    bool isNull() const { return !data; }
    bool operator==(const FlowObject &other) const { return data == other.data; }
    bool hasSameContent(const FlowObject &other) const; // quick for what a clone left alone

    QString getId() const;
    QString getType() const;
    bool is(ElementType type) const;
    bool isConnection() const;

    // True for the elements whose folder is watched for new jobs and that send them on by themselves: folders and submit
    // hierarchies.
    bool isWatchedFolder() const;

    // The id of the element that a connection leaves.
    QString sourceId() const;
    void setSourceId(const QString &elementId);

    // The id of the element that a connection leads to.
    QString destinationId() const;
    void setDestinationId(const QString &elementId);

    QString getName() const;
    QString getUniqueId() const;                    // flow id "_" object id
    FlowPtr getFlow() const;                        // null for declarations and removed objects
    QString getProperty(const QString &name) const; // "Class", "Id", "LocalizedTagName", "ObjectType", "Base"
    void setProperty(const QString &name, const QString &value);

    QList<FlowObjectField> getFields() const;                                                 // stored order
    QList<FlowObjectField> getFieldsDepended(const QString &key, const QString &value) const; // that apply while `key` is `value`
    FlowObjectField getField(const QString &name) const;
    FlowObjectField createField(const QString &name); // the present one when there is one
    bool hasField(const QString &name) const;
    bool applies(const FlowObjectField &) const; // what it depends on has the value that it needs, up to the top
    void addField(const FlowObjectField &);      // a copy, as last one
    void removeField(const QString &name);
    void removeAllFields();

    // Without ticket the stored value; with one the value for that job, trouble goes to the log.
    QString getFieldAsString(const QString &name, const IJT * = nullptr, ILogInterface * = nullptr) const;
    bool getFieldAsBool(const QString &name, const IJT * = nullptr, ILogInterface * = nullptr) const; // "yes", "true", any case
    int getFieldAsInt(const QString &name, const IJT * = nullptr, ILogInterface * = nullptr) const;   // "100.8" is 101
    double getFieldAsDouble(const QString &name) const;
    FieldValues getFieldAsValues(const QString &name, const IJT * = nullptr, ILogInterface * = nullptr) const;

    QString getFolderPath() const; // "Path", or its AutomanagedPath; empty while there is none
    bool isEndFolder() const;      // jobs that reach it have left the flow
    // Connection: not on hold. Folder: always. Other elements: no outgoing connection, or one not on hold.
    bool acceptFile() const;
    // A connection's masks. `siblings` are the element's connections, asked by one that takes what the others leave; empty when
    // the caller knows that no other one took the job.
    bool canTransmitFile(const QFileInfo &job, const IJT &, const QList<FlowObject> &siblings, ILogInterface *) const;
    // An element's subfolder rules, for the place of an item below the watched folder.
    bool canTransmitFile(const QString &relativePath, bool isFolder) const;
    QList<EmailInfo> getEmailInfoFromMap(const QString &key, const IJT * = nullptr, ILogInterface * = nullptr) const;
    static QList<EmailInfo> createEmailInfoList(const QString &addresses, const QString &bodyText);
    QStringList getPOP3Accounts() const; // "login;password"
    bool hasNonHoldOutgoingConnection() const;
    bool uses3rdPartyApplication() const;
    bool canHaveLeaveOriginalsProperty() const;

    [[nodiscard]] bool injectPropertiesFromXML(const QString &definition);
    [[nodiscard]] bool injectScriptProperties(const QString &package);  // of an element
    [[nodiscard]] bool injectScriptConnectProp(const QString &package); // of a connection that leaves it
    QString toXmlString() const;
    FlowObject copy() const; // private copy, belongs to no flow

private:
    friend class Flow;
    friend class FlowObjectField;
    friend class FlowStaticInfoManager;
    FlowObject(std::shared_ptr<ObjectData> data, FlowPtr flow) : data(std::move(data)), flow(std::move(flow)) {}
    static FlowObject fromXml(const QString &definition);
    bool beginChange(const char *place) const;
    void fieldChanged(const QString &name);

    std::shared_ptr<ObjectData> data;
    FlowPtr flow;
};

// One field of one object; a handle like FlowObject. A field taken out of its object keeps its content.
class FlowObjectField
{
public:
    FlowObjectField() = default;
    bool isNull() const { return !data; }
    FlowObject getObject() const { return object; }
    QString getName() const;
    QString getValue() const;
    QString getSubType() const; // the editor chosen for the value
    // With isDocument, Subtype follows a value document or condition as far as the field offers its editor.
    void setValue(const QString &, bool isDocument = false);
    QString getProperty(const QString &attribute) const; // empty when absent
    bool hasProperty(const QString &attribute) const;
    void setProperty(const QString &attribute, const QString &value);
    void removeProperty(const QString &attribute);
    QStringList propertyNames() const;
    bool isOpaque() const; // the value names a file that travels with the flow
    void setOpaque(bool = true);
    bool isDynamic() const; // computed for each job

private:
    friend class FlowObject;
    FlowObjectField(std::shared_ptr<FieldData> data, FlowObject object) : data(std::move(data)), object(std::move(object)) {}

    std::shared_ptr<FieldData> data;
    FlowObject object;
};

} // namespace ZECore
