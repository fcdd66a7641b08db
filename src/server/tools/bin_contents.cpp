#include "server/tools/bin_contents.h"

#include "corekit/base/clock_watch.h"
#include "corekit/base/time_text.h"
#include "corekit/files/apple_double.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/folder_listing.h"
#include "corekit/files/job_name.h"
#include "corekit/files/known_mounts.h"
#include "corekit/files/path_text.h"
#include "corekit/jobs/delivered_job.h"
#include "corekit/jobs/file_manager.h"
#include "env/xml_key.h"
#include "server/flows/hidden_fields.h"

#include <QDir>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;
using namespace ZECore;

namespace {

constexpr qint64 bytesPerBinMegabyte = 1 << 20;
constexpr std::chrono::hours longestAge{100 * 365 * 24};

// Nothing when the folder can't be listed. Hidden files, such as the companions of Macs, are no jobs.
std::optional<QStringList> namesInBin(const QString &folder)
{
    const auto entries = listFolder(diskPath(folder));
    if (!entries)
        return std::nullopt;
    QStringList names;
    for (const FolderEntry &entry : *entries) {
        if (!entry.name.startsWith(u'.'))
            names << entry.name;
    }
    return names;
}

// The job's ticket may have been cleaned up long ago. A file that was never a job has no arrival.
std::optional<QDateTime> arrivalInBin(const QFileInfo &job)
{
    const QString jobId = JobName::getPrefix(job.fileName());
    if (jobId.isEmpty()) {
        log_debug(u"Recycle bin contains jobs without unique prefix: "_s + job.fileName(), "RecycleBin::init");
        return std::nullopt;
    }
    const auto ticket = FileManager::instance().getFileIJTByPrefix(jobId);
    return ticket ? fromTicketTime(ticket->getActiveFileNameTime()) : job.metadataChangeTime();
}

// What never arrived counts as the oldest, and what arrived while the clock was wrong as new.
std::chrono::milliseconds ageOf(const std::optional<QDateTime> &arrival)
{
    if (!arrival)
        return longestAge;
    const bool isKnown = arrival->isValid() && !isFromUnsetClock(*arrival);
    return std::chrono::milliseconds(isKnown ? std::max(0LL, arrival->msecsTo(QDateTime::currentDateTime())) : 0);
}

} // namespace

BinContents::BinContents(const FlowObject &element, std::shared_ptr<ILogInterface> log)
    : m_folder(element.getFolderPath()), m_maxJobs(element.getFieldAsInt(XMLKey::SAVENROFJOBS)),
      m_maxBytes(element.getFieldAsInt(XMLKey::SAVEMBOFJOBS) * bytesPerBinMegabyte),
      m_maxAge(std::min(std::chrono::hours(element.getFieldAsInt(XMLKey::SAVEHOURSOFJOBS)), longestAge)),
      m_usesSystemBin(element.getFieldAsBool(XMLKey::SYSTEMRECBIN)),
      m_stripsPrefix(element.getFieldAsBool(XMLKey::STRIPUNIKNAME)),
      m_isOwnFolder(element.getFieldAsString(XMLKey::PATH) == automanagedValue), m_log(std::move(log))
{
}

void BinContents::takePresentJobs()
{
    const auto present = FileHandler::isReachable(m_folder) ? namesInBin(m_folder) : std::nullopt;
    m_hasTakenPresentJobs = present.has_value();
    std::multimap<std::optional<QDateTime>, QString> names; // Those of one age stay in this order.
    for (const QString &name : present.value_or(QStringList())) {
        if (m_isOwnFolder || isOurs(name))
            names.emplace(arrivalInBin(QFileInfo(m_folder + u'/' + name)), name);
    }
    for (const auto &[arrival, name] : names)
        add(name, Clock::now() - ageOf(arrival));
}

// Last folders make such notes, too, but only for jobs that they keep without a prefix.
bool BinContents::isOurs(const QString &name) const
{
    const QString path = m_folder + u'/' + name;
    const DeliveredJob job = DeliveredJob::at(path);
    return !JobName::getPrefix(name).isEmpty() && job.arrival > 0 && job.isStill(path);
}

// The disk keeps the note with the file, but another one may not take it over.
void BinContents::expect(const IJT &ticket, const QString &file) const
{
    if (m_isOwnFolder) // There all is the bin's.
        return;
    const DeliveredJob job = DeliveredJob::of(ticket, file);
    const bool staysOnDisk = KnownMounts::mountOf(folderOf(file)).point == KnownMounts::mountOf(m_folder).point;
    if (!job.writeTo(file) || !staysOnDisk)
        job.record(ticket.getActiveFileName());
}

void BinContents::addArrived(const QString &name)
{
    {
        const std::lock_guard lock(m_mutex);
        add(name, Clock::now());
    }
    applyLimits();
}

void BinContents::applyLimits()
{
    const std::lock_guard lock(m_mutex);
    if (!m_hasTakenPresentJobs)
        takePresentJobs();
    if (m_jobs.empty() || !exceedsLimits(m_jobs.begin()->first) || !forgetMissingJobs())
        return;
    for (auto job = m_jobs.begin(); job != m_jobs.end() && exceedsLimits(job->first);) {
        if (dispose(job->second))
            job = forget(job);
        else
            ++job;
    }
}

void BinContents::add(const QString &name, Clock::time_point arrival)
{
    if (const auto earlier = m_byName.constFind(name); earlier != m_byName.cend())
        forget(*earlier);
    const auto job = m_jobs.emplace(arrival, Job{name, FileHandler::getByteCount(m_folder + u'/' + name)});
    m_byName.insert(name, job);
    m_bytes += job->second.bytes;
}

BinContents::Jobs::iterator BinContents::forget(Jobs::iterator job)
{
    m_bytes -= job->second.bytes;
    m_byName.remove(job->second.name);
    return m_jobs.erase(job);
}

// A bin without limits keeps nothing.
bool BinContents::exceedsLimits(Clock::time_point arrival) const
{
    if (m_maxJobs <= 0 && m_maxBytes <= 0 && m_maxAge <= 0h)
        return true;
    return (m_maxJobs > 0 && m_jobs.size() > size_t(m_maxJobs)) || (m_maxBytes > 0 && m_bytes > m_maxBytes) ||
           (m_maxAge > 0h && Clock::now() - arrival > m_maxAge);
}

// Jobs that the user has taken out must not count against the limits. So that a full bin stays quick, the folder is listed during
// at most a fiftieth of the time. False when it can't be listed: its share may be away for a while.
bool BinContents::forgetMissingJobs()
{
    constexpr int pauseFactor = 50;
    if (!FileHandler::isReachable(m_folder))
        return false;
    const auto began = Clock::now();
    if (began < m_nextListing)
        return true;
    const auto names = namesInBin(m_folder);
    if (!names)
        return false;
    const QSet<QString> present(names->begin(), names->end());
    for (auto job = m_jobs.begin(); job != m_jobs.end();) {
        if (present.contains(job->second.name))
            ++job;
        else
            job = forget(job);
    }
    const auto ended = Clock::now();
    m_nextListing = ended + pauseFactor * (ended - began);
    return true;
}

bool BinContents::dispose(Job &job) const
{
    const QString name = job.name;
    const QString path = m_folder + u'/' + name;
    if (const Presence presence = FileHandler::presenceOf(path); presence != Presence::There)
        return presence == Presence::Gone;
    const bool isGone = takeAway(path);
    if (!isGone && std::exchange(job.isFailureTold, true))
        return false;
    LogMessage record{
        .type = LogType::Info, .argument = name, .ticket = JobName::getPrefix(name), .folder = m_folder, .file = name};
    if (m_usesSystemBin) {
        record.text = isGone ? u"Job '%1' was moved from the recycle bin's backing folder to the system recycle bin"_s
                             : u"Can't move job '%1' from the recycle bin's backing folder to the system recycle bin"_s;
    } else if (isGone) {
        record.text = u"Job '%1' was removed from the recycle bin's backing folder"_s;
    } else {
        record.type = LogType::Error;
        record.text = u"Can't remove job '%1' from the recycle bin's backing folder"_s;
    }
    m_log->log(record);
    if (const QString companion = AppleDouble::getDotUnderScore(path); isGone && !companion.isEmpty()) {
        if (!takeAway(companion))
            log_debug(u"Can't remove file: "_s + companion, "BinContents::dispose");
    }
    return isGone;
}

bool BinContents::takeAway(const QString &path) const
{
    if (!m_usesSystemBin)
        return FileHandler::remove(path);
    const QString plain = m_stripsPrefix ? JobName::filePathWithoutPrefix(path) : path;
    if (plain == path || !FileHandler::rename(path, plain))
        return FileHandler::moveToRecycleBin(path);
    if (FileHandler::moveToRecycleBin(plain))
        return true;
    if (!FileHandler::rename(plain, path))
        log_debug(u"Can't rename file: "_s + plain, "BinContents::takeAway");
    return false;
}
