/*
 * Builds the hint tables of a linearized file from a plan of its objects and a lookup of their
 * places. Values are gathered into columns first, because each table's header states the least
 * values and bit widths that its packed columns need. The first-page and shared objects are
 * numbered before any table is written, and the other tables refer to them by these identifiers.
 * The page table comes first, at byte 0 and without a key, and it also settles the identifier
 * width that the table of embedded files relies on.
 */
#include "pdf/objects/hint_tables.h"

#include "foundation/streams/bits.h"

#include <algorithm>
#include <bit>
#include <unordered_map>

namespace {
// One value for each page, group or object of a table.
struct HintColumn : std::vector<std::uint64_t>
{
    // An empty column counts as 0, so its header can still be written.
    std::uint64_t GetLeast() const { return empty() ? 0 : *std::min_element(begin(), end()); }
    std::uint64_t GetGreatest() const { return empty() ? 0 : *std::max_element(begin(), end()); }
    // Bits for the plain values: a greatest value of 5 needs 3 bits. If all are 0 the width is 0
    // and the column takes no space.
    int GetWidth() const { return static_cast<int>(std::bit_width(GetGreatest())); }
    // Bits for the differences from the least value: 100, 103 and 107 differ by at most 7 and need
    // 3 bits instead of 7.
    int GetRangeWidth() const { return static_cast<int>(std::bit_width(GetGreatest() - GetLeast())); }
};

class HintWriter
{
public:
    HintWriter(const GALinearPlan &plan, std::function<GALinearPlace(const GAObject &)> getPlace)
        : plan_(plan), getPlace_(std::move(getPlace))
    {
    }
    GAHintTables Write();

private:
    using Run = GALinearPlan::Run;

    void WritePageOffsets();
    void WriteSharedObjects();
    void WriteThumbnails();
    void WriteGroup(const GALinearPlan::DocumentGroup &group);
    void WriteEmbeddedFiles();

    void BeginTable(std::string_view key);
    void WriteField(std::uint64_t value, int width);
    void WriteLong(std::uint64_t value) { WriteField(value, 32); }
    void WriteShort(std::uint64_t value) { WriteField(value, 16); }
    void WriteStart(const Run &run);
    void WriteExtent(const Run &run);
    void WriteLeastAndWidth(const HintColumn &column);
    void WriteColumn(const HintColumn &column, int width, std::uint64_t least = 0);
    void WriteDifferences(const HintColumn &column) { WriteColumn(column, column.GetRangeWidth(), column.GetLeast()); }
    std::uint64_t LengthOf(const Run &run) const;
    void AppendIdentifiers(const std::vector<GAObject> &shared, HintColumn &column) const;

    const GALinearPlan &plan_;
    std::function<GALinearPlace(const GAObject &)> getPlace_;

    // The identifiers of the shared objects, by number in the document.
    std::unordered_map<std::uint32_t, std::size_t> identifiers_;
    // Set by WritePageOffsets, so that must run before WriteEmbeddedFiles.
    int identifierWidth_ = 0;
    GAHintTables tables_;
    // Bound to the data of tables_, so it has to be declared after it.
    GBitWriter bits_{tables_.data};
};
} // namespace

GAHintTables HintWriter::Write()
{
    // Identifiers count up from 0, first page first: with 3 objects there, the first shared object
    // gets 3. WriteSharedObjects must go through the same runs in the same order, since an
    // identifier is a position in its table.
    for (const Run *run : {&plan_.pages[0].objects, &plan_.shared})
        for (const GAObject &object : *run)
            identifiers_.emplace(object.GetObjectNumber(), identifiers_.size());
    WritePageOffsets();
    WriteSharedObjects();
    WriteThumbnails();
    for (const GALinearPlan::DocumentGroup &group : plan_.groups)
        WriteGroup(group);
    WriteEmbeddedFiles();
    return tables_;
}

// A page's contents are described as being the whole page.
void HintWriter::WritePageOffsets()
{
    HintColumn counts;
    HintColumn lengths;
    HintColumn sharedCounts;
    HintColumn identifiers;
    for (const GALinearPlan::Group &page : plan_.pages) {
        counts.push_back(page.objects.size());
        lengths.push_back(LengthOf(page.objects));
        sharedCounts.push_back(page.shared.size());
        AppendIdentifiers(page.shared, identifiers);
    }
    // The width follows from the greatest identifier in use, not from how many there are.
    identifierWidth_ = identifiers.GetWidth();
    // The table of embedded files uses the same width.
    for (const GALinearPlan::Group &file : plan_.embeddedFiles) {
        HintColumn used;
        AppendIdentifiers(file.shared, used);
        identifierWidth_ = std::max(identifierWidth_, used.GetWidth());
    }
    WriteLong(counts.GetLeast());
    WriteLong(getPlace_(plan_.pages[0].objects[0]).offset);
    WriteShort(counts.GetRangeWidth());
    WriteLeastAndWidth(lengths);
    // No hints are given for the offsets of the contents.
    WriteLeastAndWidth({});
    WriteLeastAndWidth(lengths);
    // The header has no least value for these counts, so they are stored as they are.
    WriteShort(sharedCounts.GetWidth());
    WriteShort(identifierWidth_);
    // The width and the denominator of the fractional positions of shared objects, which are not used.
    WriteShort(0);
    WriteShort(1);
    // Object counts of 4, 6 and 9 were announced as least 4 and width 3, and are stored here as 0,
    // 2 and 5.
    WriteDifferences(counts);
    WriteDifferences(lengths);
    // The identifiers of all pages follow in one flat column. Only these counts tell a reader
    // where one page's identifiers end and the next page's begin.
    WriteColumn(sharedCounts, sharedCounts.GetWidth());
    WriteColumn(identifiers, identifierWidth_);
    WriteDifferences(lengths);
}

// Each object is a group of its own, and none has a signature.
void HintWriter::WriteSharedObjects()
{
    HintColumn lengths;
    for (const Run *run : {&plan_.pages[0].objects, &plan_.shared})
        for (const GAObject &object : *run)
            lengths.push_back(getPlace_(object).length);
    BeginTable("S");
    // The first object beyond the first page, or zeros when there is none.
    WriteStart(plan_.shared);
    WriteLong(plan_.pages[0].objects.size());
    WriteLong(lengths.size());
    // Zero bits for the number of objects in a group, so no column for it follows.
    WriteShort(0);
    WriteLeastAndWidth(lengths);
    WriteDifferences(lengths);
    // One zero bit for each object; 10 objects take 2 bytes after alignment.
    WriteColumn({std::vector<std::uint64_t>(lengths.size())}, 1);
}

void HintWriter::WriteThumbnails()
{
    const auto first = std::ranges::find_if_not(plan_.thumbnails, &Run::empty);
    if (first == plan_.thumbnails.end())
        return;
    HintColumn gaps;
    HintColumn counts;
    HintColumn lengths;
    // Each gap counts the pages without a thumbnail since the last page that had one. Thumbnails
    // on the third and sixth of eight pages give gaps of 2 and 2, and the last two pages leave no
    // trace.
    for (std::uint64_t pagesWithout = 0; const Run &thumbnail : plan_.thumbnails) {
        if (thumbnail.empty()) {
            ++pagesWithout;
            continue;
        }
        gaps.push_back(std::exchange(pagesWithout, 0));
        counts.push_back(thumbnail.size());
        lengths.push_back(LengthOf(thumbnail));
    }
    BeginTable("T");
    WriteStart(*first);
    WriteLong(counts.size());
    WriteShort(gaps.GetWidth());
    WriteLeastAndWidth(lengths);
    WriteLeastAndWidth(counts);
    WriteExtent(plan_.sharedThumbnails);
    WriteColumn(gaps, gaps.GetWidth());
    WriteDifferences(counts);
    WriteDifferences(lengths);
}

void HintWriter::WriteGroup(const GALinearPlan::DocumentGroup &group)
{
    BeginTable(group.key);
    WriteExtent(group.objects);
    if (!group.listsShared)
        return;
    HintColumn identifiers;
    AppendIdentifiers(group.shared, identifiers);
    WriteLong(identifiers.size());
    WriteShort(identifiers.GetWidth());
    WriteColumn(identifiers, identifiers.GetWidth());
}

void HintWriter::WriteEmbeddedFiles()
{
    if (plan_.embeddedFiles.empty())
        return;
    // The bindings name the elements of the array, so the two loops below write widths and columns
    // in the same order.
    std::array<HintColumn, 4> columns;
    auto &[numbers, counts, lengths, sharedCounts] = columns;
    HintColumn identifiers;
    for (const GALinearPlan::Group &file : plan_.embeddedFiles) {
        numbers.push_back(getPlace_(file.objects[0]).number);
        counts.push_back(file.objects.size());
        lengths.push_back(LengthOf(file.objects));
        sharedCounts.push_back(file.shared.size());
        AppendIdentifiers(file.shared, identifiers);
    }
    BeginTable("B");
    WriteStart(plan_.embeddedFiles[0].objects);
    WriteLong(plan_.embeddedFiles.size());
    for (const HintColumn &column : columns)
        WriteShort(column.GetWidth());
    for (const HintColumn &column : columns)
        WriteColumn(column, column.GetWidth());
    // The header above has no width for identifiers, so they take the one announced in the page
    // table.
    WriteColumn(identifiers, identifierWidth_);
}

// ---- Fields

void HintWriter::BeginTable(std::string_view key)
{
    // Fields outside columns are whole bytes and each column is aligned at its end, so the size of
    // the data is where the next table starts.
    tables_.entries += "/" + std::string(key) + " " + std::to_string(tables_.data.size());
}

void HintWriter::WriteField(std::uint64_t value, int width)
{
    // The width is tested first, as shifting by 64 or more would be undefined. A width of 0 admits
    // only the value 0.
    if (width > 32 || value >> width != 0)
        throw GSimpleException(GError::ValueTooLarge);
    bits_.Write(static_cast<std::uint32_t>(value), width);
}

void HintWriter::WriteStart(const Run &run)
{
    const GALinearPlace place = run.empty() ? GALinearPlace() : getPlace_(run[0]);
    WriteLong(place.number);
    WriteLong(place.offset);
}

void HintWriter::WriteExtent(const Run &run)
{
    WriteStart(run);
    WriteLong(run.size());
    WriteLong(LengthOf(run));
}

void HintWriter::WriteLeastAndWidth(const HintColumn &column)
{
    WriteLong(column.GetLeast());
    WriteShort(column.GetRangeWidth());
}

// No value may lie below the least one: the difference would wrap round to a huge number, and
// WriteField would throw.
void HintWriter::WriteColumn(const HintColumn &column, int width, std::uint64_t least)
{
    for (const std::uint64_t value : column)
        WriteField(value - least, width);
    bits_.AlignToByte();
}

// Measures from the start of the first object to the end of the last, so the run must lie in the
// file in one piece and in this order. Offsets 1000 and 1400 with a last length of 50 give 450.
std::uint64_t HintWriter::LengthOf(const Run &run) const
{
    if (run.empty())
        return 0;
    const GALinearPlace last = getPlace_(run.back());
    return last.offset + last.length - getPlace_(run.front()).offset;
}

void HintWriter::AppendIdentifiers(const std::vector<GAObject> &shared, HintColumn &column) const
{
    // An object without an identifier makes the lookup throw, so callers pass only lists that the
    // plan made from the first page and the shared objects.
    for (const GAObject &object : shared)
        column.push_back(identifiers_.at(object.GetObjectNumber()));
}

GAHintTables MakeHintTables(const GALinearPlan &plan, std::function<GALinearPlace(const GAObject &)> getPlace)
{
    return HintWriter(plan, std::move(getPlace)).Write();
}
