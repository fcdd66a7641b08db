#pragma once

#include <QFuture>
#include <QKeySequence>
#include <QStringList>

class QMimeData;
class QWidget;

// What the files pane and the folders pane do with files.
namespace Pictora {

inline const QList<QKeySequence> copyKeys{QKeySequence(Qt::CTRL | Qt::Key_C)};
inline const QList<QKeySequence> pasteKeys{QKeySequence(Qt::CTRL | Qt::Key_V)};
inline const QList<QKeySequence> deleteKeys{QKeySequence(Qt::Key_Delete), QKeySequence(Qt::Key_Backspace)};

// The files as the clipboard or a drag carries them. The caller owns the result.
QMimeData *mimeDataOf(const QStringList &paths);

void copyToClipboard(const QStringList &paths);
QStringList pathsOnClipboard();

// Asks, then moves the files to the trash, and tells what stays. False when the user has said no or something has failed.
QFuture<bool> askAndDelete(QWidget &pane, QStringList paths);

// Asks for a name and makes that folder. Gives its path, or an empty text when none was made.
QFuture<QString> askForNewFolder(QWidget &pane, QString parentFolder);

} // namespace Pictora
