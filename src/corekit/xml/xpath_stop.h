#pragma once

#include <stop_token>

namespace ZECore {

// While it lives, an XPath that its thread evaluates, or a document that it reads, breaks off, without a result, as soon as a
// stop is requested. Of several, the latest one counts.
class XPathStop
{
public:
    explicit XPathStop(std::stop_token stop);
    ~XPathStop();
    XPathStop(const XPathStop &) = delete;
    XPathStop &operator=(const XPathStop &) = delete;

    // Never requests a stop when the thread has no such object.
    static std::stop_token token();

private:
    const std::stop_token m_token;
    const XPathStop *const m_outer;
};

} // namespace ZECore
