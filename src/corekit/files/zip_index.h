#pragma once

#include <QHash>
#include <QStringList>

#include <optional>

namespace ZECore {

// The name of an entry. Without a mark, names are in the code page of the system that packed them.
QString nameOfEntry(const QByteArray &bytes);

// Files in a ZIP archive whose names differ only in how they spell an accent, as one character or as two: a Mac's "Müller.pdf"
// beside the PC's. Where the archive says that its names are UTF-8, the archive library gives both the composed name. This has
// the clean paths as they are packed, in order, by the composed one. Empty when there are none, or when the archive's index can't
// be read.
QHash<QString, QStringList> findSpellings(const QString &archive);

// Macs cut the places of the entries to 32 bits. In an archive above 4 GB the library can't find them then, but it can read one
// after the other. Returns the CRC-32 of each for such an archive, and nothing for others.
std::optional<QList<std::optional<quint32>>> findChecksumsBesideCutPlaces(const QString &archive);

} // namespace ZECore
