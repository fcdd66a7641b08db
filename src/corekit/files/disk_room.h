#pragma once

#include <QFile>

#include <sys/types.h>

namespace ZECore {

// What a file or folder takes of its disk, however little it holds.
inline constexpr qint64 bytesOfEntry = 4096;

// The space for what others send (downloads, mails, uploads and archives) and for jobs that are copied or packed. The server
// stops its flows when the disk with its data has less free space than a limit, so all of these leave more than that free.
//
// Whoever begins reserves all that he will need. So of two films for which there is room alone, the second one waits, instead of
// both filling the disk and failing, at each try again. Any thread may call the static functions.
class DiskRoom
{
public:
    // What stays free from now on, on the disk of this folder or without one on each.
    static void keepFree(qint64 bytes, const QString &folder = {});
    static qint64 bytesKeptFree();

    // How many bytes may still be written into the folder, beside what others have reserved: none when its disk takes hardly any
    // more files.
    static qint64 in(const QString &folder);

    // For what is written into this folder.
    explicit DiskRoom(const QString &folder) : m_folder(folder) {}

    ~DiskRoom() { giveBack(); }
    DiskRoom(const DiskRoom &) = delete;
    DiskRoom &operator=(const DiskRoom &) = delete;

    // False when there is no room for so many bytes.
    [[nodiscard]] bool reserve(qint64 bytes);

    // For work that may need less than that. When there is not as much, most of what there is, so that small jobs still go on.
    void reserveUpTo(qint64 bytes);

    // Ask before each write. What was not reserved is taken from what is left; false when that is too little.
    [[nodiscard]] bool take(qint64 bytes);

    // Gives back what was reserved and not taken.
    void giveBack() { release(m_reserved); }

private:
    void release(qint64 bytes);

    const QString m_folder;
    qint64 m_reserved = 0;

    // Known as soon as something is reserved.
    dev_t m_disk = 0;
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
