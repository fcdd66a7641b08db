/*
 * Collects records of outside programs from ini files and finds programs by name, ProgID or file
 * type. installedPrograms() goes through the files at each call, drops records whose programs
 * can't run and sorts the rest, and the lookups by ProgID and file type take the first match in
 * its list. findProgram() asks the records first and searches folders only when they have no
 * answer.
 */
#include "platform/installed_programs.h"

#include "platform/paths.h"

#include <QDir>
#include <QFileInfo>
#include <QSettings>
#include <QStandardPaths>

#include <algorithm>

using namespace Qt::StringLiterals;

namespace platform {

namespace {

// The order counts: among records of equal version, the one from the earlier file wins.
QStringList recordFiles()
{
    const QString name = u"installed-programs.ini"_s;
    return {specialFolderPath(SpecialFolder::MachineData) + '/' + name, configFolder() + u"/nevaro/"_s + name,
            QFileInfo(applicationFilePath()).path() + u"/bridges/"_s + name};
}

// A command may bring arguments along, and a name without a folder may be meant for $PATH.
QString besideFile(const QString &command, const QString &file)
{
    // "tool" in /a/installed-programs.ini becomes /a/tool if that exists. Otherwise the command
    // stays as written.
    const QString beside = QFileInfo(file).dir().filePath(command);
    return QDir::isRelativePath(command) && QFileInfo::exists(beside) ? beside : command;
}

// The caller has entered the section with beginGroup(): group() gives its name, and value() reads
// below it.
InstalledProgram readRecord(const QSettings &file)
{
    InstalledProgram program;
    program.name = file.group().section('#', 0, 0);
    program.path = besideFile(file.value(u"Path"_s).toString(), file.fileName());
    // A Version that is missing or no whole number, such as "9.1", counts as 0.
    program.version = file.value(u"Version"_s).toInt();
    program.progIds = file.value(u"ProgIDs"_s).toStringList();
    program.fileTypes = file.value(u"FileTypes"_s).toStringList();
    program.settings = file.value(u"Settings"_s).toStringList();
    program.bridge = besideFile(file.value(u"Bridge"_s).toString(), file.fileName());
    program.needs = file.value(u"Needs"_s).toString();
    return program;
}

bool runs(const QString &path)
{
    // Folders usually have the executable bit too, so that alone isn't enough.
    return QFileInfo(path).isFile() && QFileInfo(path).isExecutable();
}

bool isComplete(const InstalledProgram &program)
{
    // The bridge isn't checked: a record whose bridge is gone stays in the list.
    return runs(program.path) && (program.needs.isEmpty() || runs(program.needs));
}

std::optional<InstalledProgram> firstProgram(const QString &word, QStringList InstalledProgram::*words)
{
    for (const InstalledProgram &program : installedPrograms())
        if ((program.*words).contains(word, Qt::CaseInsensitive))
            return program;
    return std::nullopt;
}

QString findBelowProgramsFolder(const QString &name)
{
    const QDir folder(specialFolderPath(SpecialFolder::Programs));
    QStringList places = {folder.filePath(name)};
    // Reversed, so that of "tool-1" and "tool-2" the second is tried first. A file directly in the
    // programs folder comes before both.
    for (const QString &product : folder.entryList(QDir::Dirs | QDir::NoDotAndDotDot, QDir::Name | QDir::Reversed))
        places << folder.filePath(product + '/' + name) << folder.filePath(product + u"/bin/"_s + name);
    const auto found = std::ranges::find_if(places, runs);
    return found == places.end() ? QString() : *found;
}

} // namespace

QList<InstalledProgram> installedPrograms(const QString &name)
{
    QList<InstalledProgram> programs;
    for (const QString &path : recordFiles()) {
        QSettings file(path, QSettings::IniFormat);
        for (const QString &section : file.childGroups()) {
            file.beginGroup(section);
            const InstalledProgram program = readRecord(file);
            file.endGroup();
            if (isComplete(program) && (name.isEmpty() || program.name.compare(name, Qt::CaseInsensitive) == 0))
                programs.append(program);
        }
    }
    // Stable, so that equal versions keep the order of recordFiles().
    std::ranges::stable_sort(programs, std::greater(), &InstalledProgram::version);
    return programs;
}

std::optional<InstalledProgram> programForProgId(const QString &progId)
{
    return firstProgram(progId, &InstalledProgram::progIds);
}

std::optional<InstalledProgram> programForFileType(const QString &type)
{
    return firstProgram(type, &InstalledProgram::fileTypes);
}

QString findProgram(const QString &name)
{
    // An empty name would match every record below, and the newest program of all would be the
    // answer.
    if (name.isEmpty())
        return {};
    const QList<InstalledProgram> recorded = installedPrograms(name);
    if (!recorded.isEmpty())
        return recorded.first().path;
    // The empty list makes findExecutable() search $PATH; the second round looks only beside the
    // running program.
    for (const QStringList &folders : {QStringList(), QStringList(QFileInfo(applicationFilePath()).path())})
        if (const QString found = QStandardPaths::findExecutable(name, folders); !found.isEmpty())
            return found;
    return findBelowProgramsFolder(name);
}

} // namespace platform
