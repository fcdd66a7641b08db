#pragma once

#include "platform/automation.h"

#include <memory>

class FrameworkObject;
class QObject;

// A script object as VBScript reaches it: members by name in any letter case, `length` and its kin as properties, the function
// `at` as the default member of lists.
platform::DispatchPtr wrapForVBScript(FrameworkObject &object);                 // the caller's object
platform::DispatchPtr wrapForVBScript(std::unique_ptr<FrameworkObject> object); // the script's object
QObject *wrappedObject(const QVariant &value);                                  // null when it is none of these
