/*
 * Queues the requests of one user, has them carried out on a shared pool of threads and answers
 * polls for their status. parseRequestList adds to the queue and starts runNext if nothing runs;
 * runNext takes one request and schedules itself again until none is waiting. Polls and aborts see
 * the requests in `listed`, while `waiting` holds those still to be run, and both share ownership.
 * The mutex of the queue guards both, but is released while a request is executed or asked for its
 * status.
 */
#include "server/requests/request_manager.h"

#include "corekit/base/task_threads.h"
#include "server/requests/request.h"
#include "server/requests/server_parts.h"

#include <QSet>

#include <condition_variable>
#include <deque>
#include <map>

using namespace ZECore;
using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

namespace {

constexpr auto listedAfterEnd = 10s;
constexpr auto timeForRunningRequest = 10s;

// All designers share one list, whose requests run one after the other.
constexpr int designerRequestThreads = 1;

// Up to four users are served at the same time, since each queue has at most one task in the pool.
constexpr int clientRequestThreads = 4;

// The limits for one remote user at one address. Each listed request may hold a thumbnail.
constexpr size_t mostRemoteRequests = 1000;
// 262144 UTF-16 units, as QString counts them, not bytes.
constexpr qsizetype longestRemoteList = 256 << 10;

// Never destroyed: at the end of the program a request may still hang in foreign code.
TaskThreads &requestThreads(bool isRemote)
{
    // The first call makes both pools, whichever of them it asks for.
    static auto *const forDesigners = new TaskThreads(designerRequestThreads);
    static auto *const forClients = new TaskThreads(clientRequestThreads);
    return isRemote ? *forClients : *forDesigners;
}

// Ids are compared as text, so 7 finds the request "7" but not "07".
QSet<QString> idTexts(const QList<int> &ids)
{
    QSet<QString> texts;
    for (const int id : ids)
        texts << QString::number(id);
    return texts;
}

QString versionedList(std::vector<XmlNode> requests)
{
    XmlNode list{.name = "StatusList"};
    list.add("Header")
        .add("TidewellVersion")
        .setAttribute("Version", QString::number(WireVersion::release))
        .setAttribute("ReleaseTypeNum", QString::number(WireVersion::releaseType))
        .setAttribute("UpdateNum", QString::number(WireVersion::update))
        .setAttribute("ReleaseType", {});
    std::move(requests.begin(), requests.end(), std::back_inserter(list.children));
    return list.toXml();
}

} // namespace

struct RequestManager::Queue
{
    using Request = std::shared_ptr<ServerRequest>;
    struct Listed
    {
        Request request;
        // When a call first noticed the end, which may be long after the end itself. The ten
        // seconds count from here, so a result is not dropped before a poll had a chance to fetch
        // it.
        std::optional<Clock::time_point> endSeen = {};
    };

    Queue(ServerParts &server, const QString &user) : server(server), user(user) {}
    void add(const Request &request);
    size_t size() const;
    static void runNext(const std::shared_ptr<Queue> &queue);
    void dropExpired();

    // Must outlive even a request that is still running after the manager has stopped waiting for
    // it.
    ServerParts &server;
    const QString user;

    // Guards all below. It is never held while a request is carried out.
    std::mutex mutex;
    std::map<QString, Listed> listed;
    std::deque<Request> waiting;
    // True from the scheduling of the first task until `waiting` is empty, also between two tasks.
    // This keeps the requests of one queue from overlapping.
    bool isRunning = false;
    std::condition_variable stopped;
    Clock::time_point lastAnswer = Clock::now();
};

void RequestManager::Queue::add(const Request &request)
{
    listed[request->id()] = {request}; // An older request with this id is still carried out, but no longer listed.
    waiting.push_back(request);
}

// A waiting request whose id a newer one has taken is no longer listed, but still takes memory.
size_t RequestManager::Queue::size() const
{
    size_t listedCount = 0;
    for (const auto &[id, entry] : listed)
        listedCount += entry.request->size();
    size_t waitingCount = 0;
    for (const Request &request : waiting)
        waitingCount += request->size();
    // A waiting request is usually listed too, so a sum would count it twice. Ten single requests
    // with the same id give 1 listed and 10 waiting, and so 10.
    return std::max(listedCount, waitingCount);
}

// After each request it is somebody else's turn.
void RequestManager::Queue::runNext(const std::shared_ptr<Queue> &queue)
{
    // The task shares ownership of the queue, which thus survives the manager. Whoever calls this
    // has seen a waiting request under the lock, so front() is valid.
    requestThreads(!queue->user.isEmpty()).run(queue->user, [queue] {
        std::unique_lock lock(queue->mutex);
        // This copy keeps the request alive while it runs, even if a newer one has taken its id in
        // the list.
        const Request request = queue->waiting.front();
        queue->waiting.pop_front();
        lock.unlock();
        request->execute(queue->server);
        lock.lock();
        // This test and the reset of isRunning happen under one lock. A request added by
        // parseRequestList is therefore either seen here or finds isRunning false and starts a new
        // task.
        if (!queue->waiting.empty())
            return runNext(queue);
        queue->isRunning = false;
        queue->stopped.notify_all();
    });
}

void RequestManager::Queue::dropExpired()
{
    const auto now = Clock::now();
    for (auto &[id, entry] : listed)
        if (!entry.endSeen && entry.request->hasEnded())
            entry.endSeen = now;
    // An entry without a noted end counts as 0 seconds old and stays. One whose end was noted at
    // second 5 goes with the first call after second 15.
    std::erase_if(listed, [&](const auto &entry) { return now - entry.second.endSeen.value_or(now) > listedAfterEnd; });
}

RequestManager::RequestManager(ServerParts &server, const QString &remoteUser)
    : m_queue(std::make_shared<Queue>(server, remoteUser))
{
    // Makes the threads now, so that no request is lost when there are none to spare.
    (void)requestThreads(!remoteUser.isEmpty());
}

RequestManager::~RequestManager()
{
    // Aborting first lets a running group stop before its next member, which shortens the wait.
    abortRequests({});
    std::unique_lock lock(m_queue->mutex);
    // The wait releases the mutex, which the task needs to report its end. After a timeout the
    // task goes on with its own share of the queue.
    m_queue->stopped.wait_for(lock, timeForRunningRequest, [this] { return !m_queue->isRunning; });
}

QString RequestManager::parseRequestList(const QString &xml)
{
    const bool isRemote = !m_queue->user.isEmpty();
    if (isRemote && xml.size() > longestRemoteList)
        return formatSendResult(SendResult::Error, "The request list is too long");
    QString error;
    const auto list = XmlNode::parse(xml.toUtf8(), &error);
    if (!list)
        return formatSendResult(SendResult::Error, "Parse error: " + error);
    if (list->name != "RequestList")
        return formatSendResult(SendResult::Error, "The XML string does not represent request list");
    if (list->children.empty())
        return formatSendResult(SendResult::Error, "The XML string does not contain requests");

    std::vector<Queue::Request> requests;
    // Members count as well: a group of three uses up 4 of the 1000.
    size_t count = 0;
    for (const XmlNode &request : list->children)
        if (ServerRequest::isRequest(request))
            count += requests.emplace_back(std::make_shared<ServerRequest>(request, m_queue->user))->size();

    std::lock_guard lock(m_queue->mutex);
    // Done before the limit is checked, so that expired requests do not count towards it.
    m_queue->dropExpired();
    m_queue->lastAnswer = Clock::now();
    // The list is taken as a whole or not at all. With 990 in the queue, a list of 10 is accepted
    // and one of 11 refused.
    if (isRemote && m_queue->size() + count > mostRemoteRequests)
        return formatSendResult(SendResult::Error, "There are too many requests; wait for the earlier ones");
    for (const Queue::Request &request : requests)
        m_queue->add(request);
    // If no element of the list had a type, nothing is waiting, and the answer is still Success.
    if (!m_queue->isRunning && !m_queue->waiting.empty()) {
        m_queue->isRunning = true;
        Queue::runNext(m_queue);
    }
    return formatSendResult(SendResult::Success);
}

QString RequestManager::getStatusList(const QList<int> &ids) const
{
    const QSet<QString> wanted = idTexts(ids);
    // Collected under the lock but asked after it, because status may run work again, and that
    // must not block the queue.
    std::vector<Queue::Request> asked;
    {
        std::lock_guard lock(m_queue->mutex);
        m_queue->dropExpired();
        m_queue->lastAnswer = Clock::now();
        // The map is sorted by text, so the answer for "10" comes before the one for "9".
        for (const auto &[id, entry] : m_queue->listed)
            if (wanted.contains(id))
                asked.push_back(entry.request);
    }
    std::vector<XmlNode> answers;
    for (const auto &request : asked)
        answers.push_back(request->status());
    return answers.empty() ? QString() : versionedList(std::move(answers));
}

void RequestManager::abortRequests(const QList<int> &ids)
{
    const QSet<QString> wanted = idTexts(ids);
    std::lock_guard lock(m_queue->mutex);
    for (const auto &[id, entry] : m_queue->listed)
        if (wanted.isEmpty() || wanted.contains(id))
            entry.request->abort();
}

bool RequestManager::isIdle() const
{
    std::lock_guard lock(m_queue->mutex);
    // Only parseRequestList and getStatusList renew lastAnswer; an abort does not.
    return !m_queue->isRunning && Clock::now() - m_queue->lastAnswer > listedAfterEnd;
}
