/*
 * Keeps one pointer per thread to the running script. exchangeCurrent hands back the former one,
 * so that a caller can restore it after a nested script.
 */
#include "supportkit/environment/running_script.h"

#include <utility>

namespace {

thread_local RunningScript *scriptOfThisThread = nullptr;

} // namespace

RunningScript *RunningScript::current()
{
    return scriptOfThisThread;
}

RunningScript *RunningScript::exchangeCurrent(RunningScript *script)
{
    return std::exchange(scriptOfThisThread, script);
}

QString RunningScript::takeError()
{
    return scriptOfThisThread ? std::exchange(scriptOfThisThread->m_error, {}) : QString();
}
