/*
 * Runs zlib's inflate and deflate over the blocks of a source, and over whole buffers. Each
 * Produce calls zlib at most once, through appendStep, and takes a new block only when the last
 * one is used up, because zlib reads straight from its memory. The zlib state and the flags that
 * mark the end live in an Imp; Restart resets both without allocating anew. IsIntactFlate and
 * Deflate need no source and set up zlib for themselves.
 */
#include "foundation/filters/flate.h"

#include "foundation/errors/exception.h"

#include <zlib.h>

#include <algorithm>
#include <climits>

static constexpr std::size_t kFlatePiece = 64 * 1024;
static constexpr int kFlateLevel = 6;

// zlib counts in 32 bits, so longer data are handed over in pieces.
static void give(z_stream &stream, std::string_view &bytes)
{
    const std::size_t count = std::min<std::size_t>(bytes.size(), UINT_MAX);
    stream.next_in = reinterpret_cast<Bytef *>(const_cast<char *>(bytes.data()));
    stream.avail_in = static_cast<uInt>(count);
    bytes.remove_prefix(count);
}

// Calls zlib once with room for `room` bytes more at the end of out.
template<class Step>
static int appendStep(z_stream &stream, std::string &out, std::size_t room, Step step)
{
    const std::size_t filled = out.size();
    // The pointer is taken after this resize, which may move the string. What zlib leaves unused
    // is cut off: with 100 bytes present and 65000 of 65536 unused, 636 remain.
    out.resize(filled + std::min<std::size_t>(room, UINT_MAX));
    stream.next_out = reinterpret_cast<Bytef *>(out.data() + filled);
    stream.avail_out = static_cast<uInt>(out.size() - filled);
    const int result = step(&stream);
    out.resize(out.size() - stream.avail_out);
    return result;
}

struct GFlateDecode::Imp
{
    // zlib's own state points back to this struct, so it must keep its address. The braces zero
    // the allocator fields, which makes zlib use its default allocator.
    z_stream stream{};
    bool ended = false;
    bool hasData = false;

    Imp()
    {
        if (inflateInit(&stream) != Z_OK)
            throw GSimpleException(GError::BadCompressedData);
    }
    ~Imp() { inflateEnd(&stream); }
};

GFlateDecode::GFlateDecode(GSource source) : GFilterStream(std::move(source)), imp_(std::make_unique<Imp>()) {}

// Defined where Imp is complete, as unique_ptr needs in order to delete it.
GFlateDecode::~GFlateDecode() = default;

bool GFlateDecode::Produce(std::string &out)
{
    if (imp_->ended)
        return false;
    std::string_view block = imp_->stream.avail_in == 0 ? NextBlock() : std::string_view();
    if (!block.empty())
        give(imp_->stream, block);
    // Even after the last byte of input, zlib may have much output left.
    const bool isLast = imp_->stream.avail_in == 0;
    const int result = appendStep(imp_->stream, out, kFlatePiece, [](z_stream *stream) { return inflate(stream, Z_SYNC_FLUSH); });
    imp_->hasData = imp_->hasData || !out.empty();
    // Z_BUF_ERROR means that no progress was possible. Once the input is exhausted, that is the
    // end of a stream cut short. Z_OK goes on even then.
    imp_->ended = result != Z_OK && (result != Z_BUF_ERROR || isLast);
    // Empty or cut-off data end without an exception, even if nothing came out. Other errors throw
    // only if no byte was decoded, this call included, which is why hasData is set first.
    if (imp_->ended && result != Z_STREAM_END && result != Z_BUF_ERROR && !imp_->hasData)
        throw GSimpleException(GError::BadCompressedData);
    return !imp_->ended;
}

void GFlateDecode::Restart()
{
    imp_->ended = imp_->hasData = false;
    // Input left from before the restart must not reach the fresh state.
    imp_->stream.avail_in = 0;
    inflateReset(&imp_->stream);
}

bool IsIntactFlate(std::string_view data)
{
    z_stream stream{};
    if (inflateInit(&stream) != Z_OK)
        throw GSimpleException(GError::BadCompressedData);
    int result = Z_OK;
    // The output of each step is thrown away. Z_STREAM_END comes only after the checksum has
    // matched; if the data run out earlier, inflate returns Z_BUF_ERROR and the loop ends.
    for (std::string out; result == Z_OK; out.clear()) {
        if (stream.avail_in == 0)
            give(stream, data);
        result = appendStep(stream, out, kFlatePiece, [](z_stream *step) { return inflate(step, Z_NO_FLUSH); });
    }
    inflateEnd(&stream);
    return result == Z_STREAM_END;
}

struct GFlateEncode::Imp
{
    z_stream stream{};
    bool ended = false;
    bool started = false;

    Imp()
    {
        if (deflateInit(&stream, kFlateLevel) != Z_OK)
            throw GSimpleException(GError::BadCompressedData);
    }
    ~Imp() { deflateEnd(&stream); }
};

GFlateEncode::GFlateEncode(GSource source) : GFilterStream(std::move(source)), imp_(std::make_unique<Imp>()) {}

GFlateEncode::~GFlateEncode() = default;

bool GFlateEncode::Produce(std::string &out)
{
    if (imp_->ended)
        return false;
    bool last = false;
    if (imp_->stream.avail_in == 0) {
        std::string_view block = NextBlock();
        last = block.empty();
        // Leaves before deflate is called, which would write a header and a checksum even for no
        // data.
        if (last && !imp_->started)
            return false;
        imp_->started = true;
        give(imp_->stream, block);
    }
    // If the rest does not fit into one piece, the next call has to get an empty block again and
    // repeat Z_FINISH, as zlib demands until Z_STREAM_END.
    const int flush = last ? Z_FINISH : Z_NO_FLUSH;
    const int result = appendStep(imp_->stream, out, kFlatePiece, [flush](z_stream *stream) { return deflate(stream, flush); });
    imp_->ended = result == Z_STREAM_END;
    if (result != Z_OK && result != Z_STREAM_END && result != Z_BUF_ERROR)
        throw GSimpleException(GError::BadCompressedData);
    return !imp_->ended;
}

void GFlateEncode::Restart()
{
    imp_->ended = imp_->started = false;
    imp_->stream.avail_in = 0;
    deflateReset(&imp_->stream);
}

std::string Deflate(std::string_view data)
{
    if (data.empty())
        return {};
    // The most that compress2 can need. The call then sets size to the true length.
    uLongf size = compressBound(data.size());
    std::string out(size, '\0');
    if (compress2(reinterpret_cast<Bytef *>(out.data()), &size, reinterpret_cast<const Bytef *>(data.data()), data.size(),
                  kFlateLevel) != Z_OK)
        throw GSimpleException(GError::BadCompressedData);
    out.resize(size);
    return out;
}
