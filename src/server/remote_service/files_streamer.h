// One file or folder travels as one stream: "ZEFILES1", then for each entry one byte (1 folder, 2 file), the length of its name
// in 16 bits, the name in UTF-8, the size in 64 bits and the bytes. A zero byte ends the stream. Numbers are big-endian. Links
// are left out.
#pragma once

#include "corekit/files/disk_room.h"

#include <QFile>
#include <QString>
#include <QStringList>

#include <vector>

// Reads one file or folder as a stream of known length. A file that changes its size meanwhile is an error.
class FilesStreamer
{
public:
    explicit FilesStreamer(const QString &path);

    bool isOk() const;
    QString getError() const;

    // The length of the whole stream, with its headers.
    qint64 getFullSize() const;

    // Fills the buffer with the next bytes and returns their number, which is 0 at the end and after an error.
    qint64 getData(char *buffer, qint64 length);

private:
    struct Entry
    {
        // The path on disk and the name in the stream.
        QByteArray path;
        QByteArray name;

        static constexpr qint64 folderSize = -1;
        qint64 size = folderSize;
    };

    void addEntries(const QByteArray &path, const QByteArray &name);
    bool openNext();
    void fail(const QString &reason);

    std::vector<Entry> m_entries;
    size_t m_next = 0;

    // What must be sent before the content of the open file.
    QByteArray m_header;
    QFile m_file;
    qint64 m_bytesLeft = 0;
    qint64 m_fullSize = 0;
    QString m_error;
};

// Writes such a stream below a folder. Every name must lie in the top file or folder, and nothing that exists is replaced.
// After an error the rest is ignored, and the caller removes the folder.
class FilesStreamerW
{
public:
    static constexpr int mostEntries = 100'000;

    explicit FilesStreamerW(const QString &folder);

    bool isOk() const;
    QString getError() const;

    // The name of the top file or folder.
    QString getMainFile() const;

    // One sentence for each of the first names that had to be changed.
    QStringList getWarnings() const;

    // How many bytes of the stream have come, with its headers.
    qint64 getReceived() const;

    void addData(const char *data, qint64 length);

    // Closes the open file. An unfinished stream is an error.
    void endWork();

private:
    enum class Awaited { Mark, Kind, NameLength, Name, Size, Content, Nothing };

    qint64 neededBytes() const;
    void takeHeaderPart();
    void beginEntry(quint64 size);
    QString localPath(const QString &sentName);
    void fail(const QString &reason);

    const QString m_folder;

    // For the entries themselves. The caller sees to the bytes of the stream.
    ZECore::DiskRoom m_room;
    Awaited m_awaited = Awaited::Mark;

    // The awaited part of a header, as far as it has come.
    QByteArray m_part;
    bool m_isFile = false;
    qint64 m_nameLength = 0;
    QString m_name;
    QString m_mainFile;
    QString m_error;
    QFile m_file;
    qint64 m_bytesLeft = 0;
    qint64 m_received = 0;
    int m_entries = 0;
    QStringList m_warnings;
};
