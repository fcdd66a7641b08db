/*
 * Translates between a GJPXHeader and the boxes that stand around a JPEG 2000 codestream. For
 * writing, MakeJPXFileHeader joins the results of small builders, some of which return an empty
 * string when the header has nothing for their box. For reading, forEachBox walks a run of boxes
 * and hands views of them to a callback, first for the whole file and then for the inside of jp2h.
 * Size and colour space are written here but not read back.
 */
#include "foundation/codecs/jpeg2000_boxes.h"

#include "foundation/errors/exception.h"
#include "foundation/streams/bits.h"

#include <functional>

// ---- Writing

static std::string toBigEndian(std::uint32_t value)
{
    std::string bytes;
    GBitWriter(bytes).Write(value, 32);
    return bytes;
}

// A box is its length, its type and its body.
static std::string makeBox(std::string_view type, std::string_view body)
{
    // The stated length includes these eight bytes, so a body of 3 bytes gives 11.
    constexpr std::uint32_t headBytes = 8;
    return toBigEndian(headBytes + static_cast<std::uint32_t>(body.size())) + std::string(type) + std::string(body);
}

// Lists what a reader must know: codestreams of part 1, one of them, without animation or layers.
static std::string makeRequirements()
{
    // For each feature its number, and its bit in the masks.
    constexpr std::pair<int, int> features[] = {{1, 0x80}, {5, 0x40}, {12, 0x20}, {18, 0x10}, {44, 0x08}};
    constexpr int maskBytes = 1;
    // This is the union of the bits above, so a new feature must add its bit here too. One mask
    // byte has room for three more.
    constexpr int allFeatures = 0xF8;
    std::string body;
    GBitWriter writer(body);
    writer.Write(maskBytes, 8);
    // The masks of what is needed to understand the file and to display it.
    writer.Write(allFeatures, 8);
    writer.Write(allFeatures, 8);
    writer.Write(std::size(features), 16);
    for (const auto &[number, mask] : features) {
        writer.Write(number, 16);
        writer.Write(mask, 8);
    }
    // There are no features of vendors.
    writer.Write(0, 16);
    return makeBox("rreq", body);
}

static std::string makeSizeBox(const GJPXHeader &header)
{
    constexpr int waveletCompression = 7;
    // The box wants the height before the width.
    std::string body = toBigEndian(header.height) + toBigEndian(header.width);
    GBitWriter writer(body);
    writer.Write(header.components, 16);
    // The depth is stored less one: 8 bits are written as 7.
    writer.Write(header.bitsPerComponent - 1, 8);
    writer.Write(waveletCompression, 8);
    // The colour space is known, and nobody's rights are stated.
    writer.Write(0, 16);
    return makeBox("ihdr", body);
}

static std::string makeColorBox(const GJPXHeader &header)
{
    // The method, a precedence of 0 and an exact approximation. Readers pass over profiles of the third method.
    constexpr std::string_view byNumber("\1\0\1", 3);
    // The length is given because a view of the bare literal would end at its zero byte.
    constexpr std::string_view byProfile("\2\0\1", 3);
    // Unstated is -1 and FromProfile is 0, so only numbered spaces pass. SRGB gives a body of 3 +
    // 4 bytes and a box of 15.
    if (header.colorSpace > GJPXColorSpace::FromProfile)
        return makeBox("colr", std::string(byNumber) + toBigEndian(header.colorSpace));
    if (header.colorSpace == GJPXColorSpace::FromProfile && !header.iccProfile.empty())
        return makeBox("colr", std::string(byProfile) + header.iccProfile);
    return {};
}

static std::string makePaletteBox(const GJPXHeader &header)
{
    const GJPXPalette &palette = header.palette;
    // This also keeps a column count of zero out of the division below.
    if (palette.columns <= 0 || palette.entries.empty())
        return {};
    std::string body;
    GBitWriter writer(body);
    // The entries are a flat run of bytes: 768 bytes in 3 columns are 256 colours.
    writer.Write(static_cast<std::uint32_t>(palette.entries.size()) / palette.columns, 16);
    writer.Write(palette.columns, 8);
    for (int column = 0; column < palette.columns; ++column)
        writer.Write(header.bitsPerComponent - 1, 8);
    return makeBox("pclr", body + palette.entries);
}

static std::string makeMappingBox(const GJPXHeader &header)
{
    std::string body;
    GBitWriter writer(body);
    for (const GJPXMapping &mapping : header.mappings) {
        writer.Write(mapping.component, 16);
        writer.Write(mapping.usesPalette, 8);
        writer.Write(mapping.column, 8);
    }
    // Each mapping takes four bytes, so an empty body means that there were none, and the box is
    // left out.
    return body.empty() ? body : makeBox("cmap", body);
}

static std::string makeChannelBox(const GJPXHeader &header)
{
    if (header.channels.empty())
        return {};
    std::string body;
    GBitWriter writer(body);
    // The count comes first, then six bytes for each channel: four channels make a body of 26
    // bytes.
    writer.Write(static_cast<std::uint32_t>(header.channels.size()), 16);
    for (const GJPXChannel &channel : header.channels)
        for (const int number : {channel.index, channel.type, channel.association})
            writer.Write(number, 16);
    return makeBox("cdef", body);
}

std::string MakeJPXFileHeader(const GJPXHeader &header)
{
    // A length of 0 lets the last box run to the end of the file, so a codestream of unknown size
    // can follow without a change to this header.
    constexpr std::string_view codestreamToTheEnd("\0\0\0\0jp2c", 8);
    const std::string description =
        makeSizeBox(header) + makeColorBox(header) + makePaletteBox(header) + makeMappingBox(header) + makeChannelBox(header);
    return makeBox("jP  ", "\r\n\x87\n") + makeBox("ftyp", "jp2 " + toBigEndian(0) + "jp2 jpxbjpx ") + makeRequirements() +
           makeBox("jp2h", description) + std::string(codestreamToTheEnd);
}

// ---- Reading

// Calls `take` with the type and the body of each box. A box that is longer than the data ends the reading.
static void forEachBox(std::string_view data, const std::function<void(std::string_view type, std::string_view body)> &take)
{
    constexpr std::uint64_t shortHead = 8;
    constexpr std::uint64_t longHead = 16;
    while (data.size() >= shortHead) {
        GBitReader reader(data);
        std::uint64_t length = reader.Read(32);
        reader.Skip(32);
        // A length of 1 announces that the real one follows the type in 64 bits, which makes the
        // head eight bytes longer.
        const std::uint64_t head = length == 1 ? longHead : shortHead;
        if (length == 1) {
            length = std::uint64_t(reader.Read(32)) << 32;
            length |= reader.Read(32);
        }
        // The last box may leave its length open.
        if (length == 0)
            length = data.size();
        // A length below the head would wrap in the subtraction below. Refusing it also means that
        // each round removes at least eight bytes, so the loop ends.
        if (length < head || length > data.size())
            return;
        // The callback gets views into the data and must copy what it keeps.
        take(data.substr(4, 4), data.substr(head, length - head));
        data.remove_prefix(length);
    }
}

static GJPXPalette readPalette(std::string_view body)
{
    constexpr std::uint32_t mostEntries = 256;
    GBitReader reader(body);
    if (reader.Read(16) > mostEntries)
        throw GSimpleException(GError::InvalidData);
    GJPXPalette palette{.columns = static_cast<int>(reader.Read(8)), .entries = {}};
    // Two bytes hold the number of colours, one the columns, and one more the depth of each
    // column: with 3 columns the colours begin at offset 6. The minimum keeps substr from throwing
    // on a shorter body, which then gives no entries.
    const std::size_t head = 3 + palette.columns;
    palette.entries = body.substr(std::min(head, body.size()));
    return palette;
}

static std::vector<GJPXMapping> readMappings(std::string_view body)
{
    std::vector<GJPXMapping> mappings;
    for (GBitReader reader(body); !reader.IsAtEnd();) {
        GJPXMapping &mapping = mappings.emplace_back();
        mapping.component = static_cast<int>(reader.Read(16));
        mapping.usesPalette = reader.Read(8) == 1;
        mapping.column = static_cast<int>(reader.Read(8));
    }
    return mappings;
}

static std::vector<GJPXChannel> readChannels(std::string_view body)
{
    std::vector<GJPXChannel> channels;
    GBitReader reader(body);
    // The count comes from the file, so the end of the body stops the loop as well.
    for (std::uint32_t left = reader.Read(16); left > 0 && !reader.IsAtEnd(); --left) {
        GJPXChannel &channel = channels.emplace_back();
        // The order of these pointers is the order in the box, the same that makeChannelBox
        // writes.
        for (int *number : {&channel.index, &channel.type, &channel.association})
            *number = static_cast<int>(reader.Read(16));
    }
    return channels;
}

void ReadJPXBoxes(std::string_view file, GJPXHeader &header)
{
    // Other types fall through, so the header keeps what it already had. When a type occurs twice,
    // the later box replaces the earlier one.
    const auto takeDescription = [&header](std::string_view type, std::string_view body) {
        if (type == "pclr")
            header.palette = readPalette(body);
        else if (type == "cmap")
            header.mappings = readMappings(body);
        else if (type == "cdef")
            header.channels = readChannels(body);
        else if (type == "res ")
            header.resolution = body;
    };
    // The describing boxes count only inside jp2h, which is why the walk has two levels.
    forEachBox(file, [&takeDescription](std::string_view type, std::string_view body) {
        if (type == "jp2h")
            forEachBox(body, takeDescription);
    });
}
