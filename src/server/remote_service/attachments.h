// What uploads and downloads share.
#pragma once

#include "corekit/files/disk_room.h"
#include "corekit/log/log_message.h"

#include <QString>

#include <optional>

struct SettingsValues;

// One file as it is, or a file or folder in the form of FilesStreamer.
enum class AttachmentKind { File, Stream };

// The DIME type of the kind: "data/bin" or "streamer".
const char *dimeType(AttachmentKind kind);

// Empty for any other type, and for null.
std::optional<AttachmentKind> attachmentKind(const char *type);

// Logs something about a file that the user sends or fetches. The record may name it, so it belongs to him: see LogAccess.
void reportTransfer(const QString &user, ZECore::LogType type, const QString &text, const QString &argument);

// A folder of one call in the server's temporary folder. It is made at first use and removed with this object.
class TransferFolder
{
public:
    explicit TransferFolder(const SettingsValues &settings);
    ~TransferFolder();
    TransferFolder(const TransferFolder &) = delete;
    TransferFolder &operator=(const TransferFolder &) = delete;

    // The path for a new file in the folder. Empty when the folder can't be made.
    QString filePath(const QString &name);

    // Makes a subfolder and returns its path, which is empty after a failure.
    QString makeFolder(const QString &name);

    // For what is written into the folder.
    ZECore::DiskRoom room() const { return ZECore::DiskRoom(m_parent); }

private:
    const QString m_parent;
    QString m_path;
};
