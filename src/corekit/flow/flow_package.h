#pragma once

#include <QString>

namespace ZECore {

// Writes a packed flow to where its user wants it, and replaces a former package there. Returns the reason when that fails. A
// share that does not answer is waited for no longer than FileHandler does.
[[nodiscard]] QString putPackage(const QString &archive, const QString &package);

} // namespace ZECore
