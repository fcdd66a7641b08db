/*
 * Hands work from any thread to one worker thread and makes the asker wait for it. ask() queues a
 * task and starts the worker if there is none; run() takes the tasks in order of arrival, and an
 * exception travels back to the asker. process() puts initialization and clean-up around the work,
 * with flags that only the worker touches. The queue lives in Shared, which the worker holds as
 * well, so a worker that the destructor leaves behind still has valid data.
 */
#include "server/elements/element_thread.h"

#include "corekit/problems/in_hand.h"
#include "scripthost/base_entries_manager.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/objects/environment.h"

#include <condition_variable>
#include <deque>
#include <exception>
#include <mutex>
#include <system_error>

namespace {

constexpr auto timeToEnd = std::chrono::seconds(10);

thread_local ScriptPersistentState *stateOfThisThread = nullptr;

} // namespace

struct ElementThread::Shared
{
    struct Task
    {
        std::function<void()> work;
        bool isStarted = false;
        bool isDone = false;
        // Rethrown in the thread that waits for the task.
        std::exception_ptr thrown;
    };

    std::mutex mutex;
    // Waiting with a stop token needs the _any variant. Askers, worker and destructor share it,
    // each with a condition of its own, hence notify_all.
    std::condition_variable_any changed;
    std::deque<std::shared_ptr<Task>> tasks;
    bool isEnding = false;
    bool hasEnded = false;

    // Only the element's thread uses the following members.
    const std::shared_ptr<FlowElementInterface> element;
    bool isInitialized = false;
    bool needsCleanUp = false;

    explicit Shared(std::shared_ptr<FlowElementInterface> element) : element(std::move(element)) {}

    void run()
    {
        // What a script keeps must be destroyed in the thread that made it.
        ScriptPersistentState state;
        stateOfThisThread = &state;
        std::unique_lock lock(mutex);
        while (true) {
            // A request to end doesn't drop what is queued: the loop breaks only once the queue is
            // empty.
            changed.wait(lock, [this] { return isEnding || !tasks.empty(); });
            if (tasks.empty())
                break;
            const auto task = tasks.front();
            tasks.pop_front();
            // This needs no notification: an asker looks at the flag when its stop token wakes it,
            // and is woken anyway when the task is done.
            task->isStarted = true;
            lock.unlock();
            try {
                task->work();
            } catch (...) {
                task->thrown = std::current_exception();
            }
            lock.lock();
            task->isDone = true;
            changed.notify_all();
        }
        lock.unlock();
        // Comes before hasEnded, so that the join in the destructor doesn't wait for the
        // destruction of script objects.
        state = {};
        lock.lock();
        hasEnded = true;
        changed.notify_all();
    }

    // The call after an aborted one runs cleanupAfterAbort, then initializeProcessing; the call
    // after a successful one runs neither, unless the state is lost. A failed initialization is
    // tried again with the next call.
    bool initialize(const Call &call)
    {
        Environment environment(call);
        if (stateOfThisThread->isLost())
            isInitialized = false;
        if (std::exchange(needsCleanUp, false))
            element->cleanupAfterAbort(environment);
        if (!isInitialized)
            isInitialized = element->initializeProcessing(environment);
        return isInitialized;
    }

    void finalize(const Call &call)
    {
        Environment environment(call);
        if (std::exchange(isInitialized, false))
            element->finalizeProcessing(environment);
    }
};

ElementThread::ElementThread(std::shared_ptr<FlowElementInterface> element)
    : m_shared(std::make_shared<Shared>(std::move(element)))
{
}

ElementThread::~ElementThread()
{
    if (!m_thread.joinable())
        return;
    bool hasEnded = false;
    {
        std::unique_lock lock(m_shared->mutex);
        m_shared->isEnding = true;
        m_shared->changed.notify_all();
        hasEnded = m_shared->changed.wait_for(lock, timeToEnd, [this] { return m_shared->hasEnded; });
    }
    if (hasEnded)
        m_thread.join();
    else
        m_thread.detach();
}

// False when the system has no thread to spare.
bool ElementThread::start()
{
    try {
        if (!m_thread.joinable())
            m_thread = std::thread([shared = m_shared] { shared->run(); });
    } catch (const std::system_error &) {
        return false;
    }
    return true;
}

ElementThread::Result ElementThread::ask(const Call &call, const std::function<void()> &question)
{
    const auto task = std::make_shared<Shared::Task>();
    task->work = ZECore::InHand::onOtherThread(question);
    std::unique_lock lock(m_shared->mutex);
    if (!start())
        return Result::Stopped;
    m_shared->tasks.push_back(task);
    m_shared->changed.notify_all();
    if (!m_shared->changed.wait(lock, call->stopToken(), [&] { return task->isStarted; })) {
        // The question may refer to variables of the asker, so it must not stay in the queue when
        // the asker returns.
        std::erase(m_shared->tasks, task);
        return Result::Stopped;
    }
    // Waits without the stop token: a task that has started may still use the asker's variables,
    // so even an aborted call is waited for.
    m_shared->changed.wait(lock, [&] { return task->isDone; });
    if (task->thrown)
        std::rethrow_exception(task->thrown);
    return Result::Done;
}

ElementThread::Result ElementThread::process(const Call &call, const std::function<void()> &work)
{
    bool isInitialized = false;
    const Result result = ask(call, [&, shared = m_shared.get()] {
        isInitialized = shared->initialize(call);
        if (isInitialized)
            work();
        if (call->isAborting()) {
            shared->needsCleanUp = true;
            shared->isInitialized = false;
        } else if (call->isRetried()) {
            shared->finalize(call);
        }
    });
    return result == Result::Done && !isInitialized ? Result::NotInitialized : result;
}

void ElementThread::finalize(const Call &call)
{
    // Without a thread nothing has been initialized, and none is started just to finalize.
    if (m_thread.joinable())
        ask(call, [&, shared = m_shared.get()] { shared->finalize(call); });
}

ScriptPersistentState *ElementThread::state()
{
    return stateOfThisThread;
}

ScriptConversation::ScriptConversation() : m_state(std::make_unique<ScriptPersistentState>())
{
    stateOfThisThread = m_state.get();
}

ScriptConversation::~ScriptConversation()
{
    // The pointer belongs to the current thread, so a conversation must end on the thread where it
    // began.
    stateOfThisThread = nullptr;
}
