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

// What of an unpacked archive is the job: its only file or folder, or all of it.
QString unpackedJob(const QString &folder, bool removeRedundantFolders);
