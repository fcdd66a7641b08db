#pragma once

#include "corekit/flow/flow_object.h"

#include <QFileInfo>
#include <QStringList>

#include <memory>
#include <optional>

namespace ZECore {

// Tells which files and folders a mask means. Made once, asked per file, by any thread. Names are compared without their unique
// prefix.
class FileFilter
{
public:
    // Patterns use "*" and "?" and ignore case. "*.*" matches every name, "*/" every folder.
    static std::unique_ptr<FileFilter> getPatternsFilter(const QStringList &patterns);

    // Null when the field filters nothing. An expression that answers neither yes nor no gives the pattern that names must match.
    static std::unique_ptr<FileFilter> getMetadataFilter(const FlowObjectField &);

    // Null when the element skips no folders.
    static std::unique_ptr<FileFilter> getSkipFoldersFilter(const FlowObject &);

    virtual ~FileFilter() = default;

    // False when the mask holds a regular expression that cannot be read. Such a filter matches nothing.
    virtual bool isValid() const { return true; }
    virtual bool matches(const QFileInfo &, const IJT * = nullptr, ILogInterface * = nullptr) const = 0;

    // None when the mask's script expression has failed for this job, so that nobody knows whether it means the file.
    virtual std::optional<bool> decide(const QFileInfo &file, const IJT *ijt, ILogInterface *log) const
    {
        return matches(file, ijt, log);
    }
};

// Like getMetadataFilter, but cached for all fields that hold the same mask.
std::shared_ptr<const FileFilter> sharedFilter(const FlowObject &, const QString &field);

// The patterns of all these file types.
QStringList patternsOfTypes(const QStringList &entries);

// The patterns between the parentheses of an entry such as "TIFF (*.tif;*.tiff)".
QStringList fileTypePatterns(const QString &entry);

// Counts the jobs in a submit or archive hierarchy, and stops at the limit.
int countJobsOptimized(const FlowObject &hierarchy, int limit);

} // namespace ZECore
