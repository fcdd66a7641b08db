/*
 * Turns the texts of a settings file into the switches of a debug log. The values build up in
 * layers: the struct's initial values, then the section "Defaults", then a copy of one set of
 * defaults for each channel, and last the channel's own keys. Each layer needs the one before it,
 * so the order of the steps in Load must stay.
 */
#include "foundation/settings/log_settings.h"

#include "foundation/files/places.h"
#include "foundation/settings/pref_module.h"

#include <strings.h>

// Any other text leaves the switch as it is.
static void readSwitch(const std::string &text, bool &value)
{
    if (text == "1" || ::strcasecmp(text.c_str(), "true") == 0)
        value = true;
    else if (text == "0" || ::strcasecmp(text.c_str(), "false") == 0)
        value = false;
}

GLogSettings GLogSettings::ForProgram(std::string_view program)
{
    return Load(GetWellKnownFolder(GPlace::UserPrefs).Join(std::string(program) + ".tpr"));
}

GLogSettings GLogSettings::Load(const GPathName &file)
{
    constexpr std::string_view defaults = "Defaults";
    const GPrefModule prefs(file);
    GLogSettings settings;
    const std::pair<const char *, bool *> switches[] = {
        {"Log", &settings.ordinary.log},
        {"AssertOnLog", &settings.ordinary.asserts},
        {"LogAssert", &settings.assertions.log},
        {"AssertOnAssert", &settings.assertions.asserts},
        {"LogDetail", &settings.details.log},
        {"AssertOnDetail", &settings.details.asserts},
        {"LogLocation", &settings.logLocation},
        {"LogTime", &settings.logTime},
        {"AlwaysUseNewFile", &settings.alwaysUseNewFile},
    };
    for (const auto &[key, value] : switches)
        readSwitch(prefs.GetValue(defaults, key), *value);
    // An empty text counts as missing here, so a file cannot clear the indent or the prefix.
    for (const auto &[key, value] : {std::pair("Indent", &settings.indent), std::pair("Prefix", &settings.prefix)})
        if (const std::string text = prefs.GetValue(defaults, key); !text.empty())
            *value = text;

    for (const std::string &name : prefs.GetSectionNames()) {
        if (name == defaults)
            continue;
        // A channel "NetAS" starts from the assertions, "NetDE" from the details and "Net" from
        // the ordinary switches. Its own keys then change just what they name.
        Switches &channel = settings.channels[name] = settings.ordinary;
        if (name.ends_with("AS"))
            channel = settings.assertions;
        else if (name.ends_with("DE"))
            channel = settings.details;
        readSwitch(prefs.GetValue(name, "Log"), channel.log);
        readSwitch(prefs.GetValue(name, "Assert"), channel.asserts);
    }
    return settings;
}
