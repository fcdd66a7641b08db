#pragma once

#include "supportkit/environment/call_jobs.h"

// The second half of a call: does what the first has noted for each job. Returns the result for the job that has arrived, which
// is null in a call of timerFired.
//
// What a script has made may hold the content of any of its jobs, so all go on in one step: a server that is killed in between
// would send the same content twice, or never. What can't go on waits, and files come back as MovedFiles tells.
ZECore::JobResult endCall(BaseFrameworkEnvironment &environment, std::map<QString, CallJob> &jobs, MovedFiles &files,
                          CallJob *arrived);
