#pragma once

#include <QHash>
#include <QSet>
#include <QString>

#include <chrono>
#include <mutex>

namespace ZECore {

class IJT;

// The servers that have let somebody wait in vain. All who send and receive share a few places, and each try at such a site would
// keep one for half a minute, or to send a mail for five. So its jobs fail at once and wait for their retry, while the others go
// on. A job that leaves over a connection for errors has no retry, and gets a short try of its own first. Any thread.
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

    // Why a job was not sent.
    static constexpr QStringView explanationForJobs = u"The server has just let two other jobs wait in vain";

    // A server may let us in and fall silent when it gets a job, which takes up to ten minutes to show. So once two jobs have
    // waited in vain, one after the other, this is false for all that lay here by then. One alone may be to blame itself, such as
    // a file that the server can't check. Jobs that come later, or two minutes after that, try again.
    bool isWorthSending(const IJT &, const QString &account, int port);

    // Says how sending a job has ended that began at that moment, after the login. A refusal is an answer.
    void noteSending(const IJT &, const QString &account, int port, Clock::time_point began, bool isAnswered);

private:
    // Those that have waited in vain since the last answer.
    struct JobsInVain
    {
        QSet<QString> ids;

        // When the latest of them gave up, or that answer came.
        Clock::time_point latest;
    };

    std::mutex m_mutex;
    QHash<QString, Clock::time_point> m_nextTry;
    QHash<QString, JobsInVain> m_jobsInVain;
};

} // namespace ZECore
