/*
 * Lists, finds, exports and installs PDF settings files in the user's and the machine's folder. A
 * value becomes a path through pathIn(), which returns an empty path for an unusable name, and the
 * callers treat that as a failure. Lookups try both folders, while install() writes to the
 * machine's only.
 */
#include "configurators/frame/pdf_settings.h"

#include "corekit/files/file_handler.h"
#include "platform/paths.h"
#include "platform/regular_file.h"

#include <QDir>
#include <QFileInfo>

using namespace Qt::StringLiterals;
using ZECore::FileHandler;

namespace configurators::pdf_settings {

static constexpr QLatin1StringView ending(".joboptions");

static QString folderOf(Place place)
{
    const auto root = place == Place::User ? platform::SpecialFolder::UserData : platform::SpecialFolder::MachineData;
    return platform::specialFolderPath(root) + "/Adobe/Adobe PDF/Settings"_L1;
}

// Empty when the name would lead out of the folder.
static QString pathIn(const QString &folder, const QString &value)
{
    // Without the second check "[]" would name a file that consists of the ending alone.
    if (value.contains(u'\\') || bareName(value).isEmpty())
        return {};
    return FileHandler::childPath(folder, bareName(value) + ending);
}

QStringList namesIn(Place place)
{
    QStringList names;
    const QDir folder(folderOf(place));
    // The ending must match in case, as it does in bareName(). Only the sorting ignores case.
    for (const QFileInfo &file : folder.entryInfoList({u"*"_s + ending}, QDir::Files | QDir::CaseSensitive, QDir::IgnoreCase))
        names.append(file.completeBaseName());
    return names;
}

QString bareName(const QString &value)
{
    // The ending goes first because it hides the closing bracket: "[Press].joboptions" becomes
    // "[Press]", then "Press".
    const QString name = value.endsWith(ending) ? value.chopped(ending.size()) : value;
    const bool hasBrackets = name.startsWith(u'[') && name.endsWith(u']');
    return hasBrackets ? name.mid(1).chopped(1) : name;
}

QString find(const QString &value)
{
    // A setting in the user's folder hides one of the same name in the machine's.
    for (const Place place : {Place::User, Place::Machine}) {
        const QString path = pathIn(folderOf(place), value);
        if (QFileInfo(path).isFile())
            return path;
    }
    return {};
}

bool exportTo(const QString &value, const QString &folder, QString &file)
{
    const QString installed = find(value);
    file = pathIn(folder, value);
    return !installed.isEmpty() && QFileInfo(folder).isDir() && platform::RegularFile(installed).copy(file);
}

bool install(const QString &value, const QString &file)
{
    const QString folder = folderOf(Place::Machine);
    const QString target = pathIn(folder, value);
    // The conditions stop at the first failure, so an unusable name creates no folder.
    return !target.isEmpty() && !QFileInfo::exists(target) && QDir().mkpath(folder) && FileHandler::copy(file, target);
}

} // namespace configurators::pdf_settings
