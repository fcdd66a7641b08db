/*
 * Decodes one JBIG2 image with jbig2dec, all in the first call of Produce. The shared segments are
 * parsed first in a context of their own, which becomes the globals of the page's context. That
 * one is fed the whole source, and the finished page is appended row by row. Both contexts take
 * their memory from one allocator, so it is declared before them and destroyed after them.
 */
#include "foundation/codecs/jbig2.h"

#include "foundation/errors/exception.h"
#include "foundation/errors/limits.h"

#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include <jbig2.h>
#include <malloc.h>

using Context = std::unique_ptr<Jbig2Ctx, decltype(&jbig2_ctx_free)>;
using Globals = std::unique_ptr<Jbig2GlobalCtx, decltype(&jbig2_global_ctx_free)>;

static void ignoreMessage(void *, const char *, Jbig2Severity, std::uint32_t) {}

static void feed(Jbig2Ctx *context, std::string_view data)
{
    // A context is null when the library could not create it.
    if (!context || jbig2_data_in(context, reinterpret_cast<const unsigned char *>(data.data()), data.size()) < 0)
        throw GSimpleException(GError::InvalidData);
}

namespace {
// The library allocates whatever sizes a file claims. All that one image takes is counted together.
class LimitedAllocator : public Jbig2Allocator
{
public:
    LimitedAllocator()
        : Jbig2Allocator{[](Jbig2Allocator *self, std::size_t size) { return Reallocate(self, nullptr, size); },
                         [](Jbig2Allocator *self, void *memory) { Free(self, memory); }, Reallocate}
    {
    }

private:
    static void *Reallocate(Jbig2Allocator *self, void *memory, std::size_t size)
    {
        // Enough for several bitmaps of the largest sheet at 600 dots per inch.
        constexpr std::size_t most = 256u << 20;
        std::size_t &used = static_cast<LimitedAllocator *>(self)->used_;
        // Usable sizes are counted, not requested ones, so Free can subtract the same amount
        // without storing it. The size of null is 0, so a new block is counted like one that grows
        // from nothing.
        const std::size_t others = used - ::malloc_usable_size(memory);
        if (size > most - others)
            return nullptr;
        void *const result = std::realloc(memory, size);
        // When realloc fails, the old block stays allocated, so the count must stay too.
        if (result)
            used = others + ::malloc_usable_size(result);
        return result;
    }
    static void Free(Jbig2Allocator *self, void *memory)
    {
        static_cast<LimitedAllocator *>(self)->used_ -= ::malloc_usable_size(memory);
        std::free(memory);
    }

    std::size_t used_ = 0;
};
} // namespace

static Jbig2Ctx *open(LimitedAllocator &allocator, Jbig2GlobalCtx *globals)
{
    // Embedded data are bare segments without the header of a JBIG2 file.
    return jbig2_ctx_new(&allocator, JBIG2_OPTIONS_EMBEDDED, globals, ignoreMessage, nullptr);
}

static Globals readGlobals(LimitedAllocator &allocator, std::string_view data)
{
    if (data.empty())
        return {nullptr, &jbig2_global_ctx_free};
    Context context(open(allocator, nullptr), &jbig2_ctx_free);
    feed(context.get(), data);
    // The global context takes over the parsed one. Without the release it would be freed twice.
    return {jbig2_make_global_ctx(context.release()), &jbig2_global_ctx_free};
}

static void appendRows(const Jbig2Image &image, std::string &out)
{
    // A width of 10 takes 2 bytes, while the stride may be longer, so each row is found by its
    // stride. JBIG2 has black as 1, hence the inversion.
    const std::size_t rowBytes = (std::size_t(image.width) + 7) / 8;
    out.reserve(out.size() + rowBytes * image.height);
    for (std::uint32_t y = 0; y < image.height; ++y)
        for (std::size_t i = 0; i < rowBytes; ++i)
            out.push_back(static_cast<char>(~image.data[std::size_t(y) * image.stride + i]));
}

bool GJBIG2Decode::Produce(std::string &out)
{
    if (ended_)
        return false;
    // Set before decoding, so that a call after a failure returns false.
    ended_ = true;
    LimitedAllocator allocator;
    const Globals globals = readGlobals(allocator, globals_.View());
    const Context context(open(allocator, globals.get()), &jbig2_ctx_free);
    feed(context.get(), source_->ReadAll(GLimits::Get().imageData));
    // Ends a page that lacks its own end segment, so that it can be taken out.
    jbig2_complete_page(context.get());
    Jbig2Image *const image = jbig2_page_out(context.get());
    if (!image)
        throw GSimpleException(GError::InvalidData);
    appendRows(*image, out);
    jbig2_release_page(context.get(), image);
    return true;
}
