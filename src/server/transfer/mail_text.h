#pragma once

#include "corekit/jobs/job_run.h"
#include "corekit/mail/file_mailer_manager.h"

#include <QString>

#include <optional>

// Writes what the mail about a job says. When there is no text to be had, that is logged, and the answer is what becomes of the
// job.
[[nodiscard]] std::optional<ZECore::JobResult> writeMailText(ZECore::JobRun &, ZECore::FileMailerSendParams &mail);

// The job's name, with or without its unique prefix as the element says.
QString jobNameInMail(const ZECore::JobRun &);
