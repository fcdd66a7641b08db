#pragma once

#include <QString>

#include <utility>

namespace GuiLib {

// Device and inode, which a file keeps when it is renamed.
using FileIdentity = std::pair<quint64, quint64>;

// Zeros when there is no such file. Waits for a silent share.
FileIdentity identityOf(const QString &path);

} // namespace GuiLib
