#pragma once

#include "corekit/flow/flow_object.h"
#include "corekit/log/log_interface.h"

#include <QStringList>

namespace ZECore {
class JobClaim;
}

// Makes a problem job of each file and folder that a script of the element has left in its temporary folders, because it may
// exist nowhere else. What only repeats files of jobs that still wait at the element, or files that the script has copied, is
// removed while these are there: the next call finds them again. Returns the folders in which something is left all the same, and
// which must not be removed.
[[nodiscard]] QStringList keepLeftFiles(const QStringList &folders, const QStringList &copied, const ZECore::FlowObject &element,
                                        const ZECore::LogMessage &reason, const QString &module, ZECore::ILogInterface &log);

// A call of a timer notes in this file of its folder what it has copied to temporary ones, so that the next call still knows it
// when the server is killed.
inline constexpr QLatin1StringView copiedList{"/copied"};
void noteCopied(const QString &tickFolder, const QString &path);
QStringList notedCopied(const QString &tickFolder);

// Makes a problem job of a claimed one. False when it stays what it is.
[[nodiscard]] bool makeProblemJob(ZECore::JobClaim &claim, const ZECore::FlowObject &element, const ZECore::LogMessage &reason,
                                  const QString &module, ZECore::ILogInterface &log);
