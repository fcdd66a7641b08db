#pragma once

#include "platform/folder_handle.h"

#include <QFile>

namespace platform {

// For files whose names come from a flow, a package or a customer. What is no regular file isn't opened: a pipe or device could
// keep the reader waiting for ever, and some devices do something as soon as they are opened. Resources (":/...") are.
//
// Nor is a link followed by which somebody else would learn from our work what he may not read; see openToRead().
//
// When a file can't be read for the moment, that counts as a lost answer; see lostAnswers().
class RegularFile : public QFile
{
public:
    using QFile::QFile;

    // Only with QIODevice::ReadOnly.
    bool open(OpenMode) override;

    // Copies the file itself, where QFile would follow any link, and FileHandler::copy() would make another link. False when
    // there is a file of that name already.
    [[nodiscard]] bool copy(const QString &to);

    // For libraries that open files by their paths: this one leads to the open file, whatever has its name by now.
    QByteArray pathForLibraries() const { return pathOfOpen(handle()); }

protected:
    qint64 readData(char *data, qint64 size) override;
};

} // namespace platform
