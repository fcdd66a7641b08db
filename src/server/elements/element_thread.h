#pragma once

#include "supportkit/element/flow_element_interface.h"

#include <functional>
#include <memory>
#include <thread>

class BaseFrameworkEnvironment;
struct ScriptPersistentState;

// All calls of a persistent element, one after the other, on one thread that starts with the first call. Script objects for a
// call are made in it. Any thread may ask.
class ElementThread
{
public:
    using Call = std::shared_ptr<BaseFrameworkEnvironment>;

    // Stopped means that the call was aborted while it waited for its turn, or that the system has no thread for the element. Its
    // job is tried again.
    enum class Result { Done, Stopped, NotInitialized };

    explicit ElementThread(std::shared_ptr<FlowElementInterface> element);

    // Waits a while for a running call, then leaves the thread behind.
    ~ElementThread();

    Q_DISABLE_COPY(ElementThread)

    Result ask(const Call &call, const std::function<void()> &question);

    // Runs the work after cleanupAfterAbort and initializeProcessing, where these are due.
    Result process(const Call &call, const std::function<void()> &work);

    void finalize(const Call &call);

    // The state of the element or conversation that runs on this thread; null on all other threads.
    static ScriptPersistentState *state();

private:
    struct Shared;
    bool start();

    const std::shared_ptr<Shared> m_shared;
    std::thread m_thread;
};

// While it lives, the calls that this thread makes go to one run of a script: making an engine takes longer than most answers.
class ScriptConversation
{
public:
    ScriptConversation();
    ~ScriptConversation();
    Q_DISABLE_COPY(ScriptConversation)

private:
    const std::unique_ptr<ScriptPersistentState> m_state;
};
