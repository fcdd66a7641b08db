#include "foundation/codecs/jbig2.h"

#include "foundation/errors/exception.h"
#include "foundation/errors/limits.h"

#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include <jbig2.h>

using Context = std::unique_ptr<Jbig2Ctx, decltype(&jbig2_ctx_free)>;
using Globals = std::unique_ptr<Jbig2GlobalCtx, decltype(&jbig2_global_ctx_free)>;

static void ignoreMessage(void *, const char *, Jbig2Severity, std::uint32_t) {}

static void feed(Jbig2Ctx *context, std::string_view data)
{
    if (!context || jbig2_data_in(context, reinterpret_cast<const unsigned char *>(data.data()), data.size()) < 0)
        throw GSimpleException(GError::InvalidData);
}

// The library allocates whatever size a file claims. It holds several bitmaps, and each bit becomes a byte later.
static void *reallocateWithinLimit(Jbig2Allocator *, void *memory, std::size_t size)
{
    return size > GLimits::Get().imageData / 32 ? nullptr : std::realloc(memory, size);
}

static Jbig2Ctx *open(Jbig2GlobalCtx *globals)
{
    static Jbig2Allocator allocator{
        [](Jbig2Allocator *self, std::size_t size) { return reallocateWithinLimit(self, nullptr, size); },
        [](Jbig2Allocator *, void *memory) { std::free(memory); }, reallocateWithinLimit};
    return jbig2_ctx_new(&allocator, JBIG2_OPTIONS_EMBEDDED, globals, ignoreMessage, nullptr);
}

static Globals readGlobals(std::string_view data)
{
    if (data.empty())
        return {nullptr, &jbig2_global_ctx_free};
    Context context(open(nullptr), &jbig2_ctx_free);
    feed(context.get(), data);
    return {jbig2_make_global_ctx(context.release()), &jbig2_global_ctx_free};
}

static void appendRows(const Jbig2Image &image, std::string &out)
{
    const std::size_t rowBytes = (std::size_t(image.width) + 7) / 8;
    for (std::uint32_t y = 0; y < image.height; ++y)
        for (std::size_t i = 0; i < rowBytes; ++i)
            out.push_back(static_cast<char>(~image.data[std::size_t(y) * image.stride + i]));
}

bool GJBIG2Decode::Produce(std::string &out)
{
    if (ended_)
        return false;
    ended_ = true;
    const Globals globals = readGlobals(globals_.View());
    const Context context(open(globals.get()), &jbig2_ctx_free);
    feed(context.get(), source_->ReadAll(GLimits::Get().imageData));
    jbig2_complete_page(context.get());
    Jbig2Image *const image = jbig2_page_out(context.get());
    if (!image)
        throw GSimpleException(GError::InvalidData);
    appendRows(*image, out);
    jbig2_release_page(context.get(), image);
    return true;
}
