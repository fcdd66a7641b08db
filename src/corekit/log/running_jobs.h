#pragma once

#include "corekit/log/log_message.h"

#include <mutex>
#include <vector>

namespace ZECore {

// What is being worked on, as the started, progress and finished records tell. Any thread.
class RunningJobs
{
public:
    void note(const LogMessage &, qint64 time); // in milliseconds
    void clear();
    QString toXml() const;

private:
    struct Job
    {
        LogMessage latest;
        qint64 started;
        double whole = 100; // what the progress values count towards
        int percent = -1;   // -1: nobody knows
    };
    mutable std::mutex mutex;
    std::vector<Job> jobs;
};

} // namespace ZECore
