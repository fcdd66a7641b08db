#pragma once

#include <QStringList>

namespace ZECore {

// A language is a folder "deDE" with Strings/*_deDE.qm and Docs/. Its Common_deDE.qm says what people call it. English needs
// none.
QString languagesFolder();                          // of this machine; a customised edition brings its own
QStringList installedLanguages();                   // as people call them; "English" first
QString languageFolderForName(const QString &name); // "Deutsch": "deDE"; unknown: "enUS"

} // namespace ZECore
