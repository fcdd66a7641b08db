#pragma once

#include "corekit/flow/flow_object.h"
#include "corekit/log/log_interface.h"
#include "corekit/tickets/ijt.h"

#include <QFileInfo>
#include <QStringList>

#include <memory>

namespace ZECore {

// Made once, asked per file
class FileFilter {
public:
    static std::unique_ptr<FileFilter> getPatternsFilter(const QStringList &patterns);  // * and ?, any case
    static std::unique_ptr<FileFilter> getMetadataFilter(const FlowObjectField &);  // null: the field filters nothing
    static std::unique_ptr<FileFilter> getSkipFoldersFilter(const FlowObject &);  // null: nothing is skipped
    virtual ~FileFilter() = default;
    virtual bool matches(const QFileInfo &, const IJT * = nullptr, ILogInterface * = nullptr) const = 0;
};
int countJobsOptimized(const FlowObject &hierarchy, int limit);  // for the designer's counters

} // namespace ZECore
