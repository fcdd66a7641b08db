#pragma once

#include "platform/automation.h"

#include <memory>

class FrameworkObject;
class QObject;

// A script object as VBScript reaches it: members by name in any letter case, `length` and its kin as properties, the function
// `at` as the default member of lists.
// The object stays the caller's.
platform::DispatchPtr wrapForVBScript(FrameworkObject &object);

// The script owns the object from now on.
platform::DispatchPtr wrapForVBScript(std::unique_ptr<FrameworkObject> object);

// The object behind a wrapper; null when the value is no wrapper.
QObject *wrappedObject(const QVariant &value);
