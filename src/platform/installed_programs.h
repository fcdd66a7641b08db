#pragma once

#include <QList>
#include <QStringList>

#include <optional>

// Which outside applications there are, where, and who speaks for them. "installed-programs.ini" says so, in three places: the
// machine folder, this user's ~/.config/nevaro, and the folder "bridges" beside the program with what we bring along. There
// relative names count from the file's own folder.
//
//     [Acrobat]
//     Version=9
//     Path=/opt/acrobat9/Acrobat
//     ProgIDs=AcroExch.App
//     Bridge=/usr/lib/nevaro/bridges/acrobat
namespace platform {

struct InstalledProgram
{
    QString name, path; // the section's name up to "#": "Acrobat#2" is a second Acrobat
    int version = 0;
    QStringList progIds, fileTypes, settings;
    QString bridge; // command that speaks for its ProgIDs (automation.h)
};

[[nodiscard]] QList<InstalledProgram> installedPrograms(const QString &name = {}); // newest first, without those that are gone
[[nodiscard]] std::optional<InstalledProgram> programForProgId(const QString &progId);
[[nodiscard]] std::optional<InstalledProgram> programForFileType(const QString &type); // its open command
[[nodiscard]] QString findProgram(const QString &name); // record, then $PATH, then the programs folder; empty when nowhere

} // namespace platform
