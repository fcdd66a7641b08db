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
    // The section's name up to "#": "Acrobat#2" is a second Acrobat.
    QString name;
    QString path;
    int version = 0;
    QStringList progIds;
    QStringList fileTypes;
    // The names of the application's own settings, for elements that offer them.
    QStringList settings;
    // The command that answers for its ProgIDs; see automation.h.
    QString bridge;
    // Another program without which it can't work.
    QString needs;
};

// The records of that name, or all of them, the newest first. Those whose program, or what it needs, is gone are left out.
[[nodiscard]] QList<InstalledProgram> installedPrograms(const QString &name = {});

// The newest application that lists the ProgID.
[[nodiscard]] std::optional<InstalledProgram> programForProgId(const QString &progId);

// The newest application that opens files of that type.
[[nodiscard]] std::optional<InstalledProgram> programForFileType(const QString &type);

// Looks in the records, along $PATH, beside the running program, and in the programs folder. Empty when the program is nowhere.
[[nodiscard]] QString findProgram(const QString &name);

} // namespace platform
