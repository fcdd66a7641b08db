#include "server/watch/submit_hierarchy.h"

#include "corekit/jobs/job_places.h"

#include <QFile>

#include <unistd.h>

namespace ZECore {

SubmitHierarchy::SubmitHierarchy(const QString &path, const FlowObject &element, int levels, int periodSeconds)
    : WatchFolder(path, periodSeconds), m_element(element), m_levels(levels)
{
}

void SubmitHierarchy::attachHierarchyInfo(bool attach, bool includeName, int levels, bool fromTop)
{
    m_attachesInfo = attach;
    m_includesName = includeName;
    m_attachedLevels = levels;
    m_countsFromTop = fromTop;
}

void SubmitHierarchy::allowCleanUp(bool allow, int startingLevel)
{
    m_cleansUp = allow;
    m_cleansUpFrom = startingLevel;
}

bool SubmitHierarchy::searches(int level) const
{
    return level <= m_levels;
}

bool SubmitHierarchy::takes(const QString &relativePath, bool isFolder) const
{
    return m_element.isNull() || m_element.canTransmitFile(relativePath, isFolder);
}

// A folder may be empty because its files are still on their way, so it goes only when two passes in a row have found it empty.
void SubmitHierarchy::sawFolder(const QString &path, int level, bool isEmpty)
{
    if (!m_cleansUp || level < m_cleansUpFrom || JobPlaces::isOne(path))
        return;
    const bool wasEmpty = m_seenEmpty.remove(path);
    // rmdir() refuses a folder into which something has come meanwhile.
    if (isEmpty && wasEmpty)
        ::rmdir(QFile::encodeName(path));
    else if (isEmpty)
        m_seenEmpty.insert(path);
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
