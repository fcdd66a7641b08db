#pragma once

#include <QString>

#include <chrono>
#include <mutex>
#include <string>

// What is in trouble, for all designers. Each of them asks every few seconds, and there may be thousands of problem jobs. So an
// answer serves all who ask soon after it: within forty times as long as it took to make, which is a fortieth of a core. Any
// thread.
class Dashboard
{
public:
    // The problem processes, transfers and jobs as XML, each with its log record.
    std::string data();

    // The id is one from the data, and begins with "Job_", "Process_" or "Transfer_".
    bool retry(const QString &id);

private:
    using Clock = std::chrono::steady_clock;

    std::mutex m_mutex;
    std::string m_data;
    Clock::time_point m_expires;
};
