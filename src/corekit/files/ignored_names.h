#pragma once

#include <QString>

namespace ZECore {

// True for hidden, temporary and system files, which come and go beside the jobs in a folder and are none themselves. Programs
// write under such names before they give an upload its own.
bool isIgnoredName(const QString &name);

// The name, changed only where isIgnoredName() is true: "_.pdf" for ".pdf", and "a.part_" for "a.part".
QString visibleName(const QString &name);

// True for the picture that a Mac's user has given to a folder.
bool isFolderIcon(const QString &name);

} // namespace ZECore
