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
    static CountManager &instance(); // never dies
    static void finalize();
    [[nodiscard]] bool setFileName(const QString &path); // false only when the folder cannot be written
    quint64 getNextFlowId(const QStringList &inUse);
    quint64 getNextArrivalStamp();
    QString getNextPrefix();

private:
    struct Counter
    {
        quint64 last = 0, reserved = 0;
    };
    quint64 next(Counter &); // the lock is held
    bool save() const;

    std::mutex mutex_;
    QString file_;
    Counter prefix_, arrival_;
    quint64 flowId_ = 0;
};

} // namespace ZECore
