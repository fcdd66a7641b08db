#pragma once

#include <QString>

// Where the outside applications and packages of plug-ins are: group "PluginsInfo" of the server's user settings.
struct PluginInfo
{
    // ExtResource means that the plug-in needs no path.
    enum class State { Unknown, Present, Absent, ExtResource };

    static QString getApplicationPath(const QString &plugin);
    static State getApplicationPathState(const QString &plugin);
    static void setApplicationPath(const QString &plugin, const QString &path, State);

    // The script package that had the element of this name at the last start; empty when none had it.
    static QString getPackage(const QString &plugin);
    static void setPackage(const QString &plugin, const QString &path);
};
