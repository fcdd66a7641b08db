/*
 * Adds to the parts that store flows those that process, schedule and import them, and bundles all
 * of them for code that answers requests. Nothing here starts a thread or a schedule by itself.
 */
#pragma once

#include "server/exchange/flow_import.h"
#include "server/processing/flow_schedule.h"
#include "server/requests/server_parts.h"
#include "server/support/submission_parts.h"
#include "server/watch/silent_sites.h"

// What answers calls and requests, in an installation that was never started.
struct IdleServer : SubmissionParts
{
    RecycleBins recycleBins;
    ZECore::SilentSites silentSites;
    // Members are made in the order of their declaration, so each part stands below those that it
    // is given.
    FlowProcessor processor{queue, tools, recycleBins, settings, silentSites};
    Dispatcher dispatcher{queue, tools, settings};
    FlowSchedule schedule{flows, processor, queue, dispatcher, settings};
    FlowImport importer{submission, tools, settings};
    ServerParts parts{settings,
                      tools,
                      questions,
                      flows,
                      submission,
                      importer,
                      schedule,
                      processor,
                      [] { return "Server is Running"; },
                      [] { return true; },
                      [] {},
                      [] {}};
};
