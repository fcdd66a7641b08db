#pragma once

#include <QFile>
#include <QString>
#include <QStringList>

#include <memory>
#include <vector>

namespace ZECore {

// One file or folder travels as one stream: "ZEFILES1", then per entry one byte (1 folder, 2 file), the length of its
// name in 16 bits, the name below the top in UTF-8, the size in 64 bits and the bytes; a zero byte ends it. Numbers
// are big-endian. Links do not travel.

// Reads one file or folder as a stream of known length. A file that changes its size meanwhile is an error.
class FilesStreamer
{
public:
    explicit FilesStreamer(const QString &path);
    bool isOk() const;
    QString getError() const;
    qint64 getFullSize() const;
    qint64 getData(char *buffer, qint64 length); // how many bytes it gave; 0 at the end and after an error
    void endWork();

private:
    struct Entry
    {
        QByteArray path, name; // on disk, and in the stream
        qint64 size = -1;      // -1: a folder
    };
    void addEntries(const QByteArray &path, const QByteArray &name);
    bool openNext();
    void fail(const QString &);

    std::vector<Entry> entries;
    size_t next = 0;   // entry to come
    QByteArray header; // what stands before the content of the open file
    QFile file;
    qint64 bytesLeft = 0; // of the open file
    qint64 fullSize = 0;
    QString error;
};

// Writes such a stream below a folder. Every name must be one that lies in the top file or folder; nothing existing
// is replaced. After an error the rest is ignored, and the caller removes the folder.
class FilesStreamerW
{
public:
    explicit FilesStreamerW(const QString &folder);
    bool isOk() const;
    QString getError() const;
    QString getDir() const;
    QString getMainFile() const; // name of the top file or folder
    QStringList getWarnings() const;
    qint64 getReceived() const;
    void addData(const char *, qint64 length);
    void endWork(); // an unfinished stream is an error

private:
    enum class Awaited { Mark, Kind, NameLength, Name, Size, Content, Nothing };
    qint64 neededBytes() const;
    void takeHeaderPart();
    void beginEntry(quint64 size);
    QString localPath(const QString &name);
    void fail(const QString &);

    const QString folder;
    Awaited awaited = Awaited::Mark;
    QByteArray part; // of the header, as far as it has come
    bool isFile = false;
    qint64 nameLength = 0;
    QString name, mainFile, error;
    QFile file;
    qint64 bytesLeft = 0, received = 0;
    QStringList warnings;
};

} // namespace ZECore
