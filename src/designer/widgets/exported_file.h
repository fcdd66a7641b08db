#pragma once

#include <QFile>

#include <optional>

namespace GuiLib {

// Replaces the file by one with this content. Without permissions it gets the usual ones; where the disk has none, that is no
// failure. Returns the reason when it can't be written. It may wait for a share, so call it with inBackground().
[[nodiscard]] QString writeExport(const QString &path, const QByteArray &content, std::optional<QFile::Permissions>);

} // namespace GuiLib
