/*
 * Makes the objects that the whole program shares and hands each one references to those it works
 * with, with the flow store rooted in a folder below the user's program data.
 */
#include "designer/shell/workspace.h"

#include "env/env_manager.h"
#include "platform/paths.h"

using namespace Qt::StringLiterals;
using ZECore::EnvManager;

namespace Pictora {

namespace {

QString flowsFolder()
{
    return platform::programDataFolder(platform::SpecialFolder::UserData, EnvManager::designerId()) +
           u"/Managed Flows/Remote Flows/localhost"_s;
}

} // namespace

// C++ makes the members in the order of the header, whatever the order here, so a member may use
// only what is declared above it.
Workspace::Workspace()
    : dialog(connection), requests(connection, dialog), store(flowsFolder()), flows(store, connection, dialog, shown),
      activation(flows, connection, requests, dialog), exchange(flows, connection, requests, dialog),
      renewal(flows, exchange, activation, connection, dialog), watch(connection, requests),
      serverStop(connection, watchdog, dialog), checks(connection), pluginChecks(shown, catalogue, connection)
{
}

} // namespace Pictora
