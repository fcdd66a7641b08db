#pragma once

#include <QFileInfo>
#include <QFuture>

namespace GuiLib {

QFuture<QList<QFileInfo>> filesIn(const QString &folder); // folders first, by name; read in Qt's pool

} // namespace GuiLib
