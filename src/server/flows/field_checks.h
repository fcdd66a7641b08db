#pragma once

#include "corekit/flow/flow_object.h"
#include "server/flows/finding.h"

class ElementQuestions;
namespace ZECore {
class IDawnlitPlugin;
}

// What is wrong with the values of one element or connection. Reports every bad field.
QList<Finding> checkFields(const ZECore::Flow &, const ZECore::FlowObject &, const ElementQuestions &);

// Settings files, and entries in the library of an outside application, that don't exist any more.
QList<Finding> checkSettingsFiles(const ZECore::FlowObject &element, const ZECore::IDawnlitPlugin &);
