#pragma once

#include "corekit/flow/flow.h"

#include <QDateTime>
#include <QFuture>
#include <QObject>
#include <QStringList>

#include <memory>

class QValidator;

namespace ZECore {
struct JobDataset;
}

namespace GuiLib {

struct EditedValue
{
    QString value;
    QString editor;

    // Other fields of the same object that the editor has changed, by their tags.
    QMap<QString, QString> extra = {};
};

// A job that waits in a flow, for which editors show the values of variables.
struct SampleJob
{
    QString path;
    QString prefix;
    QString flowId;
    QString elementId;
    QString elementName;
    qint64 size = 0;
    QDateTime modified;
    bool isFolder = false;
};

// Whose properties they are: an element, a connection, a flow, the preferences.
class IPropertyParent
{
public:
    virtual ~IPropertyParent() = default;

    // For example "FTPSend" or "UserPreferences".
    virtual QString typeName() const { return {}; }

    // False, with the reason, when the field is known to have a problem.
    virtual bool checkValue(const QString & /*tag*/, QString & /*reason*/) const { return true; }

    // An attribute of the field as the element's definition has it, whatever the flow says.
    virtual QString fieldAttribute(const QString & /*tag*/, const QString & /*attribute*/) const { return {}; }

    // The name that the element's application has for its PDF preset.
    virtual QString presetDisplayName() const { return {}; }

    // True when a typed value is taken even if it does not fit its type, because checkValue() reports it.
    virtual bool keepsWrongValues() const { return false; }

    // The choices that a plug-in offers for the field.
    virtual QFuture<QStringList> configuratorData(QString tag);

    virtual QFuture<QList<SampleJob>> sampleJobs() const;

    // What each text with variables gives for the job. The last text may be a condition.
    virtual QFuture<QStringList> sampleValues(QStringList texts, SampleJob job, QString propertyName, bool lastIsCondition);

    virtual QFuture<QList<ZECore::JobDataset>> jobDatasets(SampleJob job);
};

// A field as its definition describes it.
struct PropertyDefinition
{
    QString tag;
    QString name;
    QString type;
    QString editors;
    QString toolTip;

    // The present value, and the editor that made it.
    QString value;
    QString editor;

    // The field is shown while the field `dependsOn` has one of the values; with the condition "Not-equals", none of them.
    QString dependsOn;
    QString dependsValue;
    QString condition;
};

// A row of the properties explorer: one field, with the fields that depend on it. It is a copy: the flow changes only through
// what its owner does on propertyChanged.
class IProperty : public QObject
{
    Q_OBJECT

public:
    IProperty(const PropertyDefinition &definition, std::shared_ptr<IPropertyParent> owner);

    // The name is not translated.
    QString name() const { return m_definition.name; }

    QString tag() const { return m_definition.tag; }
    QString type() const { return m_definition.type; }
    QString editorList() const { return m_definition.editors; }

    // The editors that one can choose, in the order of the editor table.
    QStringList editors() const;

    QString value() const { return m_definition.value; }

    // The value as people type it, which differs for paths on FTP servers.
    QString typedValue() const;

    // The editor that made the value.
    QString editor() const { return m_definition.editor; }

    // The other fields that the last edit of this one changed, by their tags.
    QMap<QString, QString> extraValues() const { return m_extraValues; }

    const std::shared_ptr<IPropertyParent> &owner() const { return m_owner; }

    IProperty *parentProperty() const { return qobject_cast<IProperty *>(parent()); }
    QList<IProperty *> children(bool visibleOnly) const;
    void adopt(std::unique_ptr<IProperty> child);
    bool hasDependency() const { return !m_definition.dependsOn.isEmpty(); }
    QString dependencyValue() const { return m_definition.dependsValue; }
    QString dependencyCondition() const { return m_definition.condition; }

    // The text of the Value column.
    QString displayText() const;

    QString summary() const;

    // Rich text with the description, the whole value, and what is wrong with it.
    QString toolTip() const;

    bool isValueAccepted() const;
    bool isBool() const;
    bool isEnum() const;

    // The untranslated values of a Boolean or an enumeration.
    QStringList choices() const;

    // Checks typed values. Null when any text will do.
    std::unique_ptr<QValidator> makeValidator() const;

    // Shows no value, because several objects are selected whose values differ.
    void empty();

    // Takes what the user has entered. False when the validator refuses it.
    bool enter(const EditedValue &edited);

private:
    QString probableEditor() const;
    bool isRemotePath() const;

    PropertyDefinition m_definition;
    bool m_isEmptied = false;
    QMap<QString, QString> m_extraValues;
    std::shared_ptr<IPropertyParent> m_owner;
};

// The root of a tree of properties, which it owns.
class PropertyCollection : public IProperty
{
    Q_OBJECT

public:
    PropertyCollection(const QString &name, const QList<PropertyDefinition> &fields, std::shared_ptr<IPropertyParent> owner);

signals:
    // The user has changed a row of this tree.
    void propertyChanged(GuiLib::IProperty *property);
};

// Hidden fields take those that depend on them along.
std::unique_ptr<PropertyCollection> createElementPropertyCollection(const ZECore::FlowObject &object, const QString &name,
                                                                    const QStringList &hidden,
                                                                    std::shared_ptr<IPropertyParent> owner);

std::unique_ptr<PropertyCollection> createFlowPropertyCollection(const ZECore::Flow &flow, const QString &name,
                                                                 std::shared_ptr<IPropertyParent> owner);

// What several objects have in common, as properties of the first: their names apart, and empty where values differ.
std::unique_ptr<PropertyCollection> commonProperties(std::vector<std::unique_ptr<PropertyCollection>> trees);

IProperty *findPropertyByTag(const IProperty *root, const QString &tag);

// True when both are the same property of two objects.
bool propertiesMatch(const IProperty &one, const IProperty &other);

} // namespace GuiLib

using GuiLib::IPropertyParent;
