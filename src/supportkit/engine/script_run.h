#pragma once

#include "corekit/xml/xpath_stop.h"
#include "supportkit/engine/script_engine.h"

#include <functional>
#include <stop_token>

inline constexpr QLatin1StringView scriptNeedsTooMuchMemory{"The script was stopped because it needs too much memory"};

// While it lives, a script runs in this thread: it is the running one, ends when its call has to stop, and when it makes the
// process grow beyond what one script may have.
class ScriptEngine::Run
{
public:
    explicit Run(ScriptEngine &engine);
    ~Run();
    Q_DISABLE_COPY(Run)

private:
    RunningScript *const m_outer;
    const std::stop_callback<std::function<void()>> m_stopped;
    const ZECore::XPathStop m_xpathStop;
    const std::shared_ptr<void> m_memoryWatch;
};
