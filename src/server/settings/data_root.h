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

// True when neither folder holds the other, and nothing in the target would be overwritten.
bool mayMove(const QString &from, const QString &to);

// True from the beginning of copy() until remove() has ended. Till then the old root has what may be missing in the new one.
bool isMoving(const QString &from, const QString &to);

// Copies and verifies all that the server keeps there. What a killed start has copied is not copied again. When
// somebody else has put things there that would be overwritten, nothing is copied. A failure leaves nothing behind.
[[nodiscard]] bool copy(const QString &from, const QString &to);

// Removes the data from the old root, as far as the new root has them.
void remove(const QString &oldRoot, const QString &newRoot);
} // namespace dataRoot
