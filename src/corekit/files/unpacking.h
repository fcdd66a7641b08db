#pragma once

#include "corekit/files/archive.h"

#include <functional>

namespace ZECore {

struct RarIndex;

// Unpacks with checks: each entry is a plain file or folder below `folder`, and the limits hold, also that of the disk.
// The archive must not be protected.
[[nodiscard]] ArchiveResult unpackRar(const QString &archive, const QString &folder, const RarIndex &, ArchiveLimits);

// The entries of protected and solid RAR archives pass the same checks, as far as they can be read.
[[nodiscard]] ArchiveResult unpackRarByProgram(const QString &archive, const QString &folder, const QString &password,
                                               ArchiveLimits);

// For archives that the archive library can't read. The caller has checked their entries as far as they can be listed, and knows
// how many bytes these need. Without a code page, the program finds out itself how the names are written.
[[nodiscard]] ArchiveResult unpackByProgram(const QString &archive, const QString &folder, const QString &password,
                                            const QString &codePage, const ArchiveLimits &, qint64 listedBytes);

// Lets `unpack` fill a hidden new folder, then moves what is there into `folder`: all of it or nothing.
[[nodiscard]] ArchiveResult unpackBeside(const QString &folder, const std::function<ArchiveResult(const QString &)> &unpack);

} // namespace ZECore
