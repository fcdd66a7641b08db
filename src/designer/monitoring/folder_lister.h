#pragma once

#include <QFuture>
#include <QHash>
#include <QSet>
#include <QStringList>

#include <chrono>

// Folders are read in the background. There is no answer while their share is silent, or when they cannot be read.
namespace GuiLib {

struct FileState
{
    bool isFolder = false;
    qint64 size = 0;

    // In milliseconds since the epoch.
    qint64 modified = 0;

    bool operator==(const FileState &) const = default;
};

// The files and folders in a folder, by their names.
using FolderListing = QHash<QString, FileState>;

struct FolderChanges
{
    FolderListing listing;

    // The names that are new or have another state, and those that are gone.
    QStringList changed;
    QStringList removed;

    // How long it took to read the folder.
    std::chrono::milliseconds time{0};
};

// Compares the folder with an earlier listing, so that the window's thread has to look only at what has changed.
QFuture<FolderChanges> changesIn(const QString &folder, const FolderListing &before);

// The names of the subfolders, hidden ones too.
QFuture<QSet<QString>> foldersIn(const QString &folder);

} // namespace GuiLib
