#include "server/requests/request_manager.h"

#include "server/requests/request.h"

#include <QThreadPool>

#include <condition_variable>
#include <deque>
#include <map>

using namespace ZECore;
using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

namespace {

constexpr auto listedAfterEnd = 10s;

// Shared by the designer and all remote clients.
QThreadPool &requestThreads()
{
    static QThreadPool *const pool = [] { // never dies: at the end of the program a request may still hang in foreign code
        auto *threads = new QThreadPool;
        threads->setMaxThreadCount(8);
        return threads;
    }();
    return *pool;
}

QString versionedList(std::vector<XmlNode> requests)
{
    XmlNode list{.name = "StatusList"};
    list.add("Header")
        .add("TidewellVersion")
        .setAttribute("Version", "9")
        .setAttribute("ReleaseTypeNum", "1")
        .setAttribute("UpdateNum", "0")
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
        std::optional<Clock::time_point> endSeen = {};
    };

    explicit Queue(ServerParts &server) : server(server) {}
    void add(const Request &);
    void run();
    void forgetOldOnes();

    ServerParts &server;
    std::mutex mutex; // for all below; never held while a request is asked or carried out
    std::map<int, Listed> listed;
    std::deque<Request> waiting;
    bool isRunning = false;
    std::condition_variable stopped;
    Clock::time_point lastAnswer = Clock::now();
};

void RequestManager::Queue::add(const Request &request)
{
    listed[request->id()] = {request}; // an older request with this id ends unseen
    waiting.push_back(request);
}

void RequestManager::Queue::run()
{
    std::unique_lock lock(mutex);
    while (!waiting.empty()) {
        const Request request = waiting.front();
        waiting.pop_front();
        lock.unlock();
        request->execute(server);
        lock.lock();
    }
    isRunning = false;
    stopped.notify_all();
}

void RequestManager::Queue::forgetOldOnes()
{
    const auto now = Clock::now();
    for (auto &[id, one] : listed)
        if (!one.endSeen && one.request->hasEnded())
            one.endSeen = now;
    std::erase_if(listed, [&](const auto &entry) { return now - entry.second.endSeen.value_or(now) > listedAfterEnd; });
}

RequestManager::RequestManager(ServerParts &server, const QString &remoteUser)
    : queue_(std::make_shared<Queue>(server)), remoteUser_(remoteUser)
{
}

RequestManager::~RequestManager()
{
    abortRequests({});
    std::unique_lock lock(queue_->mutex);
    queue_->stopped.wait_for(lock, 10s, [this] { return !queue_->isRunning; });
}

QString RequestManager::parseRequestList(const QString &xml)
{
    QString error;
    const auto list = XmlNode::parse(xml.toUtf8(), &error);
    if (!list)
        return formatSendResult(SendResult::Error, "Parse error: " + error);
    if (list->name != "RequestList")
        return formatSendResult(SendResult::Error, "The XML string does not represent request list");
    if (list->children.empty())
        return formatSendResult(SendResult::Error, "The XML string does not contain requests");

    std::lock_guard lock(queue_->mutex);
    queue_->forgetOldOnes();
    for (const XmlNode &request : list->children)
        if (request.name == "Request" && !request.attribute("Type").isEmpty())
            queue_->add(std::make_shared<ServerRequest>(request, remoteUser_));
    if (!queue_->isRunning && !queue_->waiting.empty()) {
        queue_->isRunning = true;
        requestThreads().start([queue = queue_] { queue->run(); });
    }
    return formatSendResult(SendResult::Success);
}

QString RequestManager::getStatusList(const QList<int> &ids) const
{
    std::vector<Queue::Request> asked;
    {
        std::lock_guard lock(queue_->mutex);
        queue_->forgetOldOnes();
        queue_->lastAnswer = Clock::now();
        for (const auto &[id, entry] : queue_->listed)
            if (ids.contains(id))
                asked.push_back(entry.request);
    }
    std::vector<XmlNode> answers;
    for (const auto &request : asked)
        answers.push_back(request->status());
    return answers.empty() ? QString() : versionedList(std::move(answers));
}

void RequestManager::abortRequests(const QList<int> &ids)
{
    std::lock_guard lock(queue_->mutex);
    for (const auto &[id, entry] : queue_->listed)
        if (ids.isEmpty() || ids.contains(id))
            entry.request->abort();
}

bool RequestManager::isIdle() const
{
    std::lock_guard lock(queue_->mutex);
    return !queue_->isRunning && Clock::now() - queue_->lastAnswer > listedAfterEnd;
}
