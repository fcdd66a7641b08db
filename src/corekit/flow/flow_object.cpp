/*
 * Gives access to the attributes and fields of one flow object through handles that share its
 * data. A write first asks beginChange, which refuses null and frozen objects, and then works on
 * the object's own field list, so that data shared with a copy stays as it was. Field handles
 * reach their object the same way. When a write touches something that the flow has derived tables
 * or ids from, the flow is told to forget them. XML definitions, including those in script
 * packages, are read into such objects or appended to them.
 */
#include "corekit/flow/flow_object.h"

#include "corekit/files/file_handler.h"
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
    // Shared data needs no comparison. Two null handles have the same content, a null one and any
    // other do not.
    if (m_data == other.m_data || !m_data || !other.m_data)
        return m_data == other.m_data;
    const auto same = [](const auto &one, const auto &two) {
        return one == two || (one->name == two->name && one->value == two->value && *one->attributes == *two->attributes);
    };
    // Fields are compared in stored order, so the same fields in another order count as different
    // content.
    return m_data->properties == other.m_data->properties &&
           (m_data->fields == other.m_data->fields || std::ranges::equal(*m_data->fields, *other.m_data->fields, same));
}

bool FlowObject::isVersionOf(const FlowObject &other) const
{
    // Id and birth mark must both match. Objects of old flows have no mark, so for them two empty
    // texts match and the id alone decides.
    return getId() == other.getId() && getProperty(birthMark) == other.getProperty(birthMark);
}

QString FlowObject::getBirthMark() const
{
    return getProperty(birthMark);
}

QString FlowObject::getId() const
{
    return getProperty(XMLKey::ID_);
}
// The type is kept in a field, while id and class are attributes of the object itself.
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

bool FlowObject::leavesOriginals() const
{
    // A submit hierarchy is an entrance whatever leads to it, a folder only as long as no
    // connection does.
    const bool isEntrance =
        is(ElementType::SubmitHierarchy) || (is(ElementType::Folder) && getFlow()->getIncomingConnections(getId()).isEmpty());
    return isEntrance && getFieldAsBool(XMLKey::LEAVEORIGINALS);
}

bool FlowObject::keepsJobs() const
{
    // getFolderPath gives a path for these types only, so a type added here gets its "Path"
    // treated as a job folder.
    constexpr ElementType types[] = {ElementType::Folder,     ElementType::Checkpoint,       ElementType::SubmitPoint,
                                     ElementType::RecycleBin, ElementType::ArchiveHierarchy, ElementType::SubmitHierarchy};
    return std::ranges::any_of(types, [this](ElementType type) { return is(type); });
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
    // An object 12 in flow 3 gives "3_12". Outside a flow only "12" is left, which is unique in no
    // wider sense.
    return owner ? owner->getId() + u'_' + getId() : getId();
}

FlowPtr FlowObject::getFlow() const
{
    // The mark is in the shared data, so every handle to a removed object gets null here, even
    // though m_flow still keeps the snapshot alive.
    return m_data && m_data->inFlow ? m_flow : nullptr;
}

QString FlowObject::getProperty(const QString &name) const
{
    const QString *value = m_data ? findAttribute(m_data->properties, name) : nullptr;
    return value ? *value : QString();
}

void FlowObject::setProperty(const QString &name, const QString &value)
{
    if (!beginChange("FlowObject::setProperty"))
        return;
    // The attribute may be the id, so the flow forgets its ids whatever the name is.
    setAttribute(m_data->properties, name, value);
    if (m_flow)
        m_flow->forgetIds();
}

bool FlowObject::beginChange(const char *place) const
{
    // The callers must leave without writing when this is false. The log tells a null handle from
    // a frozen object.
    if (!m_data || m_data->frozen) {
        log_assert(m_data ? u"A frozen flow cannot be changed"_s : u"There is no flow object"_s, place);
        return false;
    }
    return true;
}

// The flow knows which elements a connection links, and the highest id.
void FlowObject::fieldChanged(const QString &name)
{
    if (m_flow && (name == XMLKey::SOURCEOBJECT || name == XMLKey::DESTOBJECT))
        m_flow->forgetTables();
    else if (m_flow && name == "LastObjId"_L1)
        m_flow->forgetIds();
}

// FlowObject: fields

QList<FlowObjectField> FlowObject::getFields() const
{
    QList<FlowObjectField> result;
    if (!m_data)
        return result;
    // The handles given out can be written through, so an object that may still change hands out
    // its own fields. Frozen data is read as it stands, because other threads may be reading it
    // too.
    const FieldList &fields = m_data->frozen ? *m_data->fields : m_data->ownFields();
    result.reserve(fields.size());
    for (const auto &field : fields)
        result.append(FlowObjectField(field, *this));
    return result;
}

FlowObjectField FlowObject::getField(const QString &name) const
{
    if (!m_data)
        return {};
    const FieldList &fields = m_data->frozen ? *m_data->fields : m_data->ownFields();
    // The first of several fields with one name is found. Such duplicates are possible, since
    // addField does not look for a present field.
    const auto it = std::ranges::find(fields, name, &FieldData::name);
    return it == fields.end() ? FlowObjectField() : FlowObjectField(*it, *this);
}

FlowObjectField FlowObject::createField(const QString &name)
{
    if (!beginChange("FlowObject::createField"))
        return {};
    // The present field keeps its value and attributes. Thanks to this, setSourceId and
    // setDestinationId overwrite the old id instead of adding a second field.
    if (const FlowObjectField present = getField(name); !present.isNull())
        return present;
    m_data->ownFields().push_back(std::make_shared<FieldData>(FieldData{name, {}, shareAttributes({})}));
    return FlowObjectField(m_data->fields->back(), *this);
}

bool FlowObject::hasField(const QString &name) const
{
    // This hands out no field, so unlike getField it has no need for the object's own list.
    return m_data && m_data->find(name);
}

void FlowObject::addField(const FlowObjectField &field)
{
    if (field.isNull() || !beginChange("FlowObject::addField"))
        return;
    // The copy still shares its attribute list with the original. That works because setProperty
    // and removeProperty replace the list and leave the old one alone.
    m_data->ownFields().push_back(std::make_shared<FieldData>(*field.m_data));
    fieldChanged(field.m_data->name);
}

void FlowObject::removeField(const QString &name)
{
    if (!beginChange("FlowObject::removeField"))
        return;
    // All fields of that name go, not just the first. Handles to them keep their content, as they
    // share ownership of it.
    std::erase_if(m_data->ownFields(), [&](const auto &field) { return field->name == name; });
    fieldChanged(name);
}

void FlowObject::removeAllFields()
{
    if (!beginChange("FlowObject::removeAllFields"))
        return;
    m_data->ownFields().clear();
    if (m_flow)
        m_flow->forgetTables();
}

// Tests one step of a dependency. With "Dependencyvalue" "A;B", the master value "B" is listed:
// the condition holds, or fails if "DependencyCondition" is the one for "not equals". For "C" it
// is the reverse. Without a list nothing is listed, so only the "not equals" condition holds. The
// comparison is exact, including case.
static bool dependencyHolds(const FieldData &field, const QString &masterValue)
{
    const QString *values = findAttribute(*field.attributes, u"Dependencyvalue"_s);
    const QString *condition = findAttribute(*field.attributes, u"DependencyCondition"_s);
    const bool listed = values && values->split(u';').contains(masterValue);
    return listed != (condition && *condition == XMLValues::CONDITION_NOTEQUALS);
}

// Looks at the direct dependency only and takes the value from the caller, not from the object.
// applies follows the whole chain with the stored values.
QList<FlowObjectField> FlowObject::getFieldsDepended(const QString &key, const QString &value) const
{
    QList<FlowObjectField> result = getFields();
    result.removeIf([&](const FlowObjectField &field) {
        return field.getProperty(XMLKey::DEPENDENCY) != key || !dependencyHolds(*field.m_data, value);
    });
    return result;
}

bool FlowObject::applies(const FlowObjectField &field) const
{
    // Walks from the field to its master, then to the master's master, until a field depends on
    // nothing. A null field or object applies.
    const FieldData *current = field.m_data.get();
    // The field may come from another object, so with 3 fields in this one an honest chain has up
    // to 4 links, which is why the comparison includes the size. A cycle in which every condition
    // holds ends as true.
    for (size_t steps = 0; m_data && current && steps <= m_data->fields->size(); ++steps) { // The limit ends a cycle.
        const QString *master = findAttribute(*current->attributes, u"Dependency"_s);
        if (!master || master->isEmpty())
            return true;
        const FieldData *next = m_data->find(*master);
        // A master that is missing counts as one with an empty value. If that satisfies the
        // condition, the chain ends there.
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
    // Only the "Fields" child matters, the name of the root is not checked. Without that child the
    // object stays unchanged.
    const XmlNode *fields = node ? node->child(u"Fields"_s) : nullptr;
    if (!fields)
        return false;
    appendFields(*fields, *m_data);
    return true;
}

bool FlowObject::injectScriptProperties(const QString &package)
{
    // The package is opened only after FileHandler has found that it answers.
    return FileHandler::answers(package) &&
           injectPropertiesFromXML(ScriptPackageDeclaration::fromPackage(package).getFlowElementDescription());
}

bool FlowObject::injectScriptConnectProp(const QString &package)
{
    if (!FileHandler::answers(package))
        return false;
    const ScriptPackageDeclaration declaration = ScriptPackageDeclaration::fromPackage(package);
    const QString injected = declaration.getInjectedProperties();
    // A script that declares nothing for its connections is a success, as long as its declaration
    // has no error. After an error nothing is added.
    return declaration.getError().isEmpty() && (injected.isEmpty() || injectPropertiesFromXML(injected));
}

QString FlowObject::toXmlString() const
{
    if (!m_data)
        return {};
    XmlNode node{.name = u"Object"_s};
    writeObject(*m_data, node);
    return QString::fromUtf8(node.toXml());
}

FlowObject FlowObject::copy() const
{
    // Having no flow, the copy can be changed without making the original's flow forget anything.
    return m_data ? FlowObject(m_data->copy(), nullptr) : FlowObject();
}

// FlowObjectField

QString FlowObjectField::getName() const
{
    return m_data ? m_data->name : QString();
}
QString FlowObjectField::getValue() const
{
    return m_data ? m_data->value : QString();
}
QString FlowObjectField::getSubType() const
{
    return getProperty(XMLKey::SUBTYPE);
}

QString FlowObjectField::getProperty(const QString &attribute) const
{
    const QString *value = m_data ? findAttribute(*m_data->attributes, attribute) : nullptr;
    return value ? *value : QString();
}

bool FlowObjectField::hasProperty(const QString &attribute) const
{
    return m_data && findAttribute(*m_data->attributes, attribute);
}

void FlowObjectField::setProperty(const QString &attribute, const QString &value)
{
    if (!m_data || !m_object.beginChange("FlowObjectField::setProperty"))
        return;
    // The attribute list can be shared with copies of this field, so a changed list takes its
    // place. Editing it directly would change those copies too.
    Attributes attributes = *m_data->attributes;
    setAttribute(attributes, attribute, value);
    m_data->attributes = shareAttributes(std::move(attributes));
}

void FlowObjectField::removeProperty(const QString &attribute)
{
    // The presence test comes first, so removing an absent attribute is silent even on a frozen
    // object, where setProperty would log.
    if (!hasProperty(attribute) || !m_object.beginChange("FlowObjectField::removeProperty"))
        return;
    Attributes attributes = *m_data->attributes;
    std::erase_if(attributes, [&](const auto &pair) { return pair.first == attribute; });
    m_data->attributes = shareAttributes(std::move(attributes));
}

QStringList FlowObjectField::propertyNames() const
{
    QStringList names;
    if (m_data) {
        for (const auto &[name, value] : *m_data->attributes)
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
    // Switching it off removes the attribute instead of storing "false".
    if (opaque)
        setProperty(XMLKey::OPAQUEPROPERTY, u"true"_s);
    else
        removeProperty(XMLKey::OPAQUEPROPERTY);
}

} // namespace ZECore
