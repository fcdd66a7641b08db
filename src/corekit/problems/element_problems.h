#pragma once

#include "corekit/base/timer_thread.h"
#include "corekit/log/log_message.h"

#include <QDateTime>
#include <QHash>
#include <QList>
#include <QSet>
#include <QString>

#include <functional>
#include <memory>
#include <mutex>

namespace ZECore {

class IJTQueue;
class ILogInterface;

// Makes a receiving element look at its server now. The server's flow processor implements it.
class IFtpMailManager
{
public:
    virtual ~IFtpMailManager() = default;
    virtual void checkFtpNow(const QString &flowId, const QString &elementId) = 0;
    virtual void checkMailNow(const QString &flowId, const QString &elementId) = 0;
};

// What has failed. It decides when that is tried again, and how. The order counts: there are three groups.
enum class ProblemKind {
    // The element holds its jobs until a retry releases them, all at once.
    Folder,
    Process,
    FtpSend,
    MailSend,

    // A retry makes the element look at its server.
    FtpReceive,
    MailReceive,

    // No job has failed, so there is nothing to retry: whoever has added the problem removes it when it is over. It need not
    // belong to a flow. Then the element's id names what is in trouble, such as the path of a share.
    Share,
    Server
};

struct ElementProblem
{
    // Tells problems apart. An element that holds its jobs has one, with the latest job; any other has one for each job path.
    QString key() const;

    QString flowId;
    QString elementId;
    ProblemKind kind = ProblemKind::Process;

    // When the element began to fail.
    QDateTime time = QDateTime::currentDateTime();

    QString module;
    QString jobPath;
    QString message;
    LogMessage logMessage;
};

// In minutes. With 0 there is no automatic retry.
struct RetryIntervals
{
    int folder = 0;
    int process = 0;
    int ftp = 0;
    int mail = 0;
};

// What is in trouble now, apart from single jobs. Elements are tried again one interval after their first failure, however many
// jobs fail in the meantime. Any thread.
class ElementProblems
{
public:
    // Never destroyed.
    static ElementProblems &instance();
    static void finalize();

    // Who carries out the retries.
    void setRetriers(IJTQueue *, IFtpMailManager *);

    void setRetryIntervals(const RetryIntervals &);

    // Replaces a problem with the same key. True when there was none, so that the log need not tell it again.
    bool add(ElementProblem);

    // The same for an element, or for what belongs to no flow, under a name of its own.
    bool add(const QString &name, ProblemKind, const LogMessage &, const QString &flowId = {});

    // The element has done a job. When it fails again, that is news, and an alert tells it.
    void noteSuccess(const QString &flowId, const QString &elementId);

    // The log of a job that waits to be tried again; see ManagedLog. It is forgotten when somebody asks for a retry, or starts or
    // stops a flow: he wants to see anew what fails.
    void keepFailedTry(const QString &jobId, std::shared_ptr<ILogInterface>);
    std::shared_ptr<ILogInterface> takeFailedTry(const QString &jobId);

    // An empty path stands for the element as a whole.
    void remove(const QString &flowId, const QString &elementId, const QString &jobPath = {});

    void resetFlow(const QString &flowId);

    // The id is "Process_" or "Transfer_" and the problem's key. False when there is no such problem.
    bool retry(const QString &id);

    QList<ElementProblem> all() const;

private:
    ElementProblems();
    int intervalFor(ProblemKind) const;
    void retryDue();
    bool retryThose(const std::function<bool(const ElementProblem &)> &isWanted);

    mutable std::mutex m_mutex;
    IJTQueue *m_queue = nullptr;
    IFtpMailManager *m_receivers = nullptr;
    RetryIntervals m_intervals;
    QList<ElementProblem> m_problems;

    // The keys of those whose alert has been sent. They stay while the element is tried again.
    QSet<QString> m_alerted;

    // By job id.
    QHash<QString, std::shared_ptr<ILogInterface>> m_failedTries;

    TimerThread m_timer;
};

} // namespace ZECore

using ZECore::ElementProblems;
