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

namespace ZECore {
class SilentSites;
}

// What an active flow consists of: built in the order of its elements' kinds, ended in reverse.
struct ActiveFlow
{
    ZECore::FlowPtr flow;
    std::vector<std::shared_ptr<ZECore::Runnable>> runnables;

    // Those of them for which the system had no thread to spare. Only for the thread that starts and stops flows.
    std::vector<std::shared_ptr<ZECore::Runnable>> unstarted;

    std::vector<ZECore::Lease> leases;
    std::shared_ptr<ZECore::Observer> folderObserver;
    std::shared_ptr<ZECore::Observer> ftpObserver;
    const OstrelSettings *settings = nullptr;
    ZECore::SilentSites *silentSites = nullptr;

    // The folders that an outside application empties.
    QSet<QString> applicationInputs;

    // For each folder element that applications write to: the inputs that its jobs come from.
    QHash<QString, QSet<std::shared_ptr<ZECore::GAInputFolder>>> applicationOutputs;

    void add(std::shared_ptr<ZECore::Runnable>);

    // The folder is started together with the other runnables.
    void addWatchFolder(std::shared_ptr<ZECore::BasicWatchFolder>, const ZECore::FlowObject &element);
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
