#pragma once

#include "designer/canvas/plugin_checks.h"
#include "designer/connection/server_operation_dialog.h"
#include "designer/connection/watchdog_connection.h"
#include "designer/elements/element_catalogue.h"
#include "designer/flows/flow_renewal.h"
#include "designer/shell/server_checks.h"
#include "designer/shell/server_stop.h"
#include "designer/shell/server_watch.h"

namespace Pictora {

// What there is once in the program, in the order in which it is made. Panes and commands work with it.
struct Workspace
{
    Workspace();

    OstrelConnection connection;
    WatchdogConnection watchdog;
    ServerOperationDialog dialog;
    RequestCollector requests;
    ElementCatalogue catalogue;
    ShownFlows shown;
    FlowStore store;
    FlowManager flows;
    FlowActivation activation;
    FlowExchange exchange;
    FlowRenewal renewal;
    ServerWatch watch;
    ServerStop serverStop;
    ServerChecks checks;
    PluginChecks pluginChecks;
};

} // namespace Pictora
