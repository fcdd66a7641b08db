#pragma once

#include "corekit/flow/flow_object.h"
#include "server/flows/finding.h"

// Gives an element or connection of another release the fields that its definition has today. It keeps its values; what is
// missing or no longer supported is reported.
void updateFields(ZECore::FlowObject, const ZECore::FlowObject &definition, QList<Finding> &);

// An editor that nobody knows any more gives way to the field's first one.
void repairEditors(const ZECore::FlowObject &);

// Cuts the lists of editors in a definition from outside down to those that exist. A field keeps at least the inline one.
void dropUnknownEditors(const ZECore::FlowObject &definition);
