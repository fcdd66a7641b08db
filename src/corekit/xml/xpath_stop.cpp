/*
 * Keeps a per-thread stack of stop tokens, linked through the XPathStop objects themselves, so
 * they must be destroyed in reverse order of construction, on their own thread.
 */
#include "corekit/xml/xpath_stop.h"

#include <utility>

namespace ZECore {

static thread_local const XPathStop *latestXPathStop = nullptr;

XPathStop::XPathStop(std::stop_token stop) : m_token(std::move(stop)), m_outer(std::exchange(latestXPathStop, this)) {}

XPathStop::~XPathStop()
{
    latestXPathStop = m_outer;
}

std::stop_token XPathStop::token()
{
    return latestXPathStop ? latestXPathStop->m_token : std::stop_token();
}

} // namespace ZECore
