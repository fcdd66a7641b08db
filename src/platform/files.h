#pragma once

#include <QString>

#include <optional>

namespace platform {

enum class MoveResult { Moved, TargetExists, OtherFileSystem, Failed };
[[nodiscard]] MoveResult moveWithoutReplacing(const QString &from, const QString &to); // in one step or not at all
[[nodiscard]] bool isOpenForWriting(const QString &path); // another program writes it; false when the system cannot tell
[[nodiscard]] bool isOpenForWriting(const QByteArray &path); // the name as it is on disk, in any encoding
[[nodiscard]] std::optional<quint64> freeDiskSpace(const QString &path); // also of a folder yet to be made

} // namespace platform
