#pragma once

#include "corekit/flow/flow_object.h"
#include "server/watch/watch_folder.h"

namespace ZECore {

// A watched folder whose subfolders sort the jobs.
class SubmitHierarchy : public WatchFolder
{
public:
    // Without an element there are no rules for subfolders.
    SubmitHierarchy(const QString &path, const FlowObject &element, int levels, ScanPeriod period);

    RunnableType getType() const override { return RunnableType::SubmitHierarchy; }

    void attachHierarchyInfo(bool attach, bool includeName, int levels, bool fromTop);
    bool attachesHierarchyInfo() const { return m_attachesInfo; }

    // Subfolders from this level on are removed when they have been empty for that long.
    void allowCleanUp(bool allow, int startingLevel, std::chrono::seconds emptyFor = std::chrono::minutes(1));

    // "/a/b" for the item a/b/x.pdf, as far as its levels are attached.
    QString getLocationPath(const QString &item) const;

    // "/a/b/x.pdf" for that item.
    QString getFullItemPath(const QString &item) const;

protected:
    bool searches(int level) const override;
    bool takes(const QString &relativePath, bool isFolder) const override;
    void sawEmptyFolder(const QByteArray &folder, int level, qint64 modified) override;

private:
    struct SeenEmpty
    {
        qint64 modified;
        std::chrono::steady_clock::time_point since;
    };

    const FlowObject m_element;
    const int m_levels;
    bool m_attachesInfo = false;
    bool m_includesName = false;
    bool m_countsFromTop = true;
    int m_attachedLevels = 0;
    bool m_cleansUp = false;
    int m_cleansUpFrom = 1;
    std::chrono::seconds m_staysEmptyFor{0};
    QHash<QByteArray, SeenEmpty> m_seenEmpty;
};

} // namespace ZECore
