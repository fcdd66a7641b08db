#pragma once

#include <clocale>

namespace platform {

// Qt's application object chooses the user's locale for the C library, and with it, in half of the world, a decimal comma.
// Libraries such as libxml2 then write and read numbers so, also in the results of XPath and XSLT. Call this right after making
// that object.
inline void keepDecimalPoint()
{
    std::setlocale(LC_NUMERIC, "C");
}

} // namespace platform
