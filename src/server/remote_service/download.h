#pragma once

#include "corekit/files/disk_room.h"
#include "platform/regular_file.h"
#include "server/remote_service/attachments.h"
#include "server/remote_service/files_streamer.h"

#include <optional>

// The attachment of an answer, read from disk while it is sent. Archives and copies that were made for it are removed with this
// object. Exactly one of the set functions is called. Each fails when the attachment would have 2 GiB or more.
class Download
{
public:
    Download(const SettingsValues &settings, const QString &user);

    // The file as it is.
    [[nodiscard]] bool setFile(const QString &path);

    // A ZIP archive of what the folder holds.
    [[nodiscard]] bool setArchiveOfContents(const QString &folder);

    // A ZIP archive of the file or folder. Its "._" companion goes into "__MACOSX".
    [[nodiscard]] bool setArchive(const QString &path);

    // A stream of the file or folder.
    [[nodiscard]] bool setStream(const QString &path);

    // A stream of a copy with this name, for a job that may move on while it is sent.
    [[nodiscard]] bool setStreamOfCopy(const QString &path, const QString &name);

    AttachmentKind kind() const { return m_stream ? AttachmentKind::Stream : AttachmentKind::File; }
    int size() const { return int(m_size); }

    // Returns the number of bytes read, which is 0 after an error. The error is logged.
    qint64 read(char *buffer, qint64 size);

private:
    bool wouldArriveEmpty(const QString &path) const;
    bool fits(const QString &path) const;
    bool isPacked(bool isDone, const QString &path) const;
    bool reserve(ZECore::DiskRoom &, const QString &path) const;
    void reportFailure(const QString &reason) const;

    const QString m_user;
    TransferFolder m_folder;
    QString m_path;
    platform::RegularFile m_file;
    std::optional<FilesStreamer> m_stream;
    qint64 m_size = 0;
};
