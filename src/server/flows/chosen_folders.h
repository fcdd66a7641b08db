#pragma once

#include "corekit/flow/flow.h"
#include "server/flows/finding.h"

struct SettingsValues;

// The folders that users have chosen for elements.

// True when whatever is put into the element's folder leaves it as a job.
bool takesItsFiles(const ZECore::FlowObject &element);

// The folder that the server had chosen for the element before its user chose another one, if it is still there. Files may have
// come to it while the flow was off. Empty when the element takes none from there.
QString formerFolderOf(const ZECore::FlowObject &element);

// Those that don't exist, or don't answer.
QList<Finding> findUnreachableFolders(const ZECore::Flow &);

// Those that no running flow may use: the server's own data lie there, and the flow would take them for jobs or put jobs among
// them. Folders that don't answer are passed over.
QList<Finding> findFoldersWithOurData(const ZECore::Flow &, const SettingsValues &);

// Those with somebody's own files, which the flow would take for jobs. They are recognised by names, and whoever may put files
// into a hot folder could keep its flow off. So ask it only for a flow that somebody submits.
QList<Finding> findFoldersOfPeople(const ZECore::Flow &);
