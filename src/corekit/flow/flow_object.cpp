#include "corekit/flow/flow_object.h"

#include "corekit/flow/flow.h"
#include "corekit/flow/flow_static_info_manager.h"
#include "corekit/flow/flow_xml.h"
#include "corekit/flow/script_package.h"
#include "corekit/log/log_message.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <algorithm>

using namespace Qt::StringLiterals;

namespace ZECore {

// FlowObject: identity

bool FlowObject::hasSameContent(const FlowObject &other) const
{
    if (data == other.data || !data || !other.data)
        return data == other.data;
    const auto same = [](const auto &one, const auto &two) {
        return one == two || (one->name == two->name && one->value == two->value && *one->attributes == *two->attributes);
    };
    return data->properties == other.data->properties &&
           (data->fields == other.data->fields || std::ranges::equal(*data->fields, *other.data->fields, same));
}

QString FlowObject::getId() const
{
    return getProperty(XMLKey::ID_);
}
QString FlowObject::getType() const
{
    return getFieldAsString(XMLKey::TYPE);
}

bool FlowObject::is(ElementType type) const
{
    return getType() == elementTypeText(type);
}

bool FlowObject::isConnection() const
{
    return getProperty(XMLKey::CLASS) == XMLValues::CONNECTION;
}

bool FlowObject::isWatchedFolder() const
{
    return is(ElementType::Folder) || is(ElementType::SubmitHierarchy);
}

QString FlowObject::sourceId() const
{
    return getFieldAsString(XMLKey::SOURCEOBJECT);
}

void FlowObject::setSourceId(const QString &elementId)
{
    createField(XMLKey::SOURCEOBJECT).setValue(elementId);
}

QString FlowObject::destinationId() const
{
    return getFieldAsString(XMLKey::DESTOBJECT);
}

void FlowObject::setDestinationId(const QString &elementId)
{
    createField(XMLKey::DESTOBJECT).setValue(elementId);
}

QString FlowObject::getName() const
{
    return getFieldAsString(XMLKey::NAME);
}

QString FlowObject::getUniqueId() const
{
    const FlowPtr owner = getFlow();
    return owner ? owner->getId() + u'_' + getId() : getId();
}

FlowPtr FlowObject::getFlow() const
{
    return data && data->inFlow ? flow : nullptr;
}

QString FlowObject::getProperty(const QString &name) const
{
    const QString *value = data ? findAttribute(data->properties, name) : nullptr;
    return value ? *value : QString();
}

void FlowObject::setProperty(const QString &name, const QString &value)
{
    if (!beginChange("FlowObject::setProperty"))
        return;
    setAttribute(data->properties, name, value);
    if (flow)
        flow->forgetIds();
}

bool FlowObject::beginChange(const char *place) const
{
    if (!data || data->frozen) {
        log_assert(data ? u"A frozen flow cannot be changed"_s : u"There is no flow object"_s, place);
        return false;
    }
    return true;
}

// The flow knows which elements a connection links, and the highest id.
void FlowObject::fieldChanged(const QString &name)
{
    if (flow && (name == XMLKey::SOURCEOBJECT || name == XMLKey::DESTOBJECT))
        flow->forgetTables();
    else if (flow && name == "LastObjId"_L1)
        flow->forgetIds();
}

// FlowObject: fields

QList<FlowObjectField> FlowObject::getFields() const
{
    QList<FlowObjectField> result;
    if (!data)
        return result;
    const FieldList &fields = data->frozen ? *data->fields : data->ownFields();
    result.reserve(fields.size());
    for (const auto &field : fields)
        result.append(FlowObjectField(field, *this));
    return result;
}

FlowObjectField FlowObject::getField(const QString &name) const
{
    if (!data)
        return {};
    const FieldList &fields = data->frozen ? *data->fields : data->ownFields();
    const auto it = std::ranges::find(fields, name, &FieldData::name);
    return it == fields.end() ? FlowObjectField() : FlowObjectField(*it, *this);
}

FlowObjectField FlowObject::createField(const QString &name)
{
    if (!beginChange("FlowObject::createField"))
        return {};
    if (const FlowObjectField present = getField(name); !present.isNull())
        return present;
    data->ownFields().push_back(std::make_shared<FieldData>(FieldData{name, {}, shareAttributes({})}));
    return FlowObjectField(data->fields->back(), *this);
}

bool FlowObject::hasField(const QString &name) const
{
    return data && data->find(name);
}

void FlowObject::addField(const FlowObjectField &field)
{
    if (field.isNull() || !beginChange("FlowObject::addField"))
        return;
    data->ownFields().push_back(std::make_shared<FieldData>(*field.data));
    fieldChanged(field.data->name);
}

void FlowObject::removeField(const QString &name)
{
    if (!beginChange("FlowObject::removeField"))
        return;
    std::erase_if(data->ownFields(), [&](const auto &field) { return field->name == name; });
    fieldChanged(name);
}

void FlowObject::removeAllFields()
{
    if (!beginChange("FlowObject::removeAllFields"))
        return;
    data->ownFields().clear();
    if (flow)
        flow->forgetTables();
}

static bool dependencyHolds(const FieldData &field, const QString &masterValue)
{
    const QString *values = findAttribute(*field.attributes, u"Dependencyvalue"_s);
    const QString *condition = findAttribute(*field.attributes, u"DependencyCondition"_s);
    const bool listed = values && values->split(u';').contains(masterValue);
    return listed != (condition && *condition == XMLValues::CONDITION_NOTEQUALS);
}

QList<FlowObjectField> FlowObject::getFieldsDepended(const QString &key, const QString &value) const
{
    QList<FlowObjectField> result = getFields();
    result.removeIf([&](const FlowObjectField &field) {
        return field.getProperty(XMLKey::DEPENDENCY) != key || !dependencyHolds(*field.data, value);
    });
    return result;
}

bool FlowObject::applies(const FlowObjectField &field) const
{
    const FieldData *current = field.data.get();
    for (size_t steps = 0; data && current && steps <= data->fields->size(); ++steps) { // The limit ends a cycle.
        const QString *master = findAttribute(*current->attributes, u"Dependency"_s);
        if (!master || master->isEmpty())
            return true;
        const FieldData *next = data->find(*master);
        if (!dependencyHolds(*current, next ? next->value : QString()))
            return false;
        current = next;
    }
    return true;
}

// FlowObject: definitions

FlowObject FlowObject::fromXml(const QString &definition)
{
    const std::optional<XmlNode> node = XmlNode::parse(definition.toUtf8());
    if (!node || node->name != "Object"_L1)
        return {};
    return FlowObject(readObject(*node), nullptr);
}

bool FlowObject::injectPropertiesFromXML(const QString &definition)
{
    if (!beginChange("FlowObject::injectPropertiesFromXML"))
        return false;
    const std::optional<XmlNode> node = XmlNode::parse(definition.toUtf8());
    const XmlNode *fields = node ? node->child(u"Fields"_s) : nullptr;
    if (!fields)
        return false;
    appendFields(*fields, *data);
    return true;
}

bool FlowObject::injectScriptProperties(const QString &package)
{
    return injectPropertiesFromXML(ScriptPackageDeclaration::fromPackage(package).getFlowElementDescription());
}

bool FlowObject::injectScriptConnectProp(const QString &package)
{
    const QString injected = ScriptPackageDeclaration::fromPackage(package).getInjectedProperties();
    return injected.isEmpty() || injectPropertiesFromXML(injected);
}

QString FlowObject::toXmlString() const
{
    if (!data)
        return {};
    XmlNode node{.name = u"Object"_s};
    writeObject(*data, node);
    return QString::fromUtf8(node.toXml());
}

FlowObject FlowObject::copy() const
{
    return data ? FlowObject(data->copy(), nullptr) : FlowObject();
}

// FlowObjectField

QString FlowObjectField::getName() const
{
    return data ? data->name : QString();
}
QString FlowObjectField::getValue() const
{
    return data ? data->value : QString();
}
QString FlowObjectField::getSubType() const
{
    return getProperty(XMLKey::SUBTYPE);
}

QString FlowObjectField::getProperty(const QString &attribute) const
{
    const QString *value = data ? findAttribute(*data->attributes, attribute) : nullptr;
    return value ? *value : QString();
}

bool FlowObjectField::hasProperty(const QString &attribute) const
{
    return data && findAttribute(*data->attributes, attribute);
}

void FlowObjectField::setProperty(const QString &attribute, const QString &value)
{
    if (!data || !object.beginChange("FlowObjectField::setProperty"))
        return;
    Attributes attributes = *data->attributes;
    setAttribute(attributes, attribute, value);
    data->attributes = shareAttributes(std::move(attributes));
}

void FlowObjectField::removeProperty(const QString &attribute)
{
    if (!hasProperty(attribute) || !object.beginChange("FlowObjectField::removeProperty"))
        return;
    Attributes attributes = *data->attributes;
    std::erase_if(attributes, [&](const auto &pair) { return pair.first == attribute; });
    data->attributes = shareAttributes(std::move(attributes));
}

QStringList FlowObjectField::propertyNames() const
{
    QStringList names;
    if (data) {
        for (const auto &[name, value] : *data->attributes)
            names.append(name);
    }
    return names;
}

bool FlowObjectField::isOpaque() const
{
    return getProperty(XMLKey::OPAQUEPROPERTY).compare("true"_L1, Qt::CaseInsensitive) == 0;
}

void FlowObjectField::setOpaque(bool opaque)
{
    if (opaque)
        setProperty(XMLKey::OPAQUEPROPERTY, u"true"_s);
    else
        removeProperty(XMLKey::OPAQUEPROPERTY);
}

} // namespace ZECore
