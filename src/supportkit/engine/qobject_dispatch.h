// Script objects as both languages reach them: members by name in any letter case, `length` and its kin as properties, the
// function `at` as the default member of lists. What a function raises is thrown as an AutomationError.
#pragma once

#include "platform/automation.h"

#include <memory>

class BaseFrameworkEnvironment;
class FrameworkObject;
class QObject;
struct ScriptClass;

// The error number for what a script object raises: vbObjectError plus 1.
inline constexpr int vbUserError = -2147221504 + 1;

// The object stays the caller's.
platform::DispatchPtr wrapForScript(FrameworkObject &object);

// The script owns the object from now on.
platform::DispatchPtr wrapForScript(std::unique_ptr<FrameworkObject> object);

// Null when the class has no constructor, or none for these arguments.
platform::DispatchPtr createForScript(const ScriptClass &type, const std::shared_ptr<BaseFrameworkEnvironment> &environment,
                                      QVariantList arguments);

// The object behind a wrapper; null when the value is no wrapper.
QObject *wrappedObject(const QVariant &value);
