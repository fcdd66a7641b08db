#pragma once

#include "corekit/element/dawnlit_plugin.h"
#include "corekit/element/delivery.h"
#include "corekit/jobs/job_run.h"

namespace ZECore {

// An element that does one outside operation for each job. The custom part describes the outcome; what it describes is then
// delivered.
class IConfigurator : public IDawnlitPlugin
{
public:
    using CustomPartData = ZECore::CustomPartData;

protected:
    // Does the work and describes its outcome in `data`, which is delivered when the result is Finalize. Every other result
    // ends the run at once.
    virtual JobResult executeJobImplCustomPart(JobRun &run, CustomPartData &data) = 0;
    JobResult executeJobImpl(JobRun &run) override;
};

} // namespace ZECore
