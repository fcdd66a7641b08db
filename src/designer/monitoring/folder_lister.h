#pragma once

#include <QFileInfo>
#include <QFuture>
#include <QSet>

namespace GuiLib {

// Read in Qt's pool, in no order. No answer while their share is silent.
QFuture<QList<QFileInfo>> filesIn(const QString &folder); // and folders
QFuture<QSet<QString>> foldersIn(const QString &folder);  // their names; hidden ones, too; no answer also when it can't be read

} // namespace GuiLib
