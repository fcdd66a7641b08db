#pragma once

#include "corekit/files/archive.h"

#include <functional>

namespace ZECore {

enum class ArchiveFormat { Zip, Rar };

// Unpacks with checks: each entry is a plain file or folder below `folder`, and the limits hold, also that of the disk.
[[nodiscard]] bool unpackArchive(ArchiveFormat, const QString &archive, const QString &folder, const QString &password,
                                 ArchiveLimits);

// The archive can be read, but not what is in it, without a password.
bool isProtected(ArchiveFormat, const QString &archive);

// Lets `unpack` fill a hidden new folder, then moves what is there into `folder`: all of it or nothing.
[[nodiscard]] bool unpackBeside(const QString &folder, const std::function<bool(const QString &)> &unpack);

} // namespace ZECore
