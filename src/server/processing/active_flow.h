#pragma once

#include "corekit/base/lease.h"
#include "corekit/base/runnable.h"
#include "corekit/flow/flow.h"
#include "server/watch/application_folders.h"

#include <QHash>
#include <QSet>

#include <memory>
#include <vector>

class OstrelSettings;
class TaskSlots;

// What an active flow consists of: built in the order of its elements' kinds, ended in reverse.
struct ActiveFlow
{
    ZECore::FlowPtr flow;
    std::vector<std::shared_ptr<ZECore::Runnable>> runnables;
    std::vector<ZECore::Lease> leases;
    std::shared_ptr<ZECore::Observer> folderObserver, ftpObserver;
    const OstrelSettings *settings = nullptr;
    TaskSlots *taskSlots = nullptr;

    QSet<QString> applicationInputs;                                           // folders that an outside application empties
    QHash<QString, std::shared_ptr<ZECore::GAInputFolder>> applicationOutputs; // folder element -> where its jobs come from

    void add(std::shared_ptr<ZECore::Runnable>);
    void addWatchFolder(std::shared_ptr<ZECore::BasicWatchFolder>, const ZECore::FlowObject &element); // started with the others
};

ZECore::TimeWindow timeWindowOf(const ZECore::FlowObject &element);

// Each serves all elements of its kind. A folder that is missing is watched as soon as it is there; FolderCheck says so.
void addSubmitPoints(ActiveFlow &);
void addDismantlers(ActiveFlow &);
void addApplications(ActiveFlow &);
void addFolders(ActiveFlow &);
void addSubmitHierarchies(ActiveFlow &);
void addProblemFolder(ActiveFlow &);
void addFtpReceivers(ActiveFlow &);
void addMailReceivers(ActiveFlow &);
