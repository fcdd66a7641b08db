#pragma once

#include <QHash>
#include <QStringList>

namespace ZECore {

// Names in a ZIP archive that differ only in how they spell an accent, as one character or as two: a Mac's "Müller.pdf" beside
// the PC's. The archive library gives both the composed name. This has the names as they are packed, in order, by the composed
// one. Empty when there are none, or when the archive's index can't be read.
QHash<QString, QStringList> findSpellings(const QString &archive);

} // namespace ZECore
