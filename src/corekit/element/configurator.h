#pragma once

#include "corekit/element/dawnlit_plugin.h"
#include "corekit/element/delivery.h"
#include "corekit/jobs/job_run.h"

namespace ZECore {

// Common frame around one outside operation per job
class IConfigurator : public IDawnlitPlugin {
public:
    using CustomPartData = ZECore::CustomPartData;
protected:
    virtual JobResult executeJobImplCustomPart(JobRun &, CustomPartData &) = 0;
};

} // namespace ZECore
