#pragma once

#include "configurators/velmora_server/helper_channel.h"

class FrameworkObject;
class Job;

namespace configurators {

// The helper programs, from the oldest to the newest.
enum class HelperGeneration { None, Velmora3, Velmora4, Velmora8, Velmora9 };

// The helper of one element instance: the newest program that finds its engine. It runs from job to job, and is replaced after
// every failure. All calls come from the element's thread.
class PreflightHelper
{
public:
    // All instances of the element note in `lastStarted` which program has started.
    explicit PreflightHelper(std::shared_ptr<std::atomic<HelperGeneration>> lastStarted);

    // Makes sure that a helper runs. A program that answers with an error leads to the next older one; one that does not
    // answer at all ends the search.
    HelperReply start(const std::stop_token &stop);

    // The program that this instance has started last.
    HelperGeneration generation() const { return m_generation; }

    HelperChannel &channel() { return m_channel; }

    // Sends the settings of one job to the running helper. Nothing of an earlier job's settings stays in force.
    HelperReply sendSettings(const QStringList &lines, const std::stop_token &stop);

    // Writes the failure into the log of the call, and ends the helper.
    void reportHelperError(const HelperReply &failure, const FrameworkObject &call);

    // Fails the job with the failure, and ends the helper.
    void failJobOnHelperError(const HelperReply &failure, Job &job);

private:
    void endAfter(const HelperReply &failure, const FrameworkObject &call);

    HelperChannel m_channel;
    HelperGeneration m_generation = HelperGeneration::None;
    bool m_hasFontFolder = false;
    const std::shared_ptr<std::atomic<HelperGeneration>> m_lastStarted;
};

} // namespace configurators
