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
    // "*" and "?", any case; "*.*" is every name, "*/" every folder.
    static std::unique_ptr<FileFilter> getPatternsFilter(const QStringList &patterns);
    // Null: the field filters nothing. An expression that answers neither yes nor no gives the pattern that names must match.
    static std::unique_ptr<FileFilter> getMetadataFilter(const FlowObjectField &);
    static std::unique_ptr<FileFilter> getSkipFoldersFilter(const FlowObject &); // null: nothing is skipped
    virtual ~FileFilter() = default;
    virtual bool isValid() const { return true; } // false: a regular expression that cannot be read; it matches nothing
    virtual bool matches(const QFileInfo &, const IJT * = nullptr, ILogInterface * = nullptr) const = 0;
};

// The filter of a field, kept for everybody who has the same mask; null like above.
std::shared_ptr<const FileFilter> sharedFilter(const FlowObject &, const QString &field);

QStringList patternsOfTypes(const QStringList &entries);
QStringList fileTypePatterns(const QString &entry);             // "TIFF (*.tif;*.tiff)": what stands between the parentheses
int countJobsOptimized(const FlowObject &hierarchy, int limit); // of a submit or archive hierarchy, for the designer's counters

} // namespace ZECore
