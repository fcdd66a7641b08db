#pragma once

#include "server/tools/built_in_tool.h"

// Enters in the statistics how long a job has lain in the folder that it now leaves, if that folder keeps any.
void noteStayInFolder(const ZECore::IJT &leaving);

// Moves a job into the folder of its next element.
class ActionMove : public BuiltInTool
{
public:
    ActionMove();

    // Does the move that this ticket waits for within the run that has decided it, with the log records of a run of its own.
    // That saves writing the ticket and a turn through the queue. False when it is more than a rename into a "Folder" element,
    // or has failed: then nothing has happened.
    static bool moveAtOnce(ZECore::JobRun &, const ZECore::IJT &waiting);

    // Only at a checkpoint: it is read there later, for people who decide about it, so it must be safe from then on.
    bool readsJob(const ZECore::FlowObject &) const override;

protected:
    ActionMove(const char *name, const char *shortName);
    ZECore::JobResult executeJobImpl(ZECore::JobRun &) override;

    // Where the job goes. Empty: it can't go anywhere now, and `trouble` says why.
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
