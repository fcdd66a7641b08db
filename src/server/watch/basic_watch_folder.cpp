#include "server/watch/basic_watch_folder.h"

#include <QFile>

namespace ZECore {

namespace {

std::atomic<int> restSeconds = 5;
std::atomic<std::chrono::seconds> uploadsRestFor = std::chrono::seconds(30);

} // namespace

bool Observer::waitsForScan(const QString &) const
{
    return false;
}

BasicWatchFolder::BasicWatchFolder(const QString &folder) : m_folder(folder) {}

void BasicWatchFolder::addObserver(std::shared_ptr<Observer> observer)
{
    m_observers.push_back(std::move(observer));
}

void BasicWatchFolder::setFlowObject(const QString &flowId, const QString &objectId)
{
    m_flowId = flowId;
    m_objectId = objectId;
}

void BasicWatchFolder::setTimeWindow(const TimeWindow &window)
{
    m_window = window;
}

void BasicWatchFolder::setLeaveOriginals(std::shared_ptr<LeaveOriginalsList> list, bool leave, bool ignoreUpdates)
{
    m_originals = std::move(list);
    m_leavesOriginals = leave;
    m_ignoresUpdates = ignoreUpdates;
}

QByteArray BasicWatchFolder::pathOnDisk(const QString &path) const
{
    return QFile::encodeName(path);
}

void BasicWatchFolder::setCheckSizeThenMovePeriod(int seconds)
{
    restSeconds = std::max(0, seconds);
}

std::chrono::seconds BasicWatchFolder::checkSizeThenMovePeriod()
{
    return std::chrono::seconds(restSeconds.load());
}

void BasicWatchFolder::setRestOfUploads(std::chrono::seconds rest)
{
    uploadsRestFor = rest;
}

std::chrono::seconds BasicWatchFolder::restOfUploads()
{
    return uploadsRestFor;
}

void BasicWatchFolder::stop()
{
    m_isStopping = true;
}

bool BasicWatchFolder::hasStopped() const
{
    return m_isStopping && m_reportsUnderWay == 0;
}

void BasicWatchFolder::resume()
{
    m_isStopping = false;
}

bool BasicWatchFolder::report(const QString &path)
{
    // Counted before the flag is read, so that no report begins after hasStopped() has answered true.
    ++m_reportsUnderWay;
    const auto takesIt = [&](const auto &observer) { return observer->update(*this, path); };
    const bool isTaken = !m_isStopping && std::ranges::all_of(m_observers, takesIt);
    --m_reportsUnderWay;
    return isTaken;
}

bool BasicWatchFolder::waitsForScan(const QString &path) const
{
    return std::ranges::any_of(m_observers, [&](const auto &observer) { return observer->waitsForScan(path); });
}

bool BasicWatchFolder::isOpenNow() const
{
    return m_window.isAlwaysOpen() || m_window.accordWithTime(QDateTime::currentDateTime());
}

} // namespace ZECore
