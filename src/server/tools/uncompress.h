#pragma once

#include "server/tools/built_in_tool.h"

// Unpacks ZIP, RAR and MIME jobs. Other jobs pass unchanged.
class UnCompress : public BuiltInTool
{
public:
    UnCompress();

protected:
    ZECore::JobResult executeJobImpl(ZECore::JobRun &) override;
};
