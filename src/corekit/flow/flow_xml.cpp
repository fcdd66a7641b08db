#include "corekit/flow/flow_xml.h"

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

ObjectList readObjects(const XmlNode &flow)
{
    ObjectList objects;
    for (const XmlNode &node : flow.children) {
        if (node.name == "Object"_L1)
            objects.push_back(readObject(node));
    }
    return objects;
}

void writeObjects(const ObjectList &objects, XmlNode &flow)
{
    flow.children.reserve(flow.children.size() + objects.size());
    for (const auto &object : objects)
        writeObject(*object, flow.add(u"Object"_s));
}

} // namespace ZECore
