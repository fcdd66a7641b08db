#include "corekit/element/configurator.h"

namespace ZECore {

JobResult IConfigurator::executeJobImpl(JobRun &run)
{
    CustomPartData data{.workFolder = run.workFolder(), .inputPath = run.jobPath(), .element = run.element()};
    const JobResult result = executeJobImplCustomPart(run, data);
    return result == JobResult::Finalize ? deliver(run, data) : result;
}

} // namespace ZECore
