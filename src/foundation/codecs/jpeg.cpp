/*
 * Decodes and encodes JPEG with libjpeg. The setup, row and finish calls run inside guarded, which
 * turns the library's error jump into a BadJPEG exception. For decoding, GetParams and Produce
 * both go through Start, which reads the whole source once, checks the claimed size and settles
 * the colours; Produce then gives one row a call. Encoding makes one Encoder, passes it all rows
 * and gives the whole file in a single call.
 */
#include "foundation/codecs/jpeg.h"

#include "foundation/errors/exception.h"
#include "foundation/errors/limits.h"

#include <cstdio>
#include <cstdlib>

#include <jerror.h>
#include <jpeglib.h>

#include <csetjmp>

// Derives from the library's struct, so that the handlers can cast codec->err back and reach these
// fields.
struct GJPEGErrors : jpeg_error_mgr
{
    std::jmp_buf back;
    bool isInputComplete = true;
};

namespace {

// libjpeg ends a failed call with a jump. Steps therefore call nothing but libjpeg and own nothing.
template<class Step>
void guarded(GJPEGErrors &errors, Step step)
{
    // The jump target is valid only until this function returns, so each group of calls needs its
    // own guarded. setjmp gives 0 at first and 1 after a jump.
    if (setjmp(errors.back) != 0)
        throw GSimpleException(GError::BadJPEG);
    step();
}

jpeg_error_mgr *prepare(GJPEGErrors &errors)
{
    // Fills in all handlers, so the replacements below have to come after it.
    jpeg_std_error(&errors);
    errors.error_exit = [](j_common_ptr codec) { std::longjmp(static_cast<GJPEGErrors *>(codec->err)->back, 1); };
    // Replaces the printing of messages. Of the warnings, only the one for data that ended too
    // early is kept.
    errors.emit_message = [](j_common_ptr codec, int) {
        if (codec->err->msg_code == JWRN_JPEG_EOF)
            static_cast<GJPEGErrors *>(codec->err)->isInputComplete = false;
    };
    return &errors;
}

bool isTransformed(int setting, int colors)
{
    // At -1, three colours are transformed and four are not; at 1, both are.
    return setting < 0 ? colors == 3 : setting > 0;
}

// Files without an Adobe marker do not say how their colours are meant, unless they call them R, G and B.
void chooseColors(jpeg_decompress_struct &codec, int setting)
{
    // Runs between reading the header and starting to decompress, when the library has made its
    // own guess and still accepts another. An Adobe marker keeps that guess, and so do the names
    // R, G and B unless the setting is 0 or more.
    const bool isNamedRGB = codec.jpeg_color_space == JCS_RGB;
    if (codec.saw_Adobe_marker || (setting < 0 && isNamedRGB))
        return;
    const bool transformed = isTransformed(setting, codec.num_components);
    // Unknown on both sides makes the library pass the samples through unchanged.
    codec.jpeg_color_space = codec.out_color_space = JCS_UNKNOWN;
    if (transformed && codec.num_components == 3) {
        codec.jpeg_color_space = JCS_YCbCr;
        codec.out_color_space = JCS_RGB;
    } else if (transformed && codec.num_components == 4) {
        codec.jpeg_color_space = JCS_YCCK;
        codec.out_color_space = JCS_CMYK;
    }
}

} // namespace

struct GDCTDecode::Imp
{
    explicit Imp(int transform) : colorTransform(transform) { codec.err = prepare(errors); }
    ~Imp() { jpeg_destroy_decompress(&codec); }
    void Start(GInStream &source);

    int colorTransform;
    GJPEGErrors errors;
    // Zeroed, so that destroying it frees nothing when Start has never run.
    jpeg_decompress_struct codec{};
    std::string data;
    bool started = false;
};

GDCTDecode::GDCTDecode(GSource source, int colorTransform)
    : GFilterStream(std::move(source)), imp_(std::make_unique<Imp>(colorTransform))
{
}

GDCTDecode::~GDCTDecode() = default;

void GDCTDecode::Restart()
{
    // Makes a new object, because codec points at the errors and data of its own Imp and cannot be
    // copied.
    imp_ = std::make_unique<Imp>(imp_->colorTransform);
}

void GDCTDecode::Imp::Start(GInStream &source)
{
    if (started)
        return;
    // Set before the work, so the source is read once even if a later step throws.
    started = true;
    // Kept as a member, because the library reads from these bytes until the last row.
    data = source.ReadAll(GLimits::Get().imageData);
    // An image that is stored in several passes needs twice its size. More data may take more.
    constexpr std::uint64_t memoryAlwaysAllowed = 300u << 20;
    constexpr std::uint64_t mostMemoryPerByte = 64;
    guarded(errors, [this] {
        jpeg_create_decompress(&codec);
        // Has to follow the creation, which sets up codec.mem, and precede the header.
        codec.mem->max_memory_to_use = static_cast<long>(memoryAlwaysAllowed + mostMemoryPerByte * data.size());
        jpeg_mem_src(&codec, reinterpret_cast<const unsigned char *>(data.data()), data.size());
        jpeg_read_header(&codec, TRUE);
    });
    // The library makes up what a cut file lacks, so a few bytes could claim any size. A block of 64 samples takes a bit or more.
    constexpr std::uint64_t alwaysAllowed = 1 << 24;
    // A byte has 8 bits, each good for a block of 64 samples. So 10000 bytes may claim 16777216 +
    // 5120000 = 21897216 samples, about 2700 by 2700 pixels in three colours.
    constexpr std::uint64_t mostSamplesPerByte = 8 * 64;
    const std::uint64_t samples = std::uint64_t(codec.image_width) * codec.image_height * codec.num_components;
    if (samples > std::min(GLimits::Get().imageData, alwaysAllowed + mostSamplesPerByte * data.size()))
        throw GSimpleException(GError::BadJPEG);
    chooseColors(codec, colorTransform);
    guarded(errors, [this] { jpeg_start_decompress(&codec); });
}

GJPEGParams GDCTDecode::GetParams()
{
    imp_->Start(*source_);
    // The colour transform is returned as it was asked for, not as the file settled it.
    return {static_cast<int>(imp_->codec.output_width), static_cast<int>(imp_->codec.output_height),
            imp_->codec.output_components, imp_->colorTransform};
}

bool GDCTDecode::IsInputComplete() const
{
    return imp_->errors.isInputComplete;
}

bool GDCTDecode::Produce(std::string &out)
{
    imp_->Start(*source_);
    jpeg_decompress_struct &codec = imp_->codec;
    if (codec.output_scanline >= codec.output_height)
        return false;
    const std::size_t filled = out.size();
    // Grows the string before the guarded call, since a step must not allocate, and before taking
    // the row's address, since growing may move the bytes.
    out.resize(filled + std::size_t(codec.output_width) * codec.output_components);
    auto *row = reinterpret_cast<JSAMPROW>(out.data() + filled);
    guarded(imp_->errors, [&codec, &row] { jpeg_read_scanlines(&codec, &row, 1); });
    return true;
}

namespace {

class Encoder
{
public:
    explicit Encoder(const GJPEGParams &params);
    ~Encoder()
    {
        // After a failure, only the library knows where the bytes are: it has moved them as they grew.
        if (codec_.dest)
            codec_.dest->term_destination(&codec_);
        // Comes after term_destination, because the destination itself lives in memory that this
        // call frees.
        jpeg_destroy_compress(&codec_);
        std::free(bytes_);
    }
    void Write(std::string &row);
    std::string_view Finish();

private:
    // Completes the object. So the destructor also frees it when the other constructor fails behind this one.
    Encoder() { codec_.err = prepare(errors_); }

    GJPEGErrors errors_;
    jpeg_compress_struct codec_{};
    unsigned char *bytes_ = nullptr;
    unsigned long size_ = 0;
};

Encoder::Encoder(const GJPEGParams &params) : Encoder()
{
    guarded(errors_, [this, &params] {
        jpeg_create_compress(&codec_);
        // With a null buffer and size 0, the library allocates the buffer with malloc, hence the
        // free in the destructor.
        jpeg_mem_dest(&codec_, &bytes_, &size_);
        codec_.image_width = params.columns;
        codec_.image_height = params.rows;
        codec_.input_components = params.colors;
        const bool transformed = isTransformed(params.colorTransform, params.colors);
        // An unknown space stores the colours as they are. RGB becomes YCbCr by the defaults, but
        // CMYK would stay CMYK, so YCCK is chosen after the defaults are set.
        codec_.in_color_space = JCS_UNKNOWN;
        if (transformed && params.colors == 3)
            codec_.in_color_space = JCS_RGB;
        if (transformed && params.colors == 4)
            codec_.in_color_space = JCS_CMYK;
        jpeg_set_defaults(&codec_);
        if (codec_.in_color_space == JCS_CMYK)
            jpeg_set_colorspace(&codec_, JCS_YCCK);
        jpeg_set_quality(&codec_, std::min(params.quality, GJPEGParams::highestQuality), TRUE);
        jpeg_start_compress(&codec_, TRUE);
    });
}

void Encoder::Write(std::string &row)
{
    auto *samples = reinterpret_cast<JSAMPROW>(row.data());
    guarded(errors_, [this, &samples] { jpeg_write_scanlines(&codec_, &samples, 1); });
}

// The view points into the encoder's buffer and has to be copied before the encoder is destroyed.
std::string_view Encoder::Finish()
{
    guarded(errors_, [this] { jpeg_finish_compress(&codec_); });
    return {reinterpret_cast<const char *>(bytes_), size_};
}

} // namespace

bool GDCTEncode::Produce(std::string &out)
{
    if (ended_)
        return false;
    Encoder encoder(params_);
    std::string row(std::size_t(params_.columns) * params_.colors, '\0');
    for (int i = 0; i < params_.rows; ++i) {
        // The header has already promised this number of rows, so a short one cannot be left out.
        if (source_->Read(row) < row.size())
            throw GSimpleException(GError::UnexpectedEnd);
        encoder.Write(row);
    }
    out += encoder.Finish();
    ended_ = true;
    return true;
}
