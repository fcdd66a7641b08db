#pragma once

#include "preflight/library/api.h"
#include "preflight/protocol/engine.h"
#include "preflight/protocol/line_protocol.h"

#include <vector>

namespace preflight {

enum class Generation { Older = 4, Newer = 8 };

// The library "VelmoraLibraryAB" of one generation. Functions are named without their prefix "CVL_".
class CvlLibrary : public EngineLibrary
{
public:
    explicit CvlLibrary(Generation generation) : EngineLibrary("CVL_"), m_generation(generation) {}

    Generation generation() const { return m_generation; }

    // A block in the version that this generation knows.
    template<class Block>
    Block sized(Block block) const
    {
        if (m_generation == Generation::Older)
            block.size = Block::olderSize;
        return block;
    }

    // Calls the function, and throws the library's error when it fails.
    template<class... Arguments>
    void require(const char *function, Arguments... arguments)
    {
        check(call(function, arguments...));
    }

    // Throws CommandError with the library's text for the result, unless it is success.
    void check(cvl::Int result);

    // Does nothing once it has succeeded.
    void ensureInitialised();

private:
    const Generation m_generation;
    bool m_isInitialised = false;
};

// Memory into which the library writes a text.
class CvlTextBuffer
{
public:
    // The capacity does not include the closing zero, for which there is room too.
    explicit CvlTextBuffer(cvl::Int capacityBytes);
    Q_DISABLE_COPY(CvlTextBuffer)

    cvl::TextBuffer *block() { return &m_block; }
    QString text() const;

private:
    std::vector<char16_t> m_memory;
    cvl::TextBuffer m_block;
};

} // namespace preflight
