#pragma once

#include "corekit/flow/flow.h"

#include <QFuture>
#include <QMap>
#include <QObject>
#include <QStringList>

#include <memory>

class QValidator;

namespace GuiLib {

struct EditedValue
{
    QString value, editor;
    QMap<QString, QString> extra; // other fields of the same object that the editor has changed, and only those
};

// Whose properties they are: an element, a connection, a flow, the preferences.
class IPropertyParent
{
public:
    virtual ~IPropertyParent() = default;
    virtual QString toXml() const { return {}; }
    virtual QString typeName() const { return {}; }                     // "FTPSend", "UserPreferences"
    virtual bool checkValue(const QString &tag, QString &reason) const; // true: no known problem
    virtual QString fieldAttribute(const QString &tag, const QString &attribute) const;
    virtual QString presetDisplayName() const { return {}; }
    virtual QFuture<QStringList> configuratorData(QString tag); // the choices that a plug-in offers
};

// A row of the properties explorer: one field, with the fields that depend on it. A copy: the flow changes only through what
// its owner does on propertyChanged.
class IProperty : public QObject
{
public:
    QString name() const, tag() const, toolTip() const, value() const, previousValue() const, editor() const,
        previousEditor() const;
    QMap<QString, QString> attributes() const;
    IProperty *parentProperty() const;
    int childCount(bool visibleOnly) const;
    IProperty *child(int index, bool visibleOnly) const; // null out of range
    bool hasDependency() const, isValueAccepted() const;
    QString dependencyValue() const, dependencyCondition() const; // "Equals", "Not-equals"
    QString displayText() const, summary() const;                 // the Value column; the tool tip
    bool usesDisplayText() const, isMixedEditor() const, isPluginEditor() const, isBool() const, isEnum() const;
    const QValidator *validator() const;
    void setValue(const QString &value, bool silent = false, bool force = false); // by program: taken as it is
    bool enter(const EditedValue &value);                                         // by the user: false when the validator refuses
};

class GenericProperty : public IProperty // made from a field's definition
{
public:
    QString type() const, editorList() const;
    bool isOpaqueValue() const; // to be stored as a value document or condition
};

class PropertyCollection : public IProperty // the root; owns the tree
{
    Q_OBJECT

signals:
    void propertyChanged(IProperty *property); // of any row, unless silent
};

std::unique_ptr<PropertyCollection> createElementPropertyCollection(const ZECore::FlowObject &object, const QString &name,
                                                                    std::shared_ptr<IPropertyParent> parent);
std::unique_ptr<PropertyCollection> createFlowPropertyCollection(const ZECore::Flow &flow, const QString &name,
                                                                 std::shared_ptr<IPropertyParent> parent);
IProperty *findPropertyByTag(IProperty *root, const QString &tag);
QList<IProperty *> collectProperties(IProperty *root);
bool propertiesMatch(const IProperty &one, const IProperty &other); // the same property of two objects

} // namespace GuiLib

using GuiLib::IPropertyParent;
