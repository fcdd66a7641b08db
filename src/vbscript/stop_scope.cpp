/*
 * Keeps, per thread, a pointer to the innermost living scope's token, which stopIfRequested polls;
 * scopes nest, and must end in reverse order.
 */
#include "vbscript/stop_scope.h"

#include <utility>

namespace vbs {

namespace {

thread_local const std::stop_token *tokenOfThisThread = nullptr;

} // namespace

StopScope::StopScope(std::stop_token token) : m_token(std::move(token)), m_outer(std::exchange(tokenOfThisThread, &m_token)) {}

StopScope::~StopScope()
{
    tokenOfThisThread = m_outer;
}

void stopIfRequested()
{
    if (tokenOfThisThread && tokenOfThisThread->stop_requested())
        throw Interrupted();
}

} // namespace vbs
