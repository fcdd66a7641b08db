#pragma once

#include <QString>

namespace ZECore {

// "._name" companions, which hold what other file systems cannot.
struct AppleDouble
{
    static bool isDotUnderScore(const QString &fileName);

    // The path that the file's companion has, whether there is one or not.
    static QString companionOf(const QString &path);

    // The path of the file's companion. Empty when there is none.
    static QString getDotUnderScore(const QString &path);

    // Copies the job into the folder, its companions into "__MACOSX" there, as archives from a Mac have them.
    [[nodiscard]] static bool assemble__MACOSXFolder(const QString &job, const QString &folder);

    // Moves the companions from "__MACOSX" back beside their files.
    [[nodiscard]] static bool dismantle__MACOSXFolder(const QString &folder);
};

} // namespace ZECore
