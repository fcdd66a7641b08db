#pragma once

#include <QByteArray>
#include <QString>

namespace ZECore {

class ILogInterface;

// "._name" companions, which hold what other file systems cannot.
struct AppleDouble
{
    static bool isDotUnderScore(const QString &fileName);

    // The path that the file's companion has, whether there is one or not.
    static QString companionOf(const QString &path);

    // The path of the file's companion. Empty when there is none, or its share doesn't answer: errno says which.
    static QString getDotUnderScore(const QString &path);
    static QByteArray getDotUnderScore(const QByteArray &path);

    // The ids that two parts of a companion have in RFC 1740.
    enum Part : quint32 { ResourceFork = 2, FinderInfo = 9 };

    // The beginning of this part of the file's companion. Empty when there is none.
    static QByteArray read(const QString &path, Part, quint32 mostBytes);

    // True for an empty file with a resource fork, as old fonts have it: without its companion nothing is left of it.
    static bool holdsAllData(const QString &path);

    // These take the companion along, if there is one. A copy that is there already stays as it is.
    [[nodiscard]] static bool moveBoth(const QString &from, const QString &to);
    [[nodiscard]] static bool copyBoth(const QString &from, const QString &to, ILogInterface *log = nullptr);
    static void removeBoth(const QString &path);

    // Copies the job into the folder, its companions into "__MACOSX" there, as archives from a Mac have them.
    [[nodiscard]] static bool assemble__MACOSXFolder(const QString &job, const QString &folder);

    // Moves the companions from "__MACOSX" back beside their files.
    [[nodiscard]] static bool dismantle__MACOSXFolder(const QString &folder);
};

} // namespace ZECore
