#include "server/watch/ignored_names.h"

#include "corekit/files/job_name.h"

#include <algorithm>

namespace ZECore {

namespace {

// Unfinished uploads and downloads.
constexpr QLatin1StringView temporaryEnds[] = {QLatin1StringView(".part"), QLatin1StringView(".filepart"),
                                               QLatin1StringView(".crdownload")};

// Windows and the Mac keep the looks of a folder in the first three. The others lie at the top of a disk or of a share; file
// servers keep there what was deleted, and earlier states of all files.
constexpr QLatin1StringView systemFiles[] = {
    QLatin1StringView("Thumbs.db"),          QLatin1StringView("desktop.ini"),  QLatin1StringView("Icon\r"),
    QLatin1StringView("lost+found"),         QLatin1StringView("$RECYCLE.BIN"), QLatin1StringView("System Volume Information"),
    QLatin1StringView("#recycle"),           QLatin1StringView("@Recycle"),     QLatin1StringView("#snapshot"),
    QLatin1StringView("@Recently-Snapshot"), QLatin1StringView("@eaDir")};

} // namespace

bool isIgnoredName(const QString &name)
{
    if (name.startsWith(u'.'))
        return true;
    const auto isName = [&](QLatin1StringView other) { return name.compare(other, Qt::CaseInsensitive) == 0; };
    const auto isEnd = [&](QLatin1StringView end) { return name.endsWith(end, Qt::CaseInsensitive); };
    // Office programs: "~$order.docx" and "~WRD0001.tmp".
    const bool isOfOffice = name.startsWith(u'~') && (name.startsWith(u"~$") || isEnd(QLatin1StringView(".tmp")));
    const bool isTemporary = isOfOffice || std::ranges::any_of(systemFiles, isName) || std::ranges::any_of(temporaryEnds, isEnd);
    return isTemporary && JobName::getPrefix(name).isEmpty();
}

} // namespace ZECore
