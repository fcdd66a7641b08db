#pragma once

#include "corekit/flow/flow.h"

#include <QFuture>
#include <QObject>
#include <QStringList>

#include <memory>

class QValidator;

namespace GuiLib {

struct EditedValue
{
    QString value, editor;
};

struct SampleJob // one that waits in the flow
{
    QString name, prefix, elementId;
};

// Whose properties they are: an element, a connection, a flow, the preferences.
class IPropertyParent
{
public:
    virtual ~IPropertyParent() = default;
    virtual QString typeName() const { return {}; }                                               // "FTPSend", "UserPreferences"
    virtual bool checkValue(const QString & /*tag*/, QString & /*reason*/) const { return true; } // true: no known problem
    virtual QString fieldAttribute(const QString & /*tag*/, const QString & /*attribute*/) const { return {}; }
    virtual QFuture<QStringList> configuratorData(QString tag); // the choices that a plug-in offers
    virtual QFuture<QList<SampleJob>> sampleJobs() const;
    virtual QFuture<QStringList> sampleValues(QStringList texts, SampleJob job, QString propertyName, bool isCondition);
};

// A field as its definition describes it.
struct PropertyDefinition
{
    QString tag, name, type, editors, toolTip;
    QString value, editor;                      // as they are now
    QString dependsOn, dependsValue, condition; // shown while that field has one of the values ("Not-equals": none of them)
};

// A row of the properties explorer: one field, with the fields that depend on it. A copy: the flow changes only through what
// its owner does on propertyChanged.
class IProperty : public QObject
{
    Q_OBJECT

public:
    IProperty(const PropertyDefinition &definition, std::shared_ptr<IPropertyParent> owner);

    QString name() const { return m_definition.name; } // untranslated
    QString tag() const { return m_definition.tag; }
    QString type() const { return m_definition.type; }
    QString editorList() const { return m_definition.editors; }
    QStringList editors() const; // those one can choose, in the order of the table
    QString value() const { return m_definition.value; }
    QString typedValue() const;                            // as people type it
    QString editor() const { return m_definition.editor; } // that made the value
    const std::shared_ptr<IPropertyParent> &owner() const { return m_owner; }

    IProperty *parentProperty() const { return qobject_cast<IProperty *>(parent()); }
    QList<IProperty *> children(bool visibleOnly) const;
    void adopt(std::unique_ptr<IProperty> child);
    bool hasDependency() const { return !m_definition.dependsOn.isEmpty(); }
    QString dependencyValue() const { return m_definition.dependsValue; }
    QString dependencyCondition() const { return m_definition.condition; }

    QString displayText() const; // the Value column
    QString summary() const;
    QString toolTip() const; // description, whole value, and what is wrong with it
    bool isValueAccepted() const;
    bool isBool() const { return m_definition.type == QLatin1String("bool"); }
    bool isEnum() const { return m_definition.type.startsWith(QLatin1String("enum")); }
    QStringList choices() const;                       // of bool and enum, untranslated
    std::unique_ptr<QValidator> makeValidator() const; // of typed values; null: anything goes

    void empty();                          // several objects are shown, whose values differ
    bool enter(const EditedValue &edited); // by the user: false when refused

private:
    QString probableEditor() const;
    bool isRemotePath() const { return m_definition.tag == QLatin1String("FTPDirectory"); }

    PropertyDefinition m_definition;
    std::shared_ptr<IPropertyParent> m_owner;
};

class PropertyCollection : public IProperty // the root; owns the tree
{
    Q_OBJECT

public:
    PropertyCollection(const QString &name, const QList<PropertyDefinition> &fields, std::shared_ptr<IPropertyParent> owner);

signals:
    void propertyChanged(GuiLib::IProperty *property); // of any row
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
bool propertiesMatch(const IProperty &one, const IProperty &other); // the same property of two objects

} // namespace GuiLib

using GuiLib::IPropertyParent;
