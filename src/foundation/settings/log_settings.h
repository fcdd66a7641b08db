#pragma once

#include "foundation/files/path_name.h"

#include <map>

// The switches of a program's debug log. They come from a settings file with the section "Defaults" and one for each channel.
struct GLogSettings
{
    struct Switches
    {
        bool log = false;
        bool asserts = false;
        bool operator==(const Switches &) const = default;
    };

    // Reads "PROGRAM.tpr" in the user's own settings folder.
    static GLogSettings ForProgram(std::string_view program);

    // A missing file, and what is damaged in one, leaves the defaults.
    static GLogSettings Load(const GPathName &file);

    // The defaults of ordinary channels, of those whose names end with "AS", and of those whose names end with "DE".
    Switches ordinary;
    Switches assertions;
    Switches details;

    std::map<std::string, Switches> channels;
    std::string indent = " ";
    std::string prefix = " *** ";
    bool logLocation = true;
    bool logTime = true;
    bool alwaysUseNewFile = false;
};
