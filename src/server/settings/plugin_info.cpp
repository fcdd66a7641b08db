#include "server/settings/plugin_info.h"

#include "env/env_manager.h"
#include "platform/settings_store.h"

#include <QSettings>

using ZECore::EnvManager;

namespace {

const QString stateTexts[] = {{}, "Present", "Absent", "ExtResource"};

std::unique_ptr<QSettings> settingsOf(const QString &plugin)
{
    auto settings = platform::openSettings(platform::SettingsScope::User, EnvManager::serverId());
    settings->beginGroup("PluginsInfo");
    settings->beginGroup(plugin);
    return settings;
}

} // namespace

QString PluginInfo::getApplicationPath(const QString &plugin)
{
    return settingsOf(plugin)->value("ApplicationPath").toString();
}

PluginInfo::State PluginInfo::getApplicationPathState(const QString &plugin)
{
    const QString text = settingsOf(plugin)->value("ApplicationPathState").toString();
    const auto found = std::find(std::begin(stateTexts), std::end(stateTexts), text);
    return found == std::end(stateTexts) ? State::Unknown : State(found - std::begin(stateTexts));
}

void PluginInfo::setApplicationPath(const QString &plugin, const QString &path, State state)
{
    const auto settings = settingsOf(plugin);
    settings->setValue("ApplicationPath", path);
    settings->setValue("ApplicationPathState", stateTexts[int(state)]);
}
