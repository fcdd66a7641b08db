#include "server/watch/submit_hierarchy.h"

#include "corekit/files/extent.h"
#include "corekit/files/known_mounts.h"
#include "corekit/jobs/job_places.h"
#include "platform/folder_handle.h"

#include <QFile>

#include <algorithm>
#include <fcntl.h>
#include <unistd.h>

namespace ZECore {

// Not behind a link that somebody has put in the place of a folder above it. What a file manager has left in the folder goes too.
static bool removeIfEmpty(const QByteArray &folder)
{
    const platform::ItemPlace place(folder);
    const platform::FolderHandle inner = place.folder.inner(place.name);
    const auto content = inner.content();
    const auto isLeft = [](const auto &entry) { return isLeftByFileManager(entry.name.toStdString()); };
    if (!content || !std::ranges::all_of(*content, isLeft))
        return false;
    for (const auto &left : *content)
        ::unlinkat(inner.number(), left.name, 0);
    return ::unlinkat(place.folder.number(), place.name, AT_REMOVEDIR) == 0;
}

SubmitHierarchy::SubmitHierarchy(const QString &path, const FlowObject &element, int levels, ScanPeriod period)
    : WatchFolder(path, std::move(period)), m_element(element), m_levels(levels)
{
}

void SubmitHierarchy::attachHierarchyInfo(bool attach, bool includeName, int levels, bool fromTop)
{
    m_attachesInfo = attach;
    m_includesName = includeName;
    m_attachedLevels = levels;
    m_countsFromTop = fromTop;
}

void SubmitHierarchy::allowCleanUp(bool allow, int startingLevel, std::chrono::seconds emptyFor)
{
    m_cleansUp = allow;
    m_cleansUpFrom = startingLevel;
    m_staysEmptyFor = emptyFor;
}

bool SubmitHierarchy::searches(int level) const
{
    return level <= m_levels;
}

bool SubmitHierarchy::takes(const QString &relativePath, bool isFolder) const
{
    return m_element.isNull() || m_element.canTransmitFile(relativePath, isFolder);
}

// Somebody may just have made the folder in order to fill it. The time of its last change only tells it from an earlier one of
// that name, and from what it was before something came and went: a share has a clock of its own.
void SubmitHierarchy::sawEmptyFolder(const QByteArray &folder, int level, qint64 modified)
{
    const QString path = QFile::decodeName(folder);
    if (!m_cleansUp || level < m_cleansUpFrom || JobPlaces::isOne(path) || KnownMounts::isUnmounted(path))
        return;
    const auto now = std::chrono::steady_clock::now();
    const auto seen = m_seenEmpty.constFind(folder);
    if (seen == m_seenEmpty.cend() || seen->modified != modified)
        m_seenEmpty.insert(folder, {modified, now});
    else if (now - seen->since >= m_staysEmptyFor && removeIfEmpty(folder))
        m_seenEmpty.remove(folder);
}

QString SubmitHierarchy::getLocationPath(const QString &item) const
{
    QStringList folders = getFullItemPath(item).split(u'/', Qt::SkipEmptyParts);
    if (!folders.isEmpty())
        folders.removeLast();
    if (m_attachedLevels >= 0)
        folders = m_countsFromTop ? folders.mid(0, m_attachedLevels)
                                  : folders.mid(std::max<qsizetype>(0, folders.size() - m_attachedLevels));
    if (m_includesName && !m_element.isNull())
        folders.prepend(m_element.getName());
    return u'/' + folders.join(u'/');
}

QString SubmitHierarchy::getFullItemPath(const QString &item) const
{
    return item.mid(getFolder().size());
}

} // namespace ZECore
