#pragma once

#include "corekit/flow/flow.h"
#include "server/flows/finding.h"

struct SettingsValues;

// The folders that users have chosen for elements.

// Those that don't exist, or don't answer.
QList<Finding> findUnreachableFolders(const ZECore::Flow &);

// Those that no running flow may use: the server's own data lie there, which the flow would take for jobs or put jobs among, or
// somebody's own files, which it would take for jobs. Folders that don't answer are passed over.
QList<Finding> findForbiddenFolders(const ZECore::Flow &, const SettingsValues &);
