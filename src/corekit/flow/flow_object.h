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
    // The editor that made the value.
    QString kind;

    QStringList values;
};

// An element or a connection. A handle: copies mean the same object. Objects of a frozen flow are read by any number of
// threads; writing to one is a log_assert and changes nothing. Reads of what is missing give a null field, an empty text,
// 0, false. A handle keeps the snapshot that it came from, and stays readable after the object was removed.
class FlowObject
{
public:
    FlowObject() = default;
    bool isNull() const { return !m_data; }
    bool operator==(const FlowObject &other) const { return m_data == other.m_data; }

    // Compares properties and fields. This is quick for an object that a clone has left alone.
    bool hasSameContent(const FlowObject &other) const;

    // True when both are versions of one object. Two designers may give the same id to different ones.
    bool isVersionOf(const FlowObject &other) const;

    // What all versions of an object have in common, even when the server has given it another id. Empty in old flows.
    QString getBirthMark() const;

    QString getId() const;
    QString getType() const;
    bool is(ElementType type) const;
    bool isConnection() const;

    // True for the elements whose folder is watched for new jobs and that send them on by themselves: folders and submit
    // hierarchies.
    bool isWatchedFolder() const;

    // True for a watched folder in which files stay after they have become jobs. The property is hidden, and means nothing, once
    // a connection leads to the folder.
    bool leavesOriginals() const;

    // True for the elements that keep jobs in the folder at their "Path". For others, the field means something else: an
    // application has its program there, and a script whatever its author wants.
    bool keepsJobs() const;

    // The id of the element that a connection leaves.
    QString sourceId() const;

    void setSourceId(const QString &elementId);

    // The id of the element that a connection leads to.
    QString destinationId() const;

    void setDestinationId(const QString &elementId);

    QString getName() const;

    // The flow's id and the object's id, joined by "_".
    QString getUniqueId() const;

    // Null for declarations and removed objects.
    FlowPtr getFlow() const;

    // An attribute of the object itself: "Class", "Id", "LocalizedTagName", "ObjectType" or "Base".
    QString getProperty(const QString &name) const;

    void setProperty(const QString &name, const QString &value);

    // In stored order.
    QList<FlowObjectField> getFields() const;

    // The fields that apply while the field `key` has this value.
    QList<FlowObjectField> getFieldsDepended(const QString &key, const QString &value) const;

    FlowObjectField getField(const QString &name) const;

    // Returns the present field when there is one of that name.
    FlowObjectField createField(const QString &name);

    bool hasField(const QString &name) const;

    // True when every field in the chain that this one depends on has the value that it needs.
    bool applies(const FlowObjectField &) const;

    // Appends a copy.
    void addField(const FlowObjectField &);

    void removeField(const QString &name);
    void removeAllFields();

    // Without a ticket this is the stored value. With one it is evaluated for that job, and errors go to the log.
    QString getFieldAsString(const QString &name, const IJT * = nullptr, ILogInterface * = nullptr) const;

    // True for "yes" and "true" in any case.
    bool getFieldAsBool(const QString &name, const IJT * = nullptr, ILogInterface * = nullptr) const;

    // Fractions are rounded: "100.8" gives 101.
    int getFieldAsInt(const QString &name, const IJT * = nullptr, ILogInterface * = nullptr) const;

    double getFieldAsDouble(const QString &name) const;
    FieldValues getFieldAsValues(const QString &name, const IJT * = nullptr, ILogInterface * = nullptr) const;

    // The field "Path", or the path that the server chose for an automanaged folder. Empty while there is none.
    QString getFolderPath() const;

    // True when jobs that reach this element have left the flow.
    bool isEndFolder() const;

    // A connection accepts jobs unless it is on hold, and a folder always does. Other elements do when they have no outgoing
    // connection, or one that is not on hold.
    bool acceptFile() const;

    // Applies a connection's masks. `siblings` are all connections of its source, which one that takes "all other files" must
    // ask. Pass none when it is known that no other one took the job.
    bool canTransmitFile(const QFileInfo &job, const IJT &, const QList<FlowObject> &siblings, ILogInterface *) const;

    // Applies an element's subfolder rules to the place of an item below the watched folder.
    bool canTransmitFile(const QString &relativePath, bool isFolder) const;

    QList<EmailInfo> getEmailInfoFromMap(const QString &key, const IJT * = nullptr, ILogInterface * = nullptr) const;
    static QList<EmailInfo> createEmailInfoList(const QString &addresses, const QString &bodyText);

    // Each entry is "login;password".
    QStringList getPOP3Accounts() const;

    bool hasNonHoldOutgoingConnection() const;
    bool uses3rdPartyApplication() const;
    bool canHaveLeaveOriginalsProperty() const;

    [[nodiscard]] bool injectPropertiesFromXML(const QString &definition);

    // Adds to an element the fields that its script package declares.
    [[nodiscard]] bool injectScriptProperties(const QString &package);

    // Adds to a connection the fields that the script package of its source declares.
    [[nodiscard]] bool injectScriptConnectProp(const QString &package);

    QString toXmlString() const;

    // A private copy that belongs to no flow.
    FlowObject copy() const;

private:
    friend class Flow;
    friend class FlowObjectField;
    friend class FlowStaticInfoManager;
    FlowObject(std::shared_ptr<ObjectData> data, FlowPtr flow) : m_data(std::move(data)), m_flow(std::move(flow)) {}
    static FlowObject fromXml(const QString &definition);
    bool beginChange(const char *place) const;
    void fieldChanged(const QString &name);

    std::shared_ptr<ObjectData> m_data;
    FlowPtr m_flow;
};

// One field of one object; a handle like FlowObject. A field taken out of its object keeps its content.
class FlowObjectField
{
public:
    FlowObjectField() = default;
    bool isNull() const { return !m_data; }
    FlowObject getObject() const { return m_object; }
    QString getName() const;
    QString getValue() const;

    // The editor that was chosen for the value.
    QString getSubType() const;

    // With isDocument, Subtype follows a value document or condition as far as the field offers its editor.
    void setValue(const QString &value, bool isDocument = false);

    // Empty when the attribute is absent.
    QString getProperty(const QString &attribute) const;

    bool hasProperty(const QString &attribute) const;
    void setProperty(const QString &attribute, const QString &value);
    void removeProperty(const QString &attribute);
    QStringList propertyNames() const;

    // True when the value names a file that travels with the flow.
    bool isOpaque() const;

    void setOpaque(bool opaque = true);

    // True when the value is computed for each job.
    bool isDynamic() const;

private:
    friend class FlowObject;
    FlowObjectField(std::shared_ptr<FieldData> data, FlowObject object) : m_data(std::move(data)), m_object(std::move(object)) {}

    std::shared_ptr<FieldData> m_data;
    FlowObject m_object;
};

} // namespace ZECore
