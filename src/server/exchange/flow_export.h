#pragma once

#include "corekit/flow/flow_object.h"

class ToolRegistry;

// Writes a flow and all files that it names into one package: a ZIP of flow.xml, manifest.xml and Property Sets/<n>/<file>.
struct FlowExport
{
    [[nodiscard]] static bool exportFlow(ZECore::FlowPtr, const QString &package, const ToolRegistry &);
};
