#pragma once

#include <QString>

// Where the outside applications of plug-ins are: group "PluginsInfo" of the server's user settings.
struct PluginInfo
{
    // ExtResource means that the plug-in needs no path.
    enum class State { Unknown, Present, Absent, ExtResource };

    static QString getApplicationPath(const QString &plugin);
    static State getApplicationPathState(const QString &plugin);
    static void setApplicationPath(const QString &plugin, const QString &path, State);
};
