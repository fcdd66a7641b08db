#include "server/settings/plugin_info.h"

#include "env/env_manager.h"
#include "platform/settings_store.h"

#include <QHash>
#include <QSettings>

#include <mutex>

using namespace Qt::StringLiterals;

using ZECore::EnvManager;

namespace {

const QString stateTexts[] = {{}, u"Present"_s, u"Absent"_s, u"ExtResource"_s};

std::unique_ptr<QSettings> settingsOf(const QString &plugin)
{
    auto settings = platform::openSettings(platform::SettingsScope::User, EnvManager::serverId());
    settings->beginGroup(u"PluginsInfo"_s);
    settings->beginGroup(plugin);
    return settings;
}

struct Application
{
    QString path;
    PluginInfo::State state = PluginInfo::State::Unknown;
};

// Every job of an element asks for its application; nobody but this server writes these settings.
std::mutex knownMutex;
QHash<QString, Application> known;

Application applicationOf(const QString &plugin)
{
    const std::lock_guard lock(knownMutex);
    const auto found = known.constFind(plugin);
    if (found != known.cend())
        return *found;
    const auto settings = settingsOf(plugin);
    const auto text =
        std::find(std::begin(stateTexts), std::end(stateTexts), settings->value(u"ApplicationPathState"_s).toString());
    const auto state =
        text == std::end(stateTexts) ? PluginInfo::State::Unknown : PluginInfo::State(text - std::begin(stateTexts));
    return *known.insert(plugin, {settings->value(u"ApplicationPath"_s).toString(), state});
}

} // namespace

QString PluginInfo::getApplicationPath(const QString &plugin)
{
    return applicationOf(plugin).path;
}

PluginInfo::State PluginInfo::getApplicationPathState(const QString &plugin)
{
    return applicationOf(plugin).state;
}

void PluginInfo::setApplicationPath(const QString &plugin, const QString &path, State state)
{
    const std::lock_guard lock(knownMutex);
    const auto settings = settingsOf(plugin);
    settings->setValue(u"ApplicationPath"_s, path);
    settings->setValue(u"ApplicationPathState"_s, stateTexts[int(state)]);
    known.insert(plugin, {path, state});
}

QString PluginInfo::getPackage(const QString &plugin)
{
    return settingsOf(plugin)->value(u"Package"_s).toString();
}

void PluginInfo::setPackage(const QString &plugin, const QString &path)
{
    if (getPackage(plugin) != path)
        settingsOf(plugin)->setValue(u"Package"_s, path);
}
