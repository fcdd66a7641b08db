#pragma once

class OstrelSettings;
class ToolRegistry;

// Finds element libraries and script packages, once at start-up. Packages lie in the folders "scripted-plugins" and
// "third-party-plugins" beside the program, and in folders of the same names among the server's data, where users may put theirs.
struct PluginLoader
{
    // Returns false when the folder "plugins" is missing.
    [[nodiscard]] static bool load(ToolRegistry &registry, const OstrelSettings &settings);
};
