#pragma once

#include "server/tools/built_in_tool.h"

// Transforms XML jobs with an XSLT stylesheet. A job and its stylesheet read local DTDs and what lies beside the stylesheet,
// nothing else; they write nothing and reach no network.
class XsltTransform : public BuiltInTool
{
public:
    XsltTransform();

protected:
    ZECore::JobResult executeJobImpl(ZECore::JobRun &) override;
};
