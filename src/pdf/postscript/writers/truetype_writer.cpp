#include "pdf/postscript/writers/truetype_writer.h"

#include "pdf/postscript/byte_reader.h"

#include <algorithm>
#include <bit>

namespace {

constexpr std::string_view kRequiredTables[] = {"head", "hhea", "hmtx", "maxp", "prep", "glyf", "loca", "cvt ", "fpgm"};
constexpr std::string_view kMappingTables[] = {"cmap", "post"};

GBytes getRequiredTable(const TTTableDirectory &font, std::string_view tag)
{
    // An instruction that does nothing harmful.
    static constexpr char kClearStack = 0x22;
    if (font.HasTable(tag))
        return font.GetTable(tag);
    if (tag == "cvt ")
        return GBytes(std::string(2, 0));
    if (tag == "fpgm" || tag == "prep")
        return GBytes(std::string(1, kClearStack));
    throw GFException(GFError::RequiredTableMissing);
}

// The outlines of a font, by way of its loca table.
class GlyphTable
{
public:
    explicit GlyphTable(const TTTableDirectory &font) : glyf_(getRequiredTable(font, "glyf"))
    {
        static constexpr int kGlyphCountField = 4;
        static constexpr int kLocaFormatField = 50;
        count_ = GFByteReader(getRequiredTable(font, "maxp").View(), GFError::OutsideTable, kGlyphCountField).Word();
        hasLongOffsets_ =
            GFByteReader(getRequiredTable(font, "head").View(), GFError::OutsideTable, kLocaFormatField).Word() != 0;
        ReadOffsets(getRequiredTable(font, "loca"));
    }

    int GetCount() const { return count_; }
    std::size_t GetSize() const { return glyf_.Size(); }

    // Some fonts have their glyphs in another order than their offsets, or an offset of 0 for each glyph that was dropped. So a
    // glyph ends where the next one in the table begins. Many fonts let the last one end a few bytes behind the table.
    std::string_view GetGlyph(int glyph) const
    {
        const std::uint32_t start = offsets_[glyph];
        if (start == offsets_[glyph + 1])
            return {};
        const auto next = std::ranges::upper_bound(sortedOffsets_, start);
        const std::size_t end = next == sortedOffsets_.end() ? glyf_.Size() : std::min<std::size_t>(*next, glyf_.Size());
        return GFByteReader(glyf_.View(), GFError::OutsideTable, start).Take(end - start);
    }

    // Short offsets count words.
    void AppendOffset(std::string &loca, std::size_t offset) const
    {
        if (hasLongOffsets_)
            AppendBigEndian(loca, offset, 4);
        else
            AppendBigEndian(loca, (offset + 1) / 2, 2);
    }

private:
    // Glyphs whose offsets are missing are empty.
    void ReadOffsets(const GBytes &loca)
    {
        GFByteReader reader(loca.View(), GFError::OutsideTable);
        while (std::ssize(offsets_) <= count_ && !reader.AtEnd())
            offsets_.push_back(hasLongOffsets_ ? reader.Long() : reader.Number(2) * 2);
        offsets_.resize(count_ + 1, static_cast<std::uint32_t>(glyf_.Size()));
        sortedOffsets_ = offsets_;
        std::ranges::sort(sortedOffsets_);
    }

    GBytes glyf_;
    int count_ = 0;
    bool hasLongOffsets_ = false;

    // Where each glyph begins, and where the last one ends.
    std::vector<std::uint32_t> offsets_;
    std::vector<std::uint32_t> sortedOffsets_;
};

void appendComponents(std::string_view glyph, std::vector<int> &components)
{
    enum Flag { kWordArguments = 1, kScale = 8, kMoreComponents = 0x20, kTwoScales = 0x40, kTwoByTwo = 0x80 };
    static constexpr int kBoxSize = 8;
    GFByteReader reader(glyph, GFError::OutsideTable);
    if (glyph.empty() || static_cast<std::int16_t>(reader.Word()) >= 0)
        return;
    reader.Take(kBoxSize);
    for (int flags = kMoreComponents; flags & kMoreComponents;) {
        flags = reader.Word();
        components.push_back(reader.Word());
        reader.Take(flags & kWordArguments ? 4 : 2);
        if (flags & kScale)
            reader.Take(2);
        else if (flags & kTwoScales)
            reader.Take(4);
        else if (flags & kTwoByTwo)
            reader.Take(8);
    }
}

std::size_t paddedSize(std::size_t size)
{
    return (size + 3) / 4 * 4;
}

// Adds up big-endian words; a last one that is incomplete counts as filled with zeros.
std::uint32_t checksumOf(std::string_view bytes)
{
    std::uint32_t sum = 0;
    const auto byteAt = [&](std::size_t index) { return std::uint32_t{static_cast<std::uint8_t>(bytes[index])}; };
    std::size_t index = 0;
    for (; index + 4 <= bytes.size(); index += 4)
        sum += byteAt(index) << 24 | byteAt(index + 1) << 16 | byteAt(index + 2) << 8 | byteAt(index + 3);
    for (; index < bytes.size(); ++index)
        sum += byteAt(index) << (24 - 8 * (index % 4));
    return sum;
}

std::string writeOffsetTable(std::uint32_t version, std::size_t tableCount)
{
    const std::size_t searchRange = std::bit_floor(tableCount) * TTTableDirectory::kRecordSize;
    std::string bytes;
    AppendBigEndian(bytes, version, 4);
    AppendBigEndian(bytes, tableCount, 2);
    AppendBigEndian(bytes, searchRange, 2);
    AppendBigEndian(bytes, std::bit_width(tableCount) - 1, 2);
    AppendBigEndian(bytes, tableCount * TTTableDirectory::kRecordSize - searchRange, 2);
    return bytes;
}

// One field of the head table makes all words of the file add up to a fixed number. It counts as 0 in the checksums.
std::string writeTableFile(std::uint32_t version, std::map<std::string_view, GBytes> tables)
{
    static constexpr std::size_t kAdjustmentField = 8;
    static constexpr std::uint32_t kFileChecksum = 0xB1B0AFBA;
    std::string head(tables["head"].View());
    if (head.size() < kAdjustmentField + 4)
        throw GFException(GFError::OutsideTable);
    tables["head"] = GBytes(head.replace(kAdjustmentField, 4, 4, 0));

    std::string file = writeOffsetTable(version, tables.size());
    std::size_t offset = TTTableDirectory::kHeaderSize + tables.size() * TTTableDirectory::kRecordSize;
    std::size_t headOffset = 0;
    std::uint32_t total = 0;
    for (const auto &[tag, table] : tables) {
        const std::uint32_t checksum = checksumOf(table.View());
        file += tag;
        for (const std::size_t field : {std::size_t{checksum}, offset, table.Size()})
            AppendBigEndian(file, field, 4);
        if (tag == "head")
            headOffset = offset;
        total += checksum;
        offset += paddedSize(table.Size());
    }
    std::string adjustment;
    AppendBigEndian(adjustment, kFileChecksum - total - checksumOf(file), 4);
    file.reserve(offset);
    for (const auto &[tag, table] : tables) {
        file += table.View();
        file.resize(paddedSize(file.size()));
    }
    file.replace(headOffset + kAdjustmentField, adjustment.size(), adjustment);
    return file;
}

} // namespace

std::set<int> GFTTStripper::CollectGlyphs(const TTTableDirectory &font, std::span<const int> glyphs)
{
    const GlyphTable table(font);
    std::set<int> collected;
    std::vector<int> waiting(glyphs.begin(), glyphs.end());
    waiting.push_back(0);
    // Glyphs overlap only in a damaged font, where they could add up to any size.
    std::uint64_t total = 0;
    while (!waiting.empty()) {
        const int glyph = waiting.back();
        waiting.pop_back();
        if (glyph < 0 || glyph >= table.GetCount() || !collected.insert(glyph).second)
            continue;
        const std::string_view bytes = table.GetGlyph(glyph);
        total += bytes.size();
        if (total > table.GetSize())
            throw GFException(GFError::OutsideTable);
        appendComponents(bytes, waiting);
    }
    return collected;
}

std::string GFTTStripper::Strip(const TTTableDirectory &font, std::map<std::string_view, GBytes> replaced,
                                std::span<const std::string_view> optional)
{
    for (const std::string_view tag : kRequiredTables)
        if (!replaced.contains(tag))
            replaced[tag] = getRequiredTable(font, tag);
    for (const std::string_view tag : optional)
        if (!replaced.contains(tag) && font.HasTable(tag))
            replaced[tag] = font.GetTable(tag);
    return writeTableFile(font.GetVersion(), std::move(replaced));
}

std::string GFTTStripper::Subset(const TTTableDirectory &font, std::span<const int> glyphs, bool keepCmapAndPost)
{
    const GlyphTable table(font);
    std::string glyf;
    std::string loca;
    int next = 0;
    for (const int glyph : CollectGlyphs(font, glyphs)) {
        for (; next <= glyph; ++next)
            table.AppendOffset(loca, glyf.size());
        glyf += table.GetGlyph(glyph);
    }
    for (; next <= table.GetCount(); ++next)
        table.AppendOffset(loca, glyf.size());
    // Readers take an empty table for a missing one.
    glyf.resize(std::max<std::size_t>(glyf.size() + glyf.size() % 2, 2));
    return Strip(font, {{"glyf", GBytes(std::move(glyf))}, {"loca", GBytes(std::move(loca))}},
                 std::span(kMappingTables).first(keepCmapAndPost ? std::size(kMappingTables) : 0));
}
