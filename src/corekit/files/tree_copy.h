#pragma once

#include <QByteArray>
#include <QString>

namespace ZECore {

// Copies a file, or a folder with all that is in it, as it is on disk: names in any encoding, times, rights, extended
// attributes. Links are copied, never followed. What is copied has reached the disk when it returns.
class TreeCopy
{
public:
    [[nodiscard]] bool copy(const QString &from, const QString &to); // `to` must not exist; a failure removes what was made
    QString problem() const { return reason; }                       // with the name of the file

private:
    bool copyItem(const QByteArray &from, const QByteArray &to);
    bool copyFile(const QByteArray &from, const QByteArray &to);
    bool copyFolder(const QByteArray &from, const QByteArray &to);
    bool copyLink(const QByteArray &from, const QByteArray &to);
    bool fail(const QByteArray &path, int error);

    QString reason;
};

} // namespace ZECore
