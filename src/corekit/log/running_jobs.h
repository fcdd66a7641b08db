#pragma once

#include "corekit/log/log_message.h"

#include <mutex>
#include <vector>

namespace ZECore {

// What is being worked on, as the started, progress and finished records tell. Any thread.
class RunningJobs
{
public:
    void note(const LogMessage &, qint64 timeInMs);
    void clear();

    // The messages are in the user's language.
    QString toXml() const;

private:
    struct Job
    {
        LogMessage latest;
        qint64 started;

        // The progress value that means "finished".
        double whole = 100;

        // This is -1 while the progress is unknown.
        int percent = -1;
    };
    mutable std::mutex m_mutex;
    std::vector<Job> m_jobs;
};

} // namespace ZECore
