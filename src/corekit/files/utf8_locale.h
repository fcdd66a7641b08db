#pragma once

#include <locale.h>

namespace ZECore {

// Gives the calling thread a UTF-8 locale while it exists. libarchive converts names to and from the character set of the locale,
// and fails on all but ASCII when the process has none, as in many services.
class Utf8Locale
{
public:
    Utf8Locale()
    {
        static const locale_t utf8 = ::newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
        m_previous = ::uselocale(utf8);
    }
    ~Utf8Locale() { ::uselocale(m_previous); }
    Utf8Locale(const Utf8Locale &) = delete;
    Utf8Locale &operator=(const Utf8Locale &) = delete;

private:
    locale_t m_previous = nullptr;
};

} // namespace ZECore
