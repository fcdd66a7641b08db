#pragma once

#include "server/tools/built_in_tool.h"

class OstrelSettings;

// Takes a job folder apart: each file, or each subfolder on the wanted level, becomes a job of its own and arrives at the
// dismantler's internal folder. One step does it all.
class ActionDismantleJob : public BuiltInTool
{
public:
    explicit ActionDismantleJob(const OstrelSettings &);

protected:
    ZECore::JobResult executeJobImpl(ZECore::JobRun &) override;

private:
    const OstrelSettings &m_settings;
};

// The place of a piece in its job as hierarchy information: "/a/b" for the file c in job/a/b. A negative number takes all levels.
QString hierarchyOf(const QString &relativePath, int levels, bool fromTop);
