#pragma once

#include <clocale>
#include <cstdlib>
#include <langinfo.h>
#include <string_view>

namespace platform {

// Qt changes a locale without UTF-8, and tells about it at length in each program. Call this before making its application
// object. The programs that we start inherit the choice.
inline void chooseUtf8()
{
    std::setlocale(LC_CTYPE, "");
    if (std::string_view(::nl_langinfo(CODESET)) != "UTF-8")
        ::setenv(std::getenv("LC_ALL") ? "LC_ALL" : "LC_CTYPE", "C.UTF-8", 1);
}

// Qt's application object chooses the user's locale for the C library, and with it, in half of the world, a decimal comma.
// Libraries such as libxml2 then write and read numbers so, also in the results of XPath and XSLT. Call this right after making
// that object.
inline void keepDecimalPoint()
{
    std::setlocale(LC_NUMERIC, "C");
}

} // namespace platform
