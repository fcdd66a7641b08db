#pragma once

#include <QByteArray>
#include <QString>

#include <functional>

namespace ZECore {

// Copies a file, or a folder with all that is in it, as it is on disk: names in any encoding, times, rights, extended
// attributes. Links are copied, never followed; one that is copied by itself still leads to the same place. What is copied has
// reached the disk when it returns.
class TreeCopy
{
public:
    // `from` is the name as it is on disk, and `to` must not exist. A failure removes what was made.
    [[nodiscard]] bool copy(const QByteArray &from, const QString &to);
    [[nodiscard]] bool copy(const QString &from, const QString &to) { return copy(from.toUtf8(), to); }

    // Why the copy failed, with the name of the file.
    QString problem() const { return m_problem; }

    // The same as an error number.
    int error() const { return m_error; }

private:
    bool copyItem(const QByteArray &from, const QByteArray &to);
    bool copyFile(const QByteArray &from, const QByteArray &to);
    bool copyFolder(const QByteArray &from, const QByteArray &to);
    bool copyLink(const QByteArray &from, const QByteArray &to, const QByteArray &folderOfTarget = {});
    bool fail(const QByteArray &path, int error);

    QString m_problem;
    int m_error = 0;
};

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
