#pragma once

#include <QFuture>
#include <QStringList>

class QMimeData;

namespace GuiLib {

enum class FileOrder { Copy, Move, Trash, Delete };

// Carries out the order on a thread of its own; the names that failed. A file shows under its name only when it is complete.
// Asks about names that are taken, refuses to copy a folder into itself, tells all failures in one message, and shows its own
// progress with Cancel after 1500 ms.
QFuture<QStringList> carryOut(FileOrder order, const QStringList &paths, const QString &folder = {});

// The local files that the clipboard or a drag brings. The content may be null.
QStringList pathsIn(const QMimeData *content);

} // namespace GuiLib
