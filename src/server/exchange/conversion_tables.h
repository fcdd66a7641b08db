#pragma once

#include "corekit/flow/flow_object.h"

// What became of the elements of older flows, as tables.
namespace conversion {

struct FixedValue
{
    const char *field, *value, *editor = nullptr;
};

struct FieldRule
{
    const char *oldField;
    const char *newField;                          // takes over value and editor
    std::vector<FixedValue> fixed = {};            // set together with it
    QString (*convert)(const QString &) = nullptr; // the value changes on the way
};

struct TypeRule
{
    const char *oldType, *newType; // the new one is a plug-in's
    std::vector<FieldRule> fields; // all others keep their names
    void (*finish)(const ZECore::FlowObject &old, const ZECore::FlowObject &made) = nullptr;
    // For each connection that leaves the element; `highestPriority`: of all connections of the old flow.
    void (*connect)(const ZECore::FlowObject &old, const ZECore::FlowObject &made, int highestPriority) = nullptr;
};

const TypeRule *findType(const QString &oldType);

QString renamedType(const QString &type); // of plug-ins that have another name now; empty: none
bool isKnownEditor(const QString &id);

} // namespace conversion
