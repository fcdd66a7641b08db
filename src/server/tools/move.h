#pragma once

#include "server/tools/built_in_tool.h"

// Moves a job into the folder of its next element.
class ActionMove : public BuiltInTool
{
public:
    ActionMove();

protected:
    ActionMove(const char *name, const char *shortName);
    ZECore::JobResult executeJobImpl(ZECore::JobRun &) override;
    // Where the job goes. Empty: it cannot go anywhere now, and `trouble` says why.
    virtual QString targetFolder(const ZECore::JobRun &, ZECore::LogMessage &trouble) const;
};

// Stores a job in a tree of subfolders made from the job's location.
class ArchiveHierarchy : public ActionMove
{
public:
    ArchiveHierarchy();

protected:
    QString targetFolder(const ZECore::JobRun &, ZECore::LogMessage &trouble) const override;
};
