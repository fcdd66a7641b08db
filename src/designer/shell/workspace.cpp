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
    const QString stored = GuiLib::readDesignerSetting(XMLValues::UP_IC_DESIGNERPASSWORD).toString();
    return stored.isEmpty() ? platform::installationSecret(u"designer-login"_s)
                            : platform::unprotectText(stored).value_or(QString());
}

QString flowsFolder()
{
    return platform::programDataFolder(platform::SpecialFolder::UserData, EnvManager::designerId()) +
           u"/Managed Flows/Remote Flows/localhost"_s;
}

} // namespace

Workspace::Workspace(quint16 serverPort, quint16 watchdogPort)
    : connection(EnvManager::appName(1, 1), password(), serverPort ? serverPort : EnvManager::port(XMLValues::UP_IC_PICTORAPORT)),
      watchdog(watchdogPort ? watchdogPort : EnvManager::port(XMLValues::UP_IC_WATCHDOGPORT)), dialog(connection),
      requests(connection, dialog), store(flowsFolder()), flows(store, connection, requests, dialog, shown),
      exchange(flows, connection, requests, dialog), watch(connection, requests), serverStop(connection, watchdog, dialog)
{
}

} // namespace Pictora
