#include "preflight/library/cvl_library.h"

#include <iostream>

using namespace Qt::StringLiterals;

namespace preflight {

static void assertionCallback(const char *text, cvl::Int number, const char *detail)
{
    std::cout << "CorvaneAssert: " << QByteArray(text).simplified().constData() << "\n\t" << number << ": "
              << QByteArray(detail).simplified().constData() << std::endl;
}

void CvlLibrary::check(cvl::Int result)
{
    if (result == cvl::Success)
        return;
    cvl::GetErrorString error{.code = result};
    const bool hasText = call("GetErrorString", &error) == cvl::Success && error.text;
    throw CommandError{result, hasText ? QString::fromUtf8(error.text) : u"unknown Corvane Library Error"_s};
}

void CvlLibrary::ensureInitialised()
{
    if (m_isInitialised)
        return;
    const cvl::Initialize block{.onAssertion = assertionCallback};
    require("Initialize", &block);
    require("FontAddDefaultSystemFontFolders");
    m_isInitialised = true;
}

CvlTextBuffer::CvlTextBuffer(cvl::Int capacityBytes)
    : m_memory(size_t(capacityBytes) / sizeof(char16_t) + 1), m_block{.buffer = m_memory.data(), .bytes = capacityBytes}
{
}

// For a text that did not fit, the library may report more than the buffer holds.
QString CvlTextBuffer::text() const
{
    const size_t length = std::min(size_t(std::max(m_block.bytes, 0)) / sizeof(char16_t), m_memory.size() - 1);
    return QStringView(m_memory.data(), qsizetype(length)).toString();
}

} // namespace preflight
