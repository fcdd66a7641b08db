#pragma once

#include <QByteArray>
#include <QString>

#include <optional>

namespace ZECore {

// The XMP library takes the first text in a PNG file for its packet, whatever it is. It also writes a shorter packet over the
// beginning of a longer one, and no program can read a packet that the rest of another follows.

// The packet as it is written, without such a rest; empty when there is none. Returns nothing for files of other kinds.
std::optional<QByteArray> packetInPng(const QString &path);

// Makes the rest room inside the packet before it. True also when there is none.
[[nodiscard]] bool clearRestOfPacketInPng(const QString &path);

} // namespace ZECore
