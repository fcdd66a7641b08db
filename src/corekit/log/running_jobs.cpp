#include "corekit/log/running_jobs.h"

#include "corekit/base/time_text.h"
#include "corekit/log/message_text.h"
#include "corekit/xml/xml_node.h"

namespace ZECore {

namespace {

bool isSameWork(const LogMessage &one, const LogMessage &other)
{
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
    const std::lock_guard lock(mutex);
    const auto job = std::find_if(jobs.begin(), jobs.end(), [&](const Job &j) { return isSameWork(j.latest, message); });
    if (message.type == LogType::Finished) {
        if (job != jobs.end())
            jobs.erase(job);
        return;
    }
    bool isNumber = false;
    const double value = message.argument.toDouble(&isNumber);
    if (message.type == LogType::Started) {
        const Job fresh{message, time, isNumber && value > 0 ? value : 100};
        if (job == jobs.end())
            jobs.push_back(fresh);
        else
            *job = fresh;
    } else if (job != jobs.end()) {
        job->latest = message;
        job->percent = isNumber ? std::clamp(int(value * 100 / job->whole), 0, 100) : -1;
    }
}

void RunningJobs::clear()
{
    const std::lock_guard lock(mutex);
    jobs.clear();
}

QString RunningJobs::toXml() const
{
    XmlNode info{QStringLiteral("ProgressInfo")};
    const std::lock_guard lock(mutex);
    for (const Job &job : jobs) {
        LogRecord record;
        record.assignLogMessage(job.latest, QDateTime::fromMSecsSinceEpoch(job.started));
        info.add(QStringLiteral("ProgressItem"), fillMessage(record.operation, record))
            .setAttribute(QStringLiteral("Module"), record.module)
            .setAttribute(QStringLiteral("Ticket"), record.ticket)
            .setAttribute(QStringLiteral("FlowName"), record.flow)
            .setAttribute(QStringLiteral("ElementName"), record.element)
            .setAttribute(QStringLiteral("FolderName"), record.folder)
            .setAttribute(QStringLiteral("FileName"), record.file)
            .setAttribute(QStringLiteral("TimeStamp"), record.itemtime)
            .setAttribute(QStringLiteral("ProgressValue"), QString::number(job.percent));
    }
    return QString::fromUtf8(info.toXml());
}

} // namespace ZECore
