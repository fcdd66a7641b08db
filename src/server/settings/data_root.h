#pragma once

#include <QString>

struct SettingsValues;

// The folder below which the server keeps all its data.
namespace dataRoot {
QString resolve(const QString &setting); // "systemdata" and "userdata" are the folders they stand for; empty: can't be had
[[nodiscard]] bool makeFolders(const QString &root, SettingsValues &); // makes what is missing, and enters the paths
QString exportFolder(const QString &root);                             // for exported logs, unless another one was chosen
bool mayMove(const QString &from,
             const QString &to); // neither holds the other, and nothing there has the name of a folder of ours

// Copies and compares. What an earlier try has copied is not copied again.
[[nodiscard]] bool copy(const QString &from, const QString &to); // a failure leaves nothing behind
void remove(const QString &root);                                // only what is ours
} // namespace dataRoot
