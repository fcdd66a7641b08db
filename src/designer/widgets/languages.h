#pragma once

#include <QString>

namespace GuiLib {

// Installs all translations of a language, Qt's own included. The name is the one that users see.
void installLanguage(const QString &name);

// The folder name of the language in the preferences, as "enUS".
QString languageCode();

// The path of a help document: that of the chosen language's pack, else the English one of a pack or beside the program, else
// that of any other language. Empty when there is none.
QString documentFile(const QString &name);

// Texts that stand in data files. Contexts: PropertyTagName, PropertyTooltip, PropertyEnums, ElementName, ElementTooltip,
// PreferenceGroup, Logging.
QString translateWithContext(const char *context, const QString &text, int n = -1);

} // namespace GuiLib
