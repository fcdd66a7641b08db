#pragma once

#include <QList>
#include <QString>

#include <optional>

namespace ZECore {

// What the headers of a RAR archive promise. The archive library does not tell, and it hands out entries that are encrypted,
// damaged or continued in another volume as if they were sound.
struct RarIndex
{
    // Empty when the file is no RAR archive, or not a whole one.
    static std::optional<RarIndex> read(const QString &archive);

    // True when the archive needs a password. The checksums may be missing then.
    bool isProtected = false;

    // The CRC-32 of each entry, in order. A folder has none, nor has an entry with another kind of checksum.
    QList<std::optional<quint32>> checksums;

    // What all entries take when they are unpacked, as far as the headers tell it.
    quint64 bytes = 0;
};

} // namespace ZECore
