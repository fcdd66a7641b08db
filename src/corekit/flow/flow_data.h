#pragma once

#include <QString>

#include <memory>
#include <utility>
#include <vector>

// What the handles FlowObject and FlowObjectField stand for. Only the sources of this folder include it.
namespace ZECore {

using Attributes = std::vector<std::pair<QString, QString>>; // in the order of the file
using SharedAttributes = std::shared_ptr<const Attributes>;

struct FieldData
{
    QString name, value;
    SharedAttributes attributes;
};
using FieldList = std::vector<std::shared_ptr<FieldData>>;

struct ObjectData
{
    Attributes properties;
    std::shared_ptr<FieldList> fields = std::make_shared<FieldList>();
    bool borrowsFields = false; // `fields` belong to a frozen object; ownFields() copies them before anybody can write
    bool frozen = false;        // nothing here changes any more: read without a lock
    bool inFlow = false;        // not a declaration, a private copy or a removed object

    const FieldData *find(const QString &name) const;
    FieldList &ownFields();
    std::shared_ptr<ObjectData> copy() const;
};

const QString *findAttribute(const Attributes &, const QString &name);
void setAttribute(Attributes &, const QString &name, const QString &value);

// Equal lists share one copy in the process: hundreds of flows repeat the same labels, tool tips and choices.
SharedAttributes shareAttributes(Attributes);

} // namespace ZECore
