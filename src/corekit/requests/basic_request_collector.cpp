/*
 * Batches travel from the creating thread to a worker thread as XML and ids, and results come back
 * as queued calls. addRequests keeps the request objects in m_batches and queues a Sent under the
 * same number. The worker takes one Sent at a time, sends it and polls until no id is open. It
 * posts each status list to takeStatus and the end to finish, which find the batch by its number.
 * Both threads use m_waiting and m_abort, so m_mutex guards them; m_batches needs no lock.
 */
#include "corekit/requests/basic_request_collector.h"

#include <QHash>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// The pause doubles from firstPoll up to this limit: 50, 100, 200, 400, then 500 ms.
constexpr auto pollEvery = std::chrono::milliseconds(500);
constexpr auto firstPoll = std::chrono::milliseconds(50);

bool isRunning(const XmlNode &request)
{
    const XmlNode *status = request.child(u"Status"_s);
    const int state = status ? status->attribute(u"State"_s).toInt() : int(RequestState::Failed);
    return state == int(RequestState::Accepted) || state == int(RequestState::Running);
}

// The pointers lead into list.children, so the list must outlive the result and stay unchanged. Of
// two requests with the same id, the later one wins.
QHash<int, const XmlNode *> requestsById(const XmlNode &list)
{
    QHash<int, const XmlNode *> requests;
    for (const XmlNode &request : list.children)
        if (request.name == u"Request")
            requests.insert(request.attribute(u"Id"_s).toInt(), &request);
    return requests;
}

} // namespace

BasicRequestCollector::BasicRequestCollector()
{
    // The thread starts before the subclass is constructed. It calls no virtual function until a
    // batch is waiting.
    m_thread = std::jthread([this](std::stop_token stop) { work(stop); });
}

BasicRequestCollector::~BasicRequestCollector()
{
    shutDown();
}

void BasicRequestCollector::shutDown()
{
    if (!m_thread.joinable())
        return;
    // The stop request wakes both waits of the worker, but join still waits for a server call that
    // is under way. Messages that are already queued then find no batch and do nothing.
    m_thread.request_stop();
    m_thread.join();
    m_batches.clear();
}

void BasicRequestCollector::addRequests(Batch requests)
{
    if (requests.empty())
        return;
    XmlNode list{u"RequestList"_s};
    Sent sent{.number = ++m_lastBatch, .showsProgress = showsProgress(requests)};
    for (const auto &request : requests) {
        // XML and ids are taken here, so the worker never touches a request object.
        list.children.push_back(request->toXml());
        sent.ids << request->getId();
    }
    sent.list = std::move(list);
    if (sent.showsProgress)
        showProgress();
    m_batches.emplace(sent.number, std::move(requests));
    {
        const std::lock_guard lock(m_mutex);
        m_waiting.push_back(std::move(sent));
    }
    m_changed.notify_all();
}

void BasicRequestCollector::abortRequest()
{
    {
        const std::lock_guard lock(m_mutex);
        m_abort = true;
        // The running batch has already left m_waiting, so only m_abort reaches it. A removed
        // batch still needs finish, which ends its requests as failed; it is queued and so runs
        // after the lock is released.
        std::erase_if(m_waiting, [this](const Sent &sent) {
            if (sent.showsProgress)
                post([this, number = sent.number] { finish(number); });
            return sent.showsProgress;
        });
    }
    m_changed.notify_all();
}

void BasicRequestCollector::work(std::stop_token stop)
{
    while (!stop.stop_requested()) {
        Sent sent;
        {
            std::unique_lock lock(m_mutex);
            if (!m_changed.wait(lock, stop, [this] { return !m_waiting.empty(); }))
                return;
            sent = std::move(m_waiting.front());
            m_waiting.pop_front();
            // An abort from before this point was meant for an earlier batch. Clearing it under
            // the lock that covers the removal keeps it from hitting this one.
            m_abort = false;
        }
        follow(sent, stop);
    }
}

void BasicRequestCollector::follow(const Sent &sent, std::stop_token stop)
{
    QString answer;
    const bool accepted = sendRequestXml(QString::fromUtf8(sent.list.toXml(0)), answer) && !answer.contains(u"<Error>"_s);
    // With no ids the loop is skipped, and finish fails the whole batch.
    QList<int> open = accepted ? sent.ids : QList<int>();

    // One unanswered poll is retried: Cancel interrupts a call, while the server goes on working.
    bool wasSilent = false;
    for (auto pause = firstPoll; !open.isEmpty(); pause = std::min(2 * pause, pollEvery)) {
        bool aborting = false;
        {
            std::unique_lock lock(m_mutex);
            m_changed.wait_for(lock, stop, pause, [this] { return m_abort; });
            aborting = std::exchange(m_abort, false);
        }
        // No finish is needed here, as shutDown drops the batches itself.
        if (stop.stop_requested())
            return;
        // After a successful abort, polling goes on until the server reports the requests as
        // ended.
        if (aborting && !abortRequests(open, answer))
            break;
        const auto list = checkRequestsStatus(open, answer) ? XmlNode::parse(answer.toUtf8()) : std::nullopt;
        if (!list) {
            if (std::exchange(wasSilent, true))
                break;
            continue;
        }
        wasSilent = false;
        // The list is copied because the call runs later on the other thread. Queued calls keep
        // their order, so the last status arrives before finish.
        post([this, number = sent.number, list = *list] { takeStatus(number, list); });
        const QHash<int, const XmlNode *> answers = requestsById(*list);
        open.removeIf([&](int id) {
            const XmlNode *request = answers.value(id);
            return !request || !isRunning(*request); // what the server no longer knows has failed
        });
    }
    post([this, number = sent.number] { finish(number); });
}

void BasicRequestCollector::post(std::function<void()> message)
{
    QMetaObject::invokeMethod(this, std::move(message), Qt::QueuedConnection);
}

bool BasicRequestCollector::showsProgress(const Batch &batch)
{
    return std::any_of(batch.begin(), batch.end(), [](const auto &request) {
        const RequestType type = request->getType();
        // This relies on the order of RequestType: a type inserted between these two shows
        // progress as well.
        return type == RequestType::Group || (type >= RequestType::ValidateFlow && type <= RequestType::ImportFlow);
    });
}

void BasicRequestCollector::takeStatus(int number, const XmlNode &list)
{
    const auto batch = m_batches.find(number);
    if (batch == m_batches.end())
        return;
    const QHash<int, const XmlNode *> answers = requestsById(list);
    const bool isShown = showsProgress(batch->second);
    for (const auto &request : batch->second) {
        const XmlNode *answer = answers.value(request->getId());
        // Skipping completed requests keeps a later list from delivering an answer twice.
        if (!answer || request->isComplete())
            continue;
        request->readStatus(*answer);
        if (isShown)
            showRequestProgress(*request, request->getStatus(), request->isComplete());
        if (request->isComplete())
            request->takeAnswer(*answer);
    }
}

// A request of the batch that has no answer by now has failed.
void BasicRequestCollector::finish(int number)
{
    const auto found = m_batches.find(number);
    if (found == m_batches.end())
        return;
    const Batch batch = std::move(found->second);
    // The batch must be gone before the search below, which asks whether another one still needs
    // the progress display.
    m_batches.erase(found);
    for (const auto &request : batch) {
        if (request->isComplete())
            continue;
        request->end(RequestState::Failed);
        request->takeAnswer(XmlNode{u"Request"_s});
    }
    const bool more =
        std::any_of(m_batches.begin(), m_batches.end(), [](const auto &entry) { return showsProgress(entry.second); });
    if (showsProgress(batch) && !more)
        hideProgress();
}

} // namespace ZECore
