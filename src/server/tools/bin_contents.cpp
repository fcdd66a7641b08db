#include "server/tools/bin_contents.h"

#include "corekit/base/time_text.h"
#include "corekit/files/archive.h"
#include "corekit/files/file_handler.h"
#include "corekit/files/job_name.h"
#include "corekit/jobs/file_manager.h"
#include "env/xml_key.h"
#include "server/flows/hidden_fields.h"

#include <QDir>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

constexpr qint64 bytesPerBinMegabyte = 1 << 20;
constexpr qint64 secondsPerBinHour = 3600;

QStringList namesInBin(const QString &folder)
{
    return QDir(folder).entryList(QDir::AllEntries | QDir::System | QDir::NoDotAndDotDot, QDir::Unsorted);
}

// The job's ticket may have been cleaned up long ago. A file that was never a job counts as the oldest.
QDateTime arrivalInBin(const QFileInfo &job)
{
    const QString jobId = JobName::getPrefix(job.fileName());
    if (jobId.isEmpty()) {
        log_debug(u"Recycle bin contains jobs without unique prefix: "_s + job.fileName(), "RecycleBin::init");
        return QDateTime::fromSecsSinceEpoch(0, Qt::UTC);
    }
    const auto ticket = FileManager::instance().getFileIJTByPrefix(jobId);
    return (ticket ? fromTicketTime(ticket->getActiveFileNameTime()) : job.metadataChangeTime()).toUTC();
}

} // namespace

BinContents::BinContents(const FlowObject &element, std::shared_ptr<ILogInterface> log)
    : m_folder(element.getFolderPath()), m_maxJobs(element.getFieldAsInt(XMLKey::SAVENROFJOBS)),
      m_maxBytes(element.getFieldAsInt(XMLKey::SAVEMBOFJOBS) * bytesPerBinMegabyte),
      m_maxHours(element.getFieldAsInt(XMLKey::SAVEHOURSOFJOBS)), m_usesSystemBin(element.getFieldAsBool(XMLKey::SYSTEMRECBIN)),
      m_stripsPrefix(element.getFieldAsBool(XMLKey::STRIPUNIKNAME)), m_log(std::move(log))
{
    const bool isOwnFolder = element.getFieldAsString(XMLKey::PATH) == automanagedValue;
    for (const QString &name : m_folder.isEmpty() ? QStringList() : namesInBin(m_folder)) {
        if (isOwnFolder || !JobName::getPrefix(name).isEmpty())
            add(name, arrivalInBin(QFileInfo(m_folder + u'/' + name)));
    }
}

void BinContents::addArrived(const QString &name)
{
    {
        const std::lock_guard lock(m_mutex);
        add(name, QDateTime::currentDateTimeUtc());
    }
    applyLimits();
}

void BinContents::applyLimits()
{
    const std::lock_guard lock(m_mutex);
    if (m_jobs.empty() || !exceedsLimits(m_jobs.begin()->first) || !forgetMissingJobs())
        return;
    for (auto job = m_jobs.begin(); job != m_jobs.end() && exceedsLimits(job->first);) {
        if (dispose(job->second.name))
            job = forget(job);
        else
            ++job;
    }
}

void BinContents::add(const QString &name, const QDateTime &arrival)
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
bool BinContents::exceedsLimits(const QDateTime &arrival) const
{
    if (m_maxJobs <= 0 && m_maxBytes <= 0 && m_maxHours <= 0)
        return true;
    return (m_maxJobs > 0 && m_jobs.size() > size_t(m_maxJobs)) || (m_maxBytes > 0 && m_bytes > m_maxBytes) ||
           (m_maxHours > 0 && arrival.addSecs(m_maxHours * secondsPerBinHour) < QDateTime::currentDateTimeUtc());
}

// Jobs that the user has taken out must not count against the limits. So that a full bin stays quick, the folder is listed during
// at most a fiftieth of the time. False when the folder is not there: its share may be away for a while.
bool BinContents::forgetMissingJobs()
{
    constexpr int pauseFactor = 50;
    if (!QFileInfo::exists(m_folder))
        return false;
    const auto began = std::chrono::steady_clock::now();
    if (began < m_nextListing)
        return true;
    const QStringList names = namesInBin(m_folder);
    const QSet<QString> present(names.begin(), names.end());
    for (auto job = m_jobs.begin(); job != m_jobs.end();) {
        if (present.contains(job->second.name))
            ++job;
        else
            job = forget(job);
    }
    const auto ended = std::chrono::steady_clock::now();
    m_nextListing = ended + pauseFactor * (ended - began);
    return true;
}

bool BinContents::dispose(const QString &name) const
{
    const QString path = m_folder + u'/' + name;
    if (const QFileInfo job(path); !job.exists() && !job.isSymLink())
        return true;
    const bool isGone = takeAway(path);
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
