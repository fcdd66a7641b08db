#pragma once

#include <QString>
#include <QStringList>

#include <mutex>

namespace ZECore {

// Numbers that are given once: job prefixes, arrival stamps, flow ids. The file holds the upper ends of blocks already
// reserved, so a killed server skips numbers and repeats none. Any thread.
class CountManager
{
public:
    // Never destroyed.
    static CountManager &instance();
    static void finalize();

    // False only when the folder can't be written.
    [[nodiscard]] bool setFileName(const QString &path);

    quint64 getNextFlowId(const QStringList &inUse);
    quint64 getNextArrivalStamp();

    // None that this server has given is greater.
    quint64 latestArrivalStamp();

    QString getNextPrefix();

private:
    struct Counter
    {
        quint64 last = 0;
        quint64 reserved = 0;
    };

    // The callers of these two hold the lock.
    quint64 next(Counter &);
    bool save() const;

    std::mutex m_mutex;
    QString m_file;
    Counter m_prefix;
    Counter m_arrival;
    quint64 m_flowId = 0;
};

} // namespace ZECore
