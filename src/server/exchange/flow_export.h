#pragma once

#include "corekit/flow/flow_object.h"

class ToolRegistry;
struct SettingsValues;

// Writes a flow and the files that it names into one package: a ZIP of flow.xml, manifest.xml and Property Sets/<n>/<file>. The
// server's own files and hidden ones stay out of it.
struct FlowExport
{
    [[nodiscard]] static bool exportFlow(ZECore::FlowPtr, const QString &package, const ToolRegistry &, const SettingsValues &);
};
