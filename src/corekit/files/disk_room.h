#pragma once

#include "corekit/base/lease.h"

#include <QFile>

namespace ZECore {

// The space for what others send (downloads, mails, uploads and archives) and for jobs that are copied or packed. The server
// stops its flows when the disk with its data has less free space than a limit, so all of these leave more than that free. Any
// thread may call the static functions.
class DiskRoom
{
public:
    // What stays free from now on, on the disk of this folder or without one on each.
    static void keepFree(qint64 bytes, const QString &folder = {});
    static qint64 bytesKeptFree();

    // How many bytes may still be fetched into the folder: none when its disk takes hardly any more files.
    static qint64 in(const QString &folder);

    // Counts what is written into this folder.
    explicit DiskRoom(const QString &folder) : m_folder(folder) {}

    // False when there is no room for so many more bytes. Ask before each write. Several writers may use up the room that each
    // would have had alone. Then one of them waits here for a moment, until the others have given up.
    [[nodiscard]] bool take(qint64 bytes);

    // Takes all the space that the open file needs, so that whoever fetches something else meanwhile sees what is left.
    [[nodiscard]] bool reserve(int file, qint64 bytes);

private:
    qint64 waitForOthers(qint64 bytes);

    const QString m_folder;

    // What may be written before the disk is asked again.
    qint64 m_granted = 0;

    // Held by the one who waits, until it has finished.
    Lease m_turn;
};

// A file for what others send. Writing fails when there is no room for it.
class FetchedFile : public QFile
{
public:
    explicit FetchedFile(const QString &path);

    // Call it with the announced size, when the file is open. False when there is no room for it.
    [[nodiscard]] bool expect(qint64 bytes);

    bool hasLackedRoom() const { return m_hasLackedRoom; }

protected:
    qint64 writeData(const char *data, qint64 size) override;

private:
    bool check(bool hasRoom);

    DiskRoom m_room;
    bool m_hasLackedRoom = false;
};

} // namespace ZECore
