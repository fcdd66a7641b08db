#pragma once

#include "corekit/files/disk_room.h"

#include <QByteArray>
#include <QString>

#include <functional>
#include <optional>

namespace ZECore {

// Copies a file, or a folder with all that is in it, as it is on disk: names in any encoding, times, rights, extended
// attributes. What is copied has reached the disk when it returns.
//
// Links are copied, never followed; one that is copied by itself still leads to the same place. The copy belongs to this
// process's user, whose links the server trusts. So a link that somebody else has made is only copied with its folder, and when
// it leads further down there, as those in Mac bundles do.
class TreeCopy
{
public:
    // A copy may fill its disk, or leave the flows what they need to go on; see DiskRoom.
    enum class Leaves { Nothing, RoomForFlows };

    explicit TreeCopy(Leaves leaves = Leaves::Nothing) : m_leaves(leaves) {}

    // Both are names as they are on disk, and `to` must not exist. A failure removes what was made. It fails at once when the
    // target has too little space.
    [[nodiscard]] bool copy(const QByteArray &from, const QByteArray &to);
    [[nodiscard]] bool copy(const QByteArray &from, const QString &to) { return copy(from, to.toUtf8()); }
    [[nodiscard]] bool copy(const QString &from, const QString &to) { return copy(from.toUtf8(), to); }

    // Why the copy failed, with the name of the file.
    QString problem() const { return m_problem; }

    // The same as an error number.
    int error() const { return m_error; }

    // True when the copy failed because the line to a share broke, or because the disk for the copy has errors. Either may be
    // well again by now. A local file that can't be read most often stays so.
    bool hasTargetOrShareFailed() const;

private:
    // A name in an open folder. The path is for messages.
    struct Item
    {
        int folder;
        QByteArray name;
        QByteArray path;
    };

    bool copyToOrFromShare();
    bool copyItem(const Item &from, const Item &to);
    bool copyFile(const Item &from, const Item &to);
    bool copyFolder(const Item &from, const Item &to);
    bool copyLink(const Item &from, const Item &to);
    bool hasRoom(int target);
    bool copyContent(const Item &from, int source, const Item &to, int target);
    bool fail(const Item &item, int error);

    const Leaves m_leaves;
    QByteArray m_source;
    QByteArray m_target;
    bool m_hasRoom = false;

    // Only for a copy that leaves room for the flows.
    std::optional<DiskRoom> m_room;
    int m_level = 0;
    QString m_problem;
    int m_error = 0;
    QByteArray m_failedPath;
};

// True for links such as "Versions/Current". They belong to their folder and are never copied by themselves, whoever has made
// them: the folder may be a copy of somebody else's, who could put something in the place where it was.
bool leadsDown(const QByteArray &linkTarget);

// While it lives, every copy on its thread tells it the size of each piece that has been written. When the function answers
// false, the copy fails, and leaves nothing behind.
class CopyObserver
{
public:
    explicit CopyObserver(std::function<bool(qint64 bytes)> pieceWritten);
    ~CopyObserver();
    CopyObserver(const CopyObserver &) = delete;
    CopyObserver &operator=(const CopyObserver &) = delete;
};

} // namespace ZECore
