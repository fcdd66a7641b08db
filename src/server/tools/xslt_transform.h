#pragma once

#include "server/tools/built_in_tool.h"

class OstrelSettings;

// Transforms XML jobs with an XSLT stylesheet. A transformation writes no other file and reaches no network; XsltFileAccess
// decides what it may read.
class XsltTransform : public BuiltInTool
{
public:
    explicit XsltTransform(const OstrelSettings &);

protected:
    ZECore::JobResult executeJobImpl(ZECore::JobRun &) override;

private:
    const OstrelSettings &m_settings;
};
