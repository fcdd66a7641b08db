/*
 * Completes each message with the job's defaults, remembers it, passes it to the attached logs and
 * then to the log manager, marked as news or not. One mutex guards the remembered records, the
 * attached logs and the checksums; it is released before another log or the manager is called.
 */
#include "corekit/log/managed_log.h"

#include "corekit/log/log_manager.h"
#include "corekit/log/message_text.h"

namespace ZECore {

ManagedLog::ManagedLog(const LogMessage &defaults, const ILogInterface *lastTry) : m_defaults(defaults)
{
    // Without a last try, or with one of another class, the set stays empty and everything is
    // news.
    if (const auto *last = dynamic_cast<const ManagedLog *>(lastTry)) {
        const std::lock_guard lock(last->m_mutex);
        m_toldBefore = last->m_told;
    }
}

QString ManagedLog::moduleName() const
{
    return m_defaults.module;
}

LogMessage ManagedLog::lastRecord() const
{
    const std::lock_guard lock(m_mutex);
    // A decisive record wins even over a later error.
    return m_lastDecisive.type != LogType::None ? m_lastDecisive : m_lastError;
}

void ManagedLog::attach(std::shared_ptr<ILogInterface> other)
{
    const std::lock_guard lock(m_mutex);
    m_attached.push_back(std::move(other));
}

void ManagedLog::write(const LogMessage &message, LogWeight weight)
{
    LogMessage record = completed(message);
    remember(record, weight);
    const bool tellsNews = isNews(record);
    LogManager::instance().add(std::move(record), tellsNews);
}

// Numbers don't count: a server may say how long it took.
bool ManagedLog::isNews(const LogMessage &record)
{
    if (m_defaults.ticket.isEmpty()) // The log of the process lives for months.
        return true;
    QString text = record.text + record.argument;
    text.removeIf([](QChar character) { return character.isDigit(); });
    const size_t told = qHash(text);
    const std::lock_guard lock(m_mutex);
    // Noted before the comparison, so that the next try also knows what this one has merely
    // repeated. "Took 12 s" and "Took 15 s" have the same checksum.
    m_told.insert(told);
    // One unknown text ends the comparison for good: from here on, even a repeated text is news.
    if (!m_toldBefore.contains(told))
        m_toldBefore.clear();
    return m_toldBefore.isEmpty();
}

LogMessage ManagedLog::completed(const LogMessage &message) const
{
    LogMessage record = shortened(message);
    for (const auto field : {&LogMessage::module, &LogMessage::ticket, &LogMessage::flow, &LogMessage::element, &LogMessage::user,
                             &LogMessage::folder, &LogMessage::file}) {
        if ((record.*field).isEmpty())
            record.*field = m_defaults.*field;
    }
    return record;
}

void ManagedLog::remember(const LogMessage &record, LogWeight weight)
{
    std::vector<std::shared_ptr<ILogInterface>> others;
    {
        const std::lock_guard lock(m_mutex);
        if (weight == LogWeight::Decisive)
            m_lastDecisive = record;
        if (record.type == LogType::Error)
            m_lastError = record;
        // A copy, since the others are called without the lock.
        others = m_attached;
    }
    for (const auto &other : others) {
        // The log manager has the record already.
        if (auto *managed = dynamic_cast<ManagedLog *>(other.get()))
            managed->remember(record, weight);
        else
            other->log(record, weight);
    }
}

} // namespace ZECore
