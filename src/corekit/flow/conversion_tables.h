#pragma once

#include "corekit/flow/flow_object.h"

// What became of the elements of older flows, as tables.
namespace conversion {

struct FixedValue
{
    const char *field;
    const char *value;
    const char *editor = nullptr;
};

struct FieldRule
{
    const char *oldField;

    // This field takes over the old one's value and editor.
    const char *newField;

    // These values are set together with it.
    std::vector<FixedValue> fixed = {};

    // Changes the value on the way, when given.
    QString (*convert)(const QString &) = nullptr;
};

struct TypeRule
{
    const char *oldType;

    // The type of the plug-in that takes over.
    const char *newType;

    // Fields without a rule keep their names.
    std::vector<FieldRule> fields;

    void (*finish)(const ZECore::FlowObject &old, const ZECore::FlowObject &made) = nullptr;

    // For each connection that leaves the element; `highestPriority`: of all connections of the old flow.
    void (*connect)(const ZECore::FlowObject &old, const ZECore::FlowObject &made, int highestPriority) = nullptr;
};

const TypeRule *findType(const QString &oldType);

// The present name of a plug-in that has been renamed, or empty.
QString renamedType(const QString &type);

bool isKnownEditor(const QString &id);

} // namespace conversion
