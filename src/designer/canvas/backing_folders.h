#pragma once

#include "corekit/flow/flow.h"

namespace Pictora {

bool hasBackingFolder(const ZECore::FlowObject &element);

// The path of the element's folder, or empty when it has none.
QString backingFolder(const ZECore::FlowObject &element, bool whereJobsArrive = false);

// Like backingFolder(), but also empty while the folder cannot be reached.
QString existingBackingFolder(const ZECore::FlowObject &element);

// Where people can put files. Also empty for problem jobs, among which a file without a history could never be retried.
QString folderForFiles(const ZECore::FlowObject &element);

// Where the server on this machine keeps its data. Empty before its first start.
QString serverDataRoot();

// The folder that holds the problem jobs of all flows.
QString problemJobsFolder();

QString problemJobsFolder(const ZECore::FlowObject &element);

// Counts the files in the folders that the server removes together with the flows.
int countFilesOf(const QList<ZECore::FlowPtr> &flows);

// The paths of the jobs that wait in a problem jobs element.
QStringList problemJobs(const ZECore::FlowObject &element);

} // namespace Pictora
