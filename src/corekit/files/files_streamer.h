#pragma once

#include <QString>
#include <QStringList>

namespace ZECore {

class FilesStreamer {  // reads one file or folder as a stream of known length
public:
    explicit FilesStreamer(const QString &path);
    ~FilesStreamer();
    bool isOk() const;
    QString getError() const;
    qint64 getFullSize() const, getData(char *buffer, qint64 length);
    void endWork();
};
class FilesStreamerW {  // writes such a stream below a folder; names are checked as in archives
public:
    explicit FilesStreamerW(const QString &folder);
    ~FilesStreamerW();
    bool isOk() const;
    QString getError() const, getDir() const, getMainFile() const;  // name of the top file or folder
    QStringList getWarnings() const;
    qint64 getReceived() const;
    void addData(const char *, qint64 length), endWork();
};

} // namespace ZECore
