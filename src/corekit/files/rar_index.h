#pragma once

#include <QList>
#include <QString>

#include <optional>

namespace ZECore {

// What the headers of a RAR archive promise. The archive library does not tell, and it hands out entries that are encrypted,
// damaged or continued in another volume as if they were sound.
struct RarIndex
{
    bool isProtected = false;                // then the checksums may be missing
    QList<std::optional<quint32>> checksums; // CRC-32 of each entry, in order; none: a folder, or another kind of sum

    static std::optional<RarIndex> read(const QString &archive); // none: no RAR archive, or not a whole one
};

} // namespace ZECore
