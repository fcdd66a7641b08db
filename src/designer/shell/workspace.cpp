#include "designer/shell/workspace.h"

#include "designer/widgets/designer_settings.h"
#include "env/env_manager.h"
#include "env/xml_values.h"
#include "platform/secrets.h"

using namespace Qt::StringLiterals;
using ZECore::EnvManager, ZECore::XMLValues;

namespace Pictora {

namespace {

QString password()
{
    const QString own = GuiLib::readDesignerSetting(XMLValues::UP_IC_DESIGNERPASSWORD).toString();
    return own.isEmpty() ? platform::installationSecret(u"designer-login"_s) : platform::unprotectText(own).value_or(QString());
}

QString flowsFolder()
{
    return platform::programDataFolder(platform::SpecialFolder::UserData, EnvManager::designerId()) +
           u"/Managed Flows/Remote Flows/localhost"_s;
}

quint16 orFromSettings(quint16 port, const QString &key)
{
    return port ? port : EnvManager::port(key);
}

} // namespace

Workspace::Workspace(quint16 serverPort, quint16 watchdogPort)
    : connection(EnvManager::builtInName(), password(), orFromSettings(serverPort, XMLValues::UP_IC_PICTORAPORT)),
      watchdog(orFromSettings(watchdogPort, XMLValues::UP_IC_WATCHDOGPORT)), dialog(connection), requests(connection, dialog),
      store(flowsFolder()), flows(store, connection, dialog, shown), activation(flows, connection, requests, dialog),
      exchange(flows, connection, requests, dialog), renewal(flows, exchange, activation, connection, dialog),
      watch(connection, requests), serverStop(connection, watchdog, dialog), checks(connection),
      pluginChecks(shown, catalogue, connection)
{
}

} // namespace Pictora
