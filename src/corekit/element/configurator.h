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
    // Finalize: deliver what `data` says. Every other result ends the run at once.
    virtual JobResult executeJobImplCustomPart(JobRun &, CustomPartData &data) = 0;
    JobResult executeJobImpl(JobRun &) override;
};

} // namespace ZECore
