#pragma once

#include <QFileInfo>
#include <QFuture>
#include <QSet>

namespace GuiLib {

// Read in Qt's pool, in no order.
QFuture<QList<QFileInfo>> filesIn(const QString &folder); // and folders
QFuture<QSet<QString>> foldersIn(const QString &folder);  // their names; hidden ones, too

} // namespace GuiLib
