#pragma once

#include "corekit/flow/flow.h"
#include "corekit/jobs/ijt_queue.h"

#include <QDateTime>

#include <stop_token>

// Sends the jobs that have waited longer than their checkpoint allows along its "FailConnection". Without such a connection they
// become problem jobs. A job whose entry time is unreadable counts from now, and a delay in an unknown unit never ends.
void sendOverdueJobs(const ZECore::Flow &flow, ZECore::IJTQueue &queue, std::stop_token stop = {},
                     const QDateTime &now = QDateTime::currentDateTime());

// For a clock that was set forward: jobs that entered since that time, by the clock as it was, count from now.
void restartTimeOuts(const ZECore::Flow &flow, const QDateTime &since);
