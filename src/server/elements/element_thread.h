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
    enum class Result { Done, Stopped, NotInitialized }; // Stopped: while it waited for its turn

    explicit ElementThread(std::shared_ptr<FlowElementInterface> element);
    ~ElementThread(); // a call that does not end is left behind
    Q_DISABLE_COPY(ElementThread)

    Result ask(const Call &call, const std::function<void()> &question);
    Result process(const Call &call, const std::function<void()> &work); // cleaned up and initialized before, where that is due
    void finalize(const Call &call);

    static ScriptPersistentState *state(); // of the element whose thread this is, or of a conversation; null in all others

private:
    struct Shared;
    void start();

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
