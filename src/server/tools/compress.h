#pragma once

#include "server/tools/built_in_tool.h"

// Packs each job into a ZIP archive, with or without a password.
class Compress : public BuiltInTool
{
public:
    Compress();

protected:
    ZECore::JobResult executeJobImpl(ZECore::JobRun &) override;
};
