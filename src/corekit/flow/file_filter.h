#pragma once

#include "corekit/flow/flow_object.h"

#include <QFileInfo>
#include <QStringList>

#include <memory>

namespace ZECore {

// Tells which files and folders a mask means. Made once, asked per file, by any thread. Names are compared without their unique
// prefix.
class FileFilter
{
public:
    static std::unique_ptr<FileFilter> getPatternsFilter(const QStringList &patterns); // * and ?, any case; "*/" is every folder
    static std::unique_ptr<FileFilter> getMetadataFilter(const FlowObjectField &);     // null: the field filters nothing
    static std::unique_ptr<FileFilter> getSkipFoldersFilter(const FlowObject &);       // null: nothing is skipped
    virtual ~FileFilter() = default;
    virtual bool matches(const QFileInfo &, const IJT * = nullptr, ILogInterface * = nullptr) const = 0;
};

QStringList fileTypePatterns(const QString &entry);             // "TIFF (*.tif;*.tiff)": what stands between the parentheses
int countJobsOptimized(const FlowObject &hierarchy, int limit); // for the designer's counters

} // namespace ZECore
