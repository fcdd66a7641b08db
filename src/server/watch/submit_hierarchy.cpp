#include "server/watch/submit_hierarchy.h"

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

// A folder that has just been made is empty while its files are on their way, so it goes only when it is seen empty twice.
void SubmitHierarchy::sawEmptyFolder(const QString &path, int level)
{
    if (!m_cleansUp || level < m_cleansUpFrom)
        return;
    // rmdir() refuses a folder into which something has come meanwhile.
    if (m_seenEmpty.remove(path))
        ::rmdir(QFile::encodeName(path));
    else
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
