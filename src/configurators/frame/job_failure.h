#pragma once

#include "corekit/jobs/job_run.h"
#include "corekit/log/log_message.h"

#include <QString>

#include <stop_token>

// How the steps of a configurator end a job early. Named::executeJobImpl() catches both exceptions, and guards on the stack
// end the application and remove files on the way there.
namespace configurators {

// The job becomes a problem job, and the message is the reason.
struct JobFailure
{
    ZECore::LogMessage message;
};

// The server has asked the run to stop, the disk has no room for its result, or the share with its settings is away. The job
// stays where it is.
struct JobStopped
{
    ZECore::JobResult result = ZECore::JobResult::Suspend;
};

// Throws a JobFailure. The argument fills the placeholder %1 of the text.
[[noreturn]] void failJob(const QString &text, const QString &argument = {});

// Throws a JobFailure whose text names the source (%1), the target (%4) and the target's folder (%3).
[[noreturn]] void failJobAboutFiles(const QString &text, const QString &source, const QString &target);

// Throws JobStopped when a stop has been requested.
void checkStop(const std::stop_token &stop);

// A record whose text names the source (%1), the target (%4) and the target's folder (%3).
ZECore::LogMessage messageAboutFiles(ZECore::LogType type, const QString &text, const QString &source, const QString &target);

} // namespace configurators
