#pragma once

#include <QString>

#include <memory>
#include <utility>
#include <vector>

// What the handles FlowObject and FlowObjectField stand for. Only the sources of this folder include it.
namespace ZECore {

// Attributes keep the order that they have in the file.
using Attributes = std::vector<std::pair<QString, QString>>;

using SharedAttributes = std::shared_ptr<const Attributes>;

// The attribute that tells objects apart to which two designers have given the same id.
inline const QString birthMark = QStringLiteral("BirthMark");

struct FieldData
{
    QString name;
    QString value;
    SharedAttributes attributes;
};
using FieldList = std::vector<std::shared_ptr<FieldData>>;

struct ObjectData
{
    Attributes properties;
    std::shared_ptr<FieldList> fields = std::make_shared<FieldList>();

    // True while `fields` belongs to a frozen object. ownFields() copies the list before anybody can write to it.
    bool borrowsFields = false;

    // A frozen object never changes again and is read without a lock.
    bool frozen = false;

    // False for a declaration, a private copy and a removed object.
    bool inFlow = false;

    const FieldData *find(const QString &name) const;
    FieldList &ownFields();
    std::shared_ptr<ObjectData> copy() const;
};

const QString *findAttribute(const Attributes &, const QString &name);
void setAttribute(Attributes &, const QString &name, const QString &value);

// Equal lists share one copy in the process: hundreds of flows repeat the same labels, tool tips and choices.
SharedAttributes shareAttributes(Attributes);

} // namespace ZECore
