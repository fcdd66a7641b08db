#pragma once

#include "corekit/jobs/ijt_queue.h"
#include "server/tools/built_in_tool.h"

// A job has arrived at an element that holds jobs: decides over which of its connections the job goes on. Each taker gets a
// ticket in one step; a job that nobody takes becomes a problem job.
class ActionArrival : public BuiltInTool
{
public:
    explicit ActionArrival(ZECore::IJTQueue &);

    // True when something in the element's or its connections' fields is worked out for each job.
    bool readsJob(const ZECore::FlowObject &) const override;

protected:
    ZECore::JobResult executeJobImpl(ZECore::JobRun &) override;

private:
    ZECore::JobResult queueForTakers(ZECore::JobRun &, const ZECore::IJT &, const QList<ZECore::FlowObject> &takers);

    ZECore::IJTQueue &m_queue;
};
