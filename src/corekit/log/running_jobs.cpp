/*
 * Keeps a list in memory of the work in progress and describes it as XML. A started record adds an
 * entry or restarts it, a progress record updates it, and a finished one removes it. Records come
 * in through note, and toXml reads the list under the same mutex, so it sees no half-changed
 * entry.
 */
#include "corekit/log/running_jobs.h"

#include "corekit/log/localize_manager.h"
#include "corekit/xml/xml_node.h"

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

bool isSameWork(const LogMessage &one, const LogMessage &other)
{
    // These four fields together identify an entry. The file is not among them, so it may change
    // from one progress record to the next.
    return one.ticket == other.ticket && one.module == other.module && one.flow == other.flow && one.element == other.element;
}

bool tellsProgress(LogType type)
{
    return type == LogType::Started || type == LogType::Progress || type == LogType::Finished;
}

} // namespace

void RunningJobs::note(const LogMessage &message, qint64 time)
{
    if (!tellsProgress(message.type))
        return;
    const std::lock_guard lock(m_mutex);
    const auto job = std::find_if(m_jobs.begin(), m_jobs.end(), [&](const Job &j) { return isSameWork(j.latest, message); });
    if (message.type == LogType::Finished) {
        // A finished record without an entry is ignored, for instance after clear.
        if (job != m_jobs.end())
            m_jobs.erase(job);
        return;
    }
    bool isNumber = false;
    const double value = message.argument.toDouble(&isNumber);
    if (message.type == LogType::Started) {
        // The argument of a started record may say how much there is to do. Only a positive number
        // counts, which also keeps the division below from dividing by zero. The percentage starts
        // as unknown.
        const Job fresh{message, time, isNumber && value > 0 ? value : 100};
        if (job == m_jobs.end())
            m_jobs.push_back(fresh);
        else
            *job = fresh;
    } else if (job != m_jobs.end()) {
        // Progress without a start is dropped, as there is no starting time to show.
        job->latest = message;
        // After a start with "250", a progress of "50" gives 20 percent, and "300" gives 100. An
        // argument that is no number makes the progress unknown again.
        job->percent = isNumber ? std::clamp(int(value * 100 / job->whole), 0, 100) : -1;
    }
}

void RunningJobs::clear()
{
    const std::lock_guard lock(m_mutex);
    m_jobs.clear();
}

QString RunningJobs::toXml() const
{
    XmlNode info{u"ProgressInfo"_s};
    const qint64 now = QDateTime::currentMSecsSinceEpoch();
    const std::lock_guard lock(m_mutex);
    for (const Job &job : m_jobs) {
        LogRecord record;
        // The time stamp is that of the start, though the message is the latest one.
        record.assignLogMessage(job.latest, QDateTime::fromMSecsSinceEpoch(job.started));
        info.add(u"ProgressItem"_s, LocalizeManager::instance().getMessage(record))
            .setAttribute(u"Module"_s, record.module)
            .setAttribute(u"Ticket"_s, record.ticket)
            .setAttribute(u"FlowName"_s, record.flow)
            .setAttribute(u"ElementName"_s, record.element)
            .setAttribute(u"FolderName"_s, record.folder)
            .setAttribute(u"FileName"_s, record.file)
            .setAttribute(u"TimeStamp"_s, record.itemtime)
            .setAttribute(u"SecondsElapsed"_s, QString::number(std::max<qint64>(0, now - job.started) / 1000))
            .setAttribute(u"ProgressValue"_s, QString::number(job.percent));
    }
    return QString::fromUtf8(info.toXml());
}

} // namespace ZECore
