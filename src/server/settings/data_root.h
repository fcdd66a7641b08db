#pragma once

#include <QString>

struct SettingsValues;

// The folder below which the server keeps all its data.
namespace dataRoot {
// Gives the folders that "systemdata" and "userdata" stand for. Empty when the folder cannot be had, or is the machine's root.
QString resolve(const QString &setting);

// Keeps all other servers off these data until this process ends. False when another one works on them: two installations may
// name the same folder, for example when one is a copy of the other.
[[nodiscard]] bool claim(const QString &root);

// Creates the missing subfolders and enters their paths into the settings.
[[nodiscard]] bool makeFolders(const QString &root, SettingsValues &);

// The default folder for exported logs.
QString exportFolder(const QString &root);

// True when the target can be written, neither folder holds the other, nothing in the target would be overwritten, and no flow
// would take the data there for jobs.
bool mayMove(const QString &from, const QString &to);

// A move has two halves. Between them the machine's settings get the name of the new root: until then the old one counts, and all
// that a killed start has copied is brought up to date by the next; from then on the new one has everything.
//
// The first half copies what the server keeps there. When somebody else has put things there that would be overwritten, nothing
// is copied. A failure leaves nothing behind. The problem says why a file could not be copied, and is empty otherwise.
[[nodiscard]] bool copy(const QString &from, const QString &to, QString &problem);

// True between the beginning of copy() and the end of finishMove().
bool isMoving(const QString &root);

// The second half removes the data from the old root; files that have arrived there since the copy are taken along. Call it
// before anything works in the root. Does nothing when no data were moved there. False when the next start would not know that
// it is done.
[[nodiscard]] bool finishMove(const QString &root);
} // namespace dataRoot
