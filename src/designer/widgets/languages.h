#pragma once

#include <QString>

namespace GuiLib {

void installLanguage(const QString &name); // as people call it; all its texts, Qt's own included

// Texts that stand in data files. Contexts: PropertyTagName, PropertyTooltip, PropertyEnums, ElementName, ElementTooltip,
// PreferenceGroup, Logging.
QString translateWithContext(const char *context, const QString &text, int n = -1);

} // namespace GuiLib
