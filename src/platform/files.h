#pragma once

#include <QString>

#include <optional>

namespace platform {

enum class MoveResult { Moved, TargetExists, OtherFileSystem, Failed };
MoveResult moveWithoutReplacing(const QString &from, const QString &to); // renameat2(RENAME_NOREPLACE): one step or none
bool isOpenForWriting(const QString &path);                  // F_SETLEASE says another program writes it; false when it cannot tell
std::optional<quint64> freeDiskSpace(const QString &path);   // of the nearest existing parent; nullopt when unknown, never 0 by mistake

} // namespace platform
