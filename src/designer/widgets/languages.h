#pragma once

#include <QString>

namespace GuiLib {

// Installs all translations of a language, Qt's own included. The name is the one that users see.
void installLanguage(const QString &name);

// Texts that stand in data files. Contexts: PropertyTagName, PropertyTooltip, PropertyEnums, ElementName, ElementTooltip,
// PreferenceGroup, Logging.
QString translateWithContext(const char *context, const QString &text, int n = -1);

} // namespace GuiLib
