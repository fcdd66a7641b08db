#include "server/tools/copy_places.h"

#include "corekit/files/known_mounts.h"
#include "corekit/files/path_text.h"
#include "env/xml_values.h"

#include <QFile>
#include <QFileInfo>

#include <unistd.h>

using namespace ZECore;
using namespace Qt::StringLiterals;

namespace {

// An element without a folder of its own puts its results into those behind its connections.
QStringList foldersWrittenBy(const FlowObject &element, const Flow &flow)
{
    if (const QString own = element.getFolderPath(); !own.isEmpty())
        return {own};
    if (const QString hidden = element.getFieldAsString(XMLValues::INJECTEDPATH); !hidden.isEmpty())
        return {hidden};
    QStringList folders;
    for (const FlowObject &connection : flow.getOutgoingConnections(element.getId()))
        folders << flow.getFlowObject(connection.destinationId()).getFolderPath();
    folders.removeAll(QString());
    return folders;
}

// Such a folder can't be moved out of the one in which it lies.
bool isClosedFolder(const QString &path)
{
    return ::access(QFile::encodeName(path), W_OK) != 0 && QFileInfo(path).isDir();
}

} // namespace

QString CopyPlaces::routeOf(const IJT &job, const Flow &flow)
{
    const QString elementId = job.getActiveAction().elementId();
    const bool isArrival = job.getActiveActionType() == IJTAction::arrivalType;
    const platform::Mount source = KnownMounts::mountOf(folderOf(job.getActiveFileName()));
    QStringList mounts{source.point};
    for (const QString &folder : isArrival ? QStringList() : foldersWrittenBy(flow.getFlowObject(elementId), flow))
        mounts << KnownMounts::mountOf(folder).point;
    mounts.removeDuplicates();
    if (!source.isLocal || mounts.size() > 1)
        return mounts.join(u'\n');
    // Whether a branch copies shows only in the run. By flow, so that one flow's large copies don't hold up another's mere
    // sorting.
    const bool mayCopy = isArrival && flow.getOutgoingConnections(elementId).size() > 1;
    const bool copies = mayCopy || job.needsFlush() || (!isArrival && isClosedFolder(job.getActiveFileName()));
    return copies ? source.point + u'\n' + flow.getId() : QString();
}

CopyPlaces::CopyPlaces(std::function<void()> freed) : m_freed(std::move(freed)) {}

Lease CopyPlaces::acquire(const QString &route)
{
    const std::lock_guard lock(m_mutex);
    if (m_taken >= placesOfAllRoutes || m_takenOfRoute.value(route) >= placesOfOneRoute) {
        m_hasRefused = true;
        return {};
    }
    ++m_taken;
    ++m_takenOfRoute[route];
    return Lease([this, route] { release(route); });
}

void CopyPlaces::release(const QString &route)
{
    std::unique_lock lock(m_mutex);
    --m_taken;
    if (--m_takenOfRoute[route] == 0)
        m_takenOfRoute.remove(route);
    const bool isWanted = std::exchange(m_hasRefused, false);
    lock.unlock();
    if (isWanted)
        m_freed();
}
