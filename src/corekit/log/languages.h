#pragma once

#include <QStringList>

namespace ZECore {

// The folder that holds the languages; a customised edition brings its own. A language is a subfolder such as "deDE" with
// Strings/*_deDE.qm and Docs/, whose Common_deDE.qm gives its name. English needs no folder.
QString languagesFolder();

// The languages' own names, with "English" first.
QStringList installedLanguages();

// Gives "deDE" for "Deutsch", and "enUS" for an unknown name.
QString languageFolderForName(const QString &name);

} // namespace ZECore
