#include "corekit/files/ignored_names.h"

#include "corekit/files/job_name.h"

#include <algorithm>

namespace ZECore {

namespace {

// Unfinished uploads and downloads, and what InDesign keeps beside a document that is open.
constexpr QLatin1StringView temporaryEnds[] = {QLatin1StringView(".part"), QLatin1StringView(".filepart"),
                                               QLatin1StringView(".crdownload"), QLatin1StringView(".idlk")};

// Windows keeps the looks of a folder in the first two. The others lie at the top of a disk or of a share; file servers keep
// there what was deleted, and earlier states of all files.
constexpr QStringView systemFiles[] = {
    u"Thumbs.db", u"desktop.ini", u"lost+found", u"$RECYCLE.BIN",       u"System Volume Information",
    u"#recycle",  u"@Recycle",    u"#snapshot",  u"@Recently-Snapshot", u"@eaDir"};

} // namespace

bool isIgnoredName(const QString &name)
{
    if (name.startsWith(u'.'))
        return true;
    const auto isName = [&](QStringView other) { return name.compare(other, Qt::CaseInsensitive) == 0; };
    const auto isEnd = [&](QLatin1StringView end) { return name.endsWith(end, Qt::CaseInsensitive); };
    // Office programs: "~$order.docx" and "~WRD0001.tmp".
    const bool isOfOffice = name.startsWith(u'~') && (name.startsWith(u"~$") || isEnd(QLatin1StringView(".tmp")));
    const bool isTemporary =
        isOfOffice || isFolderIcon(name) || std::ranges::any_of(systemFiles, isName) || std::ranges::any_of(temporaryEnds, isEnd);
    return isTemporary && JobName::getPrefix(name).isEmpty();
}

QString visibleName(const QString &name)
{
    if (!isIgnoredName(name))
        return name;
    const QString other = u'_' + name;
    return visibleName(isIgnoredName(other) ? name + u'_' : other);
}

// On SMB shares, Macs write another character for the carriage return.
bool isFolderIcon(const QString &name)
{
    return name == u"Icon\r" || name == u"Icon\uF00D";
}

} // namespace ZECore
