#pragma once

#include "designer/connection/server_operation_dialog.h"
#include "designer/elements/element_catalogue.h"
#include "designer/flows/flow_exchange.h"
#include "designer/shell/server_watch.h"

namespace Pictora {

// What the window, its commands and the start work on: everything that lives as long as the program.
struct Workspace
{
    Workspace(quint16 serverPort, quint16 watchdogPort);

    OstrelConnection connection;
    WatchdogConnection watchdog;
    ServerOperationDialog dialog;
    RequestCollector requests;
    ElementCatalogue catalogue;
    ShownFlows shown;
    FlowStore store;
    FlowManager flows;
    FlowExchange exchange;
    ServerWatch watch;
    ServerStop serverStop;
};

} // namespace Pictora
