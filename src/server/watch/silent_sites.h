#pragma once

#include <QHash>
#include <QString>

#include <chrono>
#include <mutex>

namespace ZECore {

// The servers that have let somebody wait in vain. All who send and receive share a few places, and each try at such a site would
// keep one for half a minute. So its jobs fail at once and wait for their retry, while the others go on. A job that leaves over a
// connection for errors has no retry, and gets a short try of its own first. Any thread.
class SilentSites
{
public:
    using Clock = std::chrono::steady_clock;

    // Why there was no try.
    static constexpr QStringView explanation = u"The server has not answered lately; it is asked again every two minutes";

    static constexpr std::chrono::seconds shortTry{5};

    // False for two minutes after somebody has waited in vain. Then all may try, so that a site that is back gets all of its
    // jobs. The port belongs to the site: an element with a wrong one must not stop the others.
    bool isWorthATry(const QString &server, int port, Clock::time_point when = Clock::now());

    // Says how a try to connect has ended that began at that moment. One that failed soon was refused, and a refusal is an
    // answer. A short try tells nothing unless it succeeds.
    void noteTry(const QString &server, int port, Clock::time_point began, bool isConnected);

private:
    std::mutex m_mutex;
    QHash<QString, Clock::time_point> m_nextTry;
};

} // namespace ZECore
