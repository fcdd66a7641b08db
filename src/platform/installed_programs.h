#pragma once

#include <QList>
#include <QStringList>

#include <optional>

namespace platform {

struct InstalledProgram
{
    QString name, path; // section name up to "#" ("Acrobat#2" is a second Acrobat)
    int version = 0;
    QStringList progIds, fileTypes, settings;
    QString bridge; // command that speaks for its ProgIDs
};
QList<InstalledProgram> installedPrograms(const QString &name = {}); // newest first; entries whose program is gone are left out
std::optional<InstalledProgram> programForProgId(const QString &progId);
std::optional<InstalledProgram> programForFileType(const QString &type); // the open command of a file type
QString findProgram(const QString &name); // record, then $PATH, then the Programs folder; empty when nowhere

} // namespace platform
