#include "corekit/flow/flow_xml.h"

#include <QHash>
#include <QSet>

#include <algorithm>

using namespace Qt::StringLiterals;

namespace ZECore {

static std::shared_ptr<FieldData> readField(const XmlNode &node)
{
    return std::make_shared<FieldData>(FieldData{node.name, node.text, shareAttributes(node.attributes)});
}

static void writeField(const FieldData &field, XmlNode &fields)
{
    fields.add(field.name, field.value).attributes = *field.attributes;
}

// One object

std::shared_ptr<ObjectData> readObject(const XmlNode &node, const QString &fieldsName)
{
    auto object = std::make_shared<ObjectData>();
    object->properties = node.attributes;
    if (const XmlNode *fields = node.child(fieldsName)) {
        object->fields->reserve(fields->children.size());
        for (const XmlNode &field : fields->children)
            object->fields->push_back(readField(field));
    }
    return object;
}

void writeObject(const ObjectData &object, XmlNode &node)
{
    node.attributes = object.properties;
    XmlNode &fields = node.add(u"Fields"_s);
    fields.children.reserve(object.fields->size());
    for (const auto &field : *object.fields)
        writeField(*field, fields);
}

void appendFields(const XmlNode &fields, ObjectData &object)
{
    FieldList &own = object.ownFields();
    for (const XmlNode &field : fields.children) {
        if (!object.find(field.name))
            own.push_back(readField(field));
    }
}

// All objects of a flow

static QString idOf(const ObjectData &object)
{
    const QString *id = findAttribute(object.properties, u"Id"_s);
    return id ? *id : QString();
}

static std::shared_ptr<ObjectData> readObjectLike(const ObjectData &model, const XmlNode &node)
{
    auto object = std::make_shared<ObjectData>();
    object->properties = node.attributes;
    std::erase_if(object->properties, [](const auto &attribute) { return attribute.first == "Like"_L1; });
    object->fields->reserve(model.fields->size());
    for (const auto &field : *model.fields)
        object->fields->push_back(std::make_shared<FieldData>(*field));

    const XmlNode *changes = node.child(u"Fields"_s);
    if (!changes)
        return object;
    auto next = object->fields->begin();
    for (const XmlNode &change : changes->children) {
        next = std::find_if(next, object->fields->end(), [&](const auto &field) { return field->name == change.name; });
        if (next == object->fields->end())
            return nullptr;
        (*next)->value = change.text;
        if (!change.attributes.empty())
            (*next)->attributes = shareAttributes(change.attributes);
        ++next;
    }
    return object;
}

std::optional<ObjectList> readObjects(const XmlNode &flow)
{
    ObjectList objects;
    QHash<QString, std::shared_ptr<ObjectData>> byId;
    for (const XmlNode &node : flow.children) {
        if (node.name != "Object"_L1)
            continue;
        const QString like = node.attribute(u"Like"_s);
        const std::shared_ptr<ObjectData> model = byId.value(like);
        std::shared_ptr<ObjectData> object = like.isEmpty() ? readObject(node) : model ? readObjectLike(*model, node) : nullptr;
        if (!object)
            return std::nullopt;
        if (const QString id = idOf(*object); !byId.contains(id))
            byId.insert(id, object);
        objects.push_back(std::move(object));
    }
    return objects;
}

static bool canBeModel(const ObjectData &object)
{
    QSet<QString> names;
    for (const auto &field : *object.fields)
        names.insert(field->name);
    return !idOf(object).isEmpty() && names.size() == qsizetype(object.fields->size());
}

static bool canBeLike(const ObjectData &object, const ObjectData &model)
{
    return std::ranges::equal(*object.fields, *model.fields, [](const auto &field, const auto &other) {
        return field->name == other->name && (field->attributes == other->attributes || !field->attributes->empty());
    });
}

static void writeObjectLike(const ObjectData &object, const ObjectData &model, XmlNode &node)
{
    node.attributes = object.properties;
    node.setAttribute(u"Like"_s, idOf(model));
    XmlNode &changes = node.add(u"Fields"_s);
    for (size_t i = 0; i < object.fields->size(); ++i) {
        const FieldData &field = *(*object.fields)[i], &other = *(*model.fields)[i];
        if (field.attributes != other.attributes)
            writeField(field, changes);
        else if (field.value != other.value)
            changes.add(field.name, field.value);
    }
}

void writeObjects(const ObjectList &objects, XmlNode &flow)
{
    flow.children.reserve(flow.children.size() + objects.size());
    QHash<QString, const ObjectData *> models; // the first fitting object of each type
    QSet<QString> ids;
    for (const auto &object : objects) {
        const FieldData *type = object->find(u"Type"_s);
        const ObjectData *&model = models[type ? type->value : QString()];
        XmlNode &node = flow.add(u"Object"_s);
        if (model && canBeLike(*object, *model))
            writeObjectLike(*object, *model, node);
        else
            writeObject(*object, node);
        if (!model && !ids.contains(idOf(*object)) && canBeModel(*object))
            model = object.get();
        ids.insert(idOf(*object));
    }
}

} // namespace ZECore
