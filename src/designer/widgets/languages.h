#pragma once

#include <QStringList>

namespace GuiLib {

// A language is a folder "deDE" beside the program, with Strings/*_deDE.qm and Docs/. English needs none.
QStringList installedLanguages();                   // as people call them; "English" first
QString languageFolderForName(const QString &name); // "Deutsch": "deDE"; unknown: "enUS"
QString languageDisplayName(const QString &folder); // "deDE": "Deutsch"
void installLanguage(const QString &name);          // all its texts, Qt's own included

// Texts that stand in data files. Contexts: PropertyTagName, PropertyTooltip, ElementName, ElementTooltip, PreferenceGroup.
QString translateWithContext(const char *context, const QString &text, int n = -1);

} // namespace GuiLib
