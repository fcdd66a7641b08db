#include "corekit/jobs/delivered_job.h"

#include "corekit/base/sqlite_file.h"
#include "corekit/files/extent.h"
#include "corekit/files/job_name.h"
#include "corekit/files/path_text.h"
#include "corekit/jobs/job_places.h"
#include "corekit/jobs/step_work.h"
#include "corekit/log/log_interface.h"
#include "corekit/tickets/count_manager.h"
#include "platform/files.h"

#include <QFile>
#include <QFileInfo>

#include <cerrno>

#include <zlib.h>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

constexpr int mostRecorded = 100'000;

SqliteFile &recordFile()
{
    // Never destroyed: threads that hang in a share may end after main().
    static auto &file = *new SqliteFile;
    return file;
}

Extent extentOf(const QString &file)
{
    return Extent::of(QFile::encodeName(file)).value_or(Extent());
}

quint64 checksumOf(const QString &text)
{
    const QByteArray bytes = text.toUtf8();
    return ::crc32(0, reinterpret_cast<const Bytef *>(bytes.constData()), uInt(bytes.size()));
}

// The name counts, too: a folder that people have renamed is theirs.
quint64 fingerprintOf(const Extent &extent, const QString &name)
{
    return extent.fingerprint + checksumOf(name);
}

// Tells a folder from others, and from the same one on another server, which counts its own arrivals.
quint64 numberOfFolder(const QString &folder)
{
    return checksumOf(StepWork::markOfServer() + folder);
}

} // namespace

DeliveredJob DeliveredJob::of(const IJT &ticket, const QString &file)
{
    const Extent extent = extentOf(file);
    const QString wholeName = ticket.getOriginalName();
    const QString name = fileNameOf(ticket.getActiveFileName());
    // Programs fetch files from sites by their names, so there, "Prices.pdf" replaces yesterday's, as in the next flow.
    const bool isCut = !file.isEmpty() && JobName::isCut(name, wholeName, extent.isFolder);
    return {.family = JobName::numberOf(ticket.getFamilyID()).value_or(0),
            .part = ticket.getPart(),
            .wholeName = isCut || JobName::isChanged(name, wholeName) ? wholeName : QString(),
            .arrival = ticket.getArrivalStamp(),
            .fingerprint = fingerprintOf(extent, name)};
}

DeliveredJob::Answer DeliveredJob::answerAt(const QString &path, bool isFolder) const
{
    if (JobPlaces::isOne(path))
        return Answer::GetsVersion;
    const DeliveredJob earlier = at(path);
    // A later order may bring its parts in another sequence, or only one of them.
    const bool hasOwnName = part && at(distinctPath(path)).part == part;
    if (hasOwnName || isOtherPartThan(earlier) || earlier.wholeName != wholeName)
        return Answer::GetsOtherName;
    // A small corrected job overtakes the large one that it corrects, and a problem job may be retried after days.
    if (earlier.isLaterThan(arrival))
        return Answer::GetsVersion;
    // A file replaces any other, as people expect. But a folder may hold years of work.
    const bool isOneFile = !isFolder && !QFileInfo(path).isDir();
    return isOneFile || earlier.isStill(path) ? Answer::Replaces : Answer::GetsVersion;
}

// What can't be measured now may look like an empty folder, and hold years of work.
bool DeliveredJob::isStill(const QString &path) const
{
    const std::optional<Extent> extent = Extent::of(QFile::encodeName(path));
    return extent && fingerprintOf(*extent, fileNameOf(path)) == fingerprint;
}

bool DeliveredJob::isOtherPartThan(const DeliveredJob &other) const
{
    return family == other.family && part != other.part;
}

// A greater stamp than this server has given is of another server, or of one from before a new installation, and tells nothing.
bool DeliveredJob::isLaterThan(quint64 otherArrival) const
{
    return arrival > otherArrival && arrival <= CountManager::instance().latestArrivalStamp();
}

QString DeliveredJob::distinctPath(const QString &path) const
{
    const QString name = fileNameOf(path);
    const QString partText = part ? QString::number(part) : QString();
    return folderOf(path) + u'/' + JobName::withChecksum(name, ((wholeName.isEmpty() ? name : wholeName) + partText).toUtf8());
}

DeliveredJob DeliveredJob::renamed(const QString &file, const QString &name) const
{
    DeliveredJob job = *this;
    job.fingerprint = fingerprintOf(extentOf(file), name);
    return job;
}

bool DeliveredJob::writeTo(const QString &file) const
{
    return platform::setNote(file, toText().toUtf8());
}

DeliveredJob DeliveredJob::at(const QString &path)
{
    const QByteArray note = platform::noteOf(path);
    return note.isEmpty() ? recordOf(path) : fromText(QString::fromUtf8(note));
}

DeliveredJob DeliveredJob::forNextFlow(const QString &path) const
{
    DeliveredJob job = *this;
    if (!JobName::isChanged(fileNameOf(path), wholeName))
        job.wholeName.clear();
    job.nextSource = numberOfFolder(folderOf(path));
    return job;
}

DeliveredJob DeliveredJob::takenFrom(const QString &path)
{
    // Most files come from people. Their disk says so, and the record need not be asked.
    if (platform::noteOf(path).isEmpty() && errno == ENODATA)
        return {};
    const DeliveredJob left = at(path);
    if (!left.isStill(path))
        return {};
    DeliveredJob job = left.forNextFlow(path);
    // People have moved it from elsewhere, so it has just arrived.
    if (job.nextSource != left.nextSource)
        job.arrival = 0;
    return job;
}

// The others may differ only in what is not passed on.
QString DeliveredJob::ownName(const QString &path) const
{
    const QString name = fileNameOf(path);
    const QString own = JobName::withoutChecksum(name);
    return part && distinctPath(folderOf(path) + u'/' + own) == path ? own : name;
}

void DeliveredJob::passOnTo(IJT &newcomer) const
{
    if (arrival)
        newcomer.setArrivalStamp(arrival);
    if (!wholeName.isEmpty())
        newcomer.setOriginalName(wholeName);
    if (part) {
        newcomer.setFamilyID(JobName::prefixFor(quint32(family)));
        newcomer.setPart(quint32(part));
    }
}

// The name comes last, since it may hold anything.
QString DeliveredJob::toText() const
{
    return u"%1/%2.%3.%4.%5/"_s.arg(arrival).arg(fingerprint).arg(family).arg(part).arg(nextSource) + wholeName;
}

// Earlier versions kept only the name.
DeliveredJob DeliveredJob::fromText(const QString &text)
{
    if (text.count(u'/') < 2)
        return {.wholeName = text};
    const QString numbers = text.section(u'/', 1, 1);
    return {.family = numbers.section(u'.', 1, 1).toULongLong(),
            .part = numbers.section(u'.', 2, 2).toULongLong(),
            .wholeName = text.section(u'/', 2),
            .arrival = text.section(u'/', 0, 0).toULongLong(),
            .nextSource = numbers.section(u'.', 3, 3).toULongLong(),
            .fingerprint = numbers.section(u'.', 0, 0).toULongLong()};
}

void DeliveredJob::openRecord(const QString &file)
{
    constexpr auto schema = "CREATE TABLE IF NOT EXISTS jobs (place TEXT PRIMARY KEY, job TEXT)";
    const auto open = [&] { return recordFile().open(file, SqliteFile::Mode::Create, schema); };
    if (open())
        return;
    log_debug(u"Can't open '%1': %2"_s.arg(file, recordFile().lastError()), "DeliveredJob");
    if (!recordFile().isDamaged())
        return;
    SqliteFile::setAside(file);
    (void)open();
}

// A new row has the highest number, also when it replaces one.
void DeliveredJob::record(const QString &place) const
{
    recordFile().exec("INSERT OR REPLACE INTO jobs VALUES (?, ?)", {place, toText()});
    recordFile().exec("DELETE FROM jobs WHERE rowid <= (SELECT max(rowid) FROM jobs) - ?", {mostRecorded});
}

DeliveredJob DeliveredJob::recordOf(const QString &place)
{
    DeliveredJob job;
    recordFile().exec("SELECT job FROM jobs WHERE place=?", {place},
                      [&](const QVariantList &row) { job = fromText(row.first().toString()); });
    return job;
}

} // namespace ZECore
