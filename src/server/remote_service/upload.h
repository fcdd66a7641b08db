#pragma once

#include "server/remote_service/attachments.h"
#include "server/remote_service/files_streamer.h"

#include <QFile>

#include <optional>

// The attachment of a request, written to disk as it arrives. Whatever has not been moved into a flow is removed with this
// object. Every failure is logged once, and nothing is accepted after it.
class Upload
{
public:
    Upload(AttachmentKind kind, const SettingsValues &settings, const QString &user);

    AttachmentKind kind() const { return m_kind; }

    // Fails when the size that the first DIME record announces does not fit on the disk.
    [[nodiscard]] bool begin(qint64 announcedBytes);

    [[nodiscard]] bool write(const char *data, qint64 size);
    void finish();

    // For a stream: true when it was whole, held a file or folder, and had exactly this length.
    bool isComplete(qint64 fullSize) const;

    // For a stream: the name of its top file or folder.
    QString mainFile() const;

    // The path of the top-level file or folder that has this name once both are sanitized. A file upload is a ZIP archive, which
    // is unpacked first. Empty when there is no such item.
    QString unpacked(const QString &name);

private:
    bool extractArchive();
    bool fail(const QString &reason);

    const AttachmentKind m_kind;
    const QString m_user;
    TransferFolder m_folder;
    ZECore::DiskRoom m_room;

    // The folder that receives the stream or the content of the archive.
    QString m_content;
    QFile m_archive;
    std::optional<FilesStreamerW> m_stream;
    bool m_hasFailed = false;
};
