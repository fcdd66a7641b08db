#pragma once

#include "corekit/jobs/job_run.h"
#include "corekit/mail/file_mailer_manager.h"

#include <QString>

// What the mail about a job says. False: there is no text to be had, and that is logged.
[[nodiscard]] bool writeMailText(const ZECore::JobRun &, ZECore::FileMailerSendParams &mail);

// The job's name, with or without its unique prefix as the element says.
QString jobNameInMail(const ZECore::JobRun &);
