/*
 * Reads the cross-references of a file, which tell where each numbered object lies, and answers
 * questions about them. Reading starts at the last startxref and follows the chain from the newest
 * section to the older ones. Tables and streams both pass their rows through AddRow to
 * GAXRef::Add, which by default keeps the first entry a number gets, so the newest state wins only
 * because of this order. Free numbers are held back until their section is complete. FillGaps and
 * CompareWith set two such results against each other and mark objects as lost.
 */
#include "pdf/objects/xref.h"

#include "foundation/filters/flate.h"
#include "pdf/objects/decode_budget.h"
#include "pdf/objects/filter.h"
#include "pdf/objects/parser.h"

#include <algorithm>
#include <set>

// The offset counts from the start of the file: three stray bytes before "%PDF-" give 3. The
// PostScript form is tried only when the plain one is not in the searched part.
std::uint64_t FindHeader(std::string_view file)
{
    const std::string_view start = file.substr(0, headerSearchLength);
    if (const std::size_t found = start.find("%PDF-"); found != start.npos)
        return found;
    if (const std::size_t found = start.find("%!PS-Adobe-"); found != start.npos && start.find(" PDF-", found) != start.npos)
        return found;
    throw GASimpleException(GError::NoHeader);
}

// ---- GAXRef

const GAXRefEntry *GAXRef::FindPlace(std::uint32_t number) const
{
    const std::size_t page = number / std::tuple_size_v<Page>;
    // Pages are allocated one by one when first needed, so null means that nothing was added in
    // this range. Growing the page list does not move a page, and a pointer into one stays valid.
    return page < pages_.size() && pages_[page] ? &(*pages_[page])[number % std::tuple_size_v<Page>] : nullptr;
}

static bool isInUse(const GAXRefEntry &entry)
{
    return entry.kind == GAXRefEntry::InUse || entry.kind == GAXRefEntry::Compressed;
}

const GAXRefEntry *GAXRef::FindInUse(std::uint32_t number) const
{
    const GAXRefEntry *const entry = FindPlace(number);
    return entry && isInUse(*entry) ? entry : nullptr;
}

// A reference with an outdated generation finds nothing, even when its number is in use again.
const GAXRefEntry *GAXRef::Find(GAObjectID id) const
{
    const GAXRefEntry *entry = FindInUse(id.number);
    return entry && entry->generation == id.generation ? entry : nullptr;
}

bool GAXRef::IsLost(GAObjectID id) const
{
    const GAXRefEntry *const entry = FindPlace(id.number);
    return entry && entry->kind == GAXRefEntry::Lost && entry->generation == id.generation;
}

std::uint16_t GAXRef::GetGeneration(std::uint32_t number) const
{
    const GAXRefEntry *entry = FindInUse(number);
    return entry ? entry->generation : 0;
}

bool GAXRef::IsListed(std::uint32_t number) const
{
    const GAXRefEntry *const entry = FindPlace(number);
    // An Unplaced entry does not count as listed. The test depends on the order of the kinds in
    // their enumeration.
    return entry && entry->kind > GAXRefEntry::Unplaced;
}

bool GAXRef::LacksEntry(std::uint32_t number) const
{
    // Once FillGaps has run, the answer is false for every number.
    return !areGapsFilled_ && number < size_ && !IsListed(number);
}

void GAXRef::FillGaps(const GAXRef &scanned)
{
    // Replacing is needed for Unplaced entries, which Add would otherwise keep. The generation is
    // taken from the object found, so that IsLost matches a reference to it.
    for (std::uint32_t number = 1; number < size_; ++number)
        if (const GAXRefEntry *found = scanned.FindInUse(number); found && !IsListed(number))
            Add(number, {.kind = GAXRefEntry::Lost, .generation = found->generation}, true);
    areGapsFilled_ = true;
}

void GAXRef::CompareWith(const GAXRef &declared)
{
    for (std::uint32_t number = 1; number <= declared.GetMaxObjectNumber(); ++number) {
        const GAXRefEntry *const newest = declared.FindPlace(number);
        if (!newest || newest->kind < GAXRefEntry::InUse)
            continue;
        const GAXRefEntry *const found = FindInUse(number);
        // Fewer states than declared mean that only an older one was found. If the sections place
        // an object at 900 and earlier at 400, its count is 1; if only 400 was found here, the
        // count is 0 and the object is marked lost.
        const bool isOutdated = found && found->offset != newest->offset && found->states < newest->states;
        if (!found || isOutdated)
            Add(number, {.kind = GAXRefEntry::Lost, .generation = newest->generation}, true);
    }
}

// A number of generation 0 was never freed, and the file may hold references to it that must stay null.
std::vector<GAObjectID> GAXRef::GetFreeIDs() const
{
    std::vector<GAObjectID> ids;
    for (std::size_t page = 0; page < pages_.size(); ++page) {
        for (std::size_t i = 0; pages_[page] && i < std::tuple_size_v<Page>; ++i) {
            const GAXRefEntry &entry = (*pages_[page])[i];
            // 65535 is the highest generation there is, so a number that has reached it cannot be
            // used again.
            if (entry.kind == GAXRefEntry::Free && entry.generation > 0 && entry.generation < UINT16_MAX)
                ids.push_back({static_cast<std::uint32_t>(page * std::tuple_size_v<Page> + i), entry.generation});
        }
    }
    return ids;
}

void GAXRef::Add(std::uint32_t number, const GAXRefEntry &entry, bool replace)
{
    // Number 0 heads the free list and is never an object. Numbers above the limit are dropped
    // silently, which also bounds the size of the page list.
    if (number == 0 || number > GLimits::Get().objectNumber)
        return;
    const std::size_t page = number / std::tuple_size_v<Page>;
    if (page >= pages_.size())
        pages_.resize(page + 1);
    if (!pages_[page])
        pages_[page] = std::make_unique<Page>();
    GAXRefEntry &place = (*pages_[page])[number % std::tuple_size_v<Page>];
    // Must be worked out before the entry is overwritten below. The count grows when an entry in
    // use meets another one in use at a different offset, and it stops at 255 instead of wrapping
    // to 0.
    const bool isOtherState = isInUse(place) && isInUse(entry) && place.offset != entry.offset;
    const auto states = isOtherState && place.states < UINT8_MAX ? place.states + 1 : place.states;
    if (place.kind == GAXRefEntry::Unknown || replace)
        place = entry;
    // Storing the new entry has overwritten the count as well, so it is put back.
    place.states = static_cast<std::uint8_t>(states);
    maxNumber_ = std::max(maxNumber_, number);
}

// ---- The chain of sections

class GAXRefReader
{
public:
    GAXRefReader(const GBytes &file, std::uint64_t end) : file_(file), text_(file.View()), end_(end) {}
    GAXRef Read();
    GAXRef ReadSections(std::span<const std::uint64_t> offsets);

private:
    std::uint64_t FindStart() const;
    // Returns the offset of the previous section, or 0 when there is none.
    std::uint64_t ReadSection(std::uint64_t offset);
    void EnterFree();
    void NoteRevisionEnd();
    void ReadTable(GAParser &parser);
    void ReadTableEntry(GAParser &parser, std::uint32_t number);
    GADict ReadStream(std::uint64_t offset);
    void ReadRows(const GADict &dict, std::string_view rows);
    void AddRow(std::uint32_t number, std::uint64_t type, std::uint64_t second, std::uint64_t third);

    // The file must outlive the reader, which holds only a reference and a view of its text.
    const GBytes &file_;
    // Must be declared before measurer_ and budget_, whose initializers use it.
    std::string_view text_;
    GAStreamMeasurer measurer_{text_};
    std::uint64_t end_;
    // Where the section read last ends; NoteRevisionEnd searches from here.
    std::uint64_t sectionEnd_ = 0;
    GAXRef xref_;
    bool hasTrailer_ = false;
    // A table calls free what only the cross-reference stream beside it knows: its free numbers are entered last.
    std::vector<std::pair<std::uint32_t, GAXRefEntry>> free_;
    // Offsets of sections already read, so that a chain leading back to itself ends with an
    // exception.
    std::set<std::uint64_t> seen_;
    // Shared by all cross-reference streams of the file, so that many of them together are bounded
    // too.
    GADecodeBudget budget_{text_.size()};
};

GAXRef GAXRef::Read(const GBytes &file, std::uint64_t end)
{
    return GAXRefReader(file, end).Read();
}

GAXRef GAXRef::ReadSections(const GBytes &file, std::span<const std::uint64_t> offsets)
{
    return GAXRefReader(file, file.Size()).ReadSections(offsets);
}

GAXRef GAXRefReader::Read()
{
    std::uint64_t offset = FindStart();
    xref_.startXRef_ = offset;
    for (int revision = 0; offset != 0; ++revision) {
        if (!seen_.insert(offset).second || revision >= GLimits::Get().revisions)
            throw GASimpleException(GError::XRefNotFound);
        offset = ReadSection(offset);
    }
    // They were collected from the newest revision to the oldest.
    std::ranges::sort(xref_.revisionEnds_);
    // The result is moved out of the member, so a reader serves for one reading only.
    return std::move(xref_);
}

// Takes the offsets from the last to the first, treating the last as the newest, and does not
// follow the links between sections. What was read before a failure is kept.
GAXRef GAXRefReader::ReadSections(std::span<const std::uint64_t> offsets)
{
    // A hostile file could make each of them long.
    constexpr int mostFailures = 20;
    for (int failures = 0; !offsets.empty() && failures < mostFailures; offsets = offsets.first(offsets.size() - 1)) {
        try {
            ReadSection(offsets.back());
        } catch (const GException &) {
            // Free numbers of the broken section must go in now. Left waiting, they would be
            // entered after the entries in use of the next, older section and lose to them.
            EnterFree();
            ++failures;
        }
    }
    return std::move(xref_);
}

static bool hasObject(std::string_view text)
{
    // The digit in front tells "12 0 obj" from ordinary text that contains the word.
    constexpr std::string_view word = " obj";
    for (std::size_t found = text.find(word); found != text.npos; found = text.find(word, found + 1))
        if (found > 0 && text[found - 1] >= '0' && text[found - 1] <= '9')
            return true;
    return false;
}

std::uint64_t GAXRefReader::FindStart() const
{
    constexpr std::string_view keyword = "startxref";
    constexpr std::uint64_t searched = 1024;
    const std::string_view tail = text_.substr(0, end_).substr(end_ - std::min(end_, searched));
    const std::size_t found = tail.rfind(keyword);
    // Objects behind it belong to an update that was cut off. Without them, the state before would be taken for the newest one.
    if (found == tail.npos || hasObject(tail.substr(found)))
        throw GASimpleException(GError::TrailerNotFound);
    const GAObject offset = GAParser(tail, found + keyword.size()).ParseObject();
    // An offset of 0 is refused too, since Read takes 0 for the end of the chain.
    if (offset.GetType() != GAType::Number || offset.GetInteger64() <= 0)
        throw GASimpleException(GError::TrailerNotFound);
    return offset.GetInteger64();
}

// A missing key, or one that is not a number, gives 0, which callers read as no further section.
static std::uint64_t offsetIn(const GADict &trailer, GNameAtom key)
{
    const auto offset = trailer.FindInteger(key);
    if (offset && *offset < 0)
        throw GASimpleException(GError::XRefNotFound);
    return offset.value_or(0);
}

std::uint64_t GAXRefReader::ReadSection(std::uint64_t offset)
{
    GAParser parser(text_, offset);
    GADict trailer;
    const bool isTable = parser.TakeKeyword("xref");
    if (isTable) {
        ReadTable(parser);
        trailer = GADict(parser.ParseObject());
        if (const std::uint64_t hidden = offsetIn(trailer, kNameXRefStm); hidden != 0 && seen_.insert(hidden).second)
            ReadStream(hidden);
        // Set after the hidden stream is read, because ReadStream stores its own end here.
        sectionEnd_ = parser.GetPosition();
    } else {
        trailer = ReadStream(offset);
    }
    EnterFree();
    // Only the first trailer read, that of the newest section, describes the document.
    if (!std::exchange(hasTrailer_, true)) {
        xref_.SetTrailer(trailer);
        xref_.hasClassicTable_ = isTable;
        // A size given as a reference is ignored, as following it would need the very table being
        // read. An empty optional compares as less than 0, so size_ then stays as it was.
        const auto size = trailer.GetReference(kNameSize) ? std::nullopt : trailer.FindInteger(kNameSize);
        if (size > 0 && size < GLimits::Get().objectNumber)
            xref_.size_ = static_cast<std::uint32_t>(*size);
    }
    const std::uint64_t previous = offsetIn(trailer, kNamePrev);
    // In a linearized file the section of the first page points forward. It does not end a revision.
    if (previous < offset)
        NoteRevisionEnd();
    return previous;
}

void GAXRefReader::EnterFree()
{
    for (const auto &[number, entry] : free_)
        xref_.Add(number, entry);
    free_.clear();
}

void GAXRefReader::NoteRevisionEnd()
{
    constexpr std::string_view mark = "%%EOF";
    constexpr std::size_t searched = 1024;
    std::uint64_t end = text_.substr(0, sectionEnd_ + searched).find(mark, sectionEnd_);
    if (end == text_.npos)
        return;
    end += mark.size();
    // Takes one line end of either kind or the pair. A mark at 5000 followed by both characters
    // gives 5007.
    for (const char lineEnd : {'\r', '\n'})
        if (text_.substr(end).starts_with(lineEnd))
            ++end;
    xref_.revisionEnds_.push_back(end);
}

// Each subsection starts with its first number and its count, and the keyword of the trailer ends
// the table.
void GAXRefReader::ReadTable(GAParser &parser)
{
    while (!parser.TakeKeyword("trailer")) {
        const GAObject first = parser.ParseObject();
        const GAObject count = parser.ParseObject();
        if (first.GetType() != GAType::Number || count.GetType() != GAType::Number)
            throw GASimpleException(GError::CorruptXRef);
        if (count.GetInteger64() < 0 || first.GetInteger64() < 0)
            throw GASimpleException(GError::BadXRefCount);
        if (first.GetInteger64() > UINT32_MAX)
            throw GASimpleException(GError::CorruptXRef);
        // Clamping keeps numbers past 32 bits from wrapping round to small ones and taking the
        // places of real objects.
        for (std::int64_t i = 0; i < count.GetInteger64(); ++i)
            ReadTableEntry(parser, static_cast<std::uint32_t>(std::min<std::int64_t>(first.GetInteger64() + i, UINT32_MAX)));
    }
}

void GAXRefReader::ReadTableEntry(GAParser &parser, std::uint32_t number)
{
    const auto offset = parser.TakeTableNumber();
    const auto generation = parser.TakeTableNumber();
    const bool inUse = parser.TakeKeyword("n");
    if (!offset || !generation || (!inUse && !parser.TakeKeyword("f")))
        throw GASimpleException(GError::BadXRefCount);
    // Only an entry in use must have a generation that fits; AddRow cuts that of a free one to 16
    // bits.
    if (inUse && *generation > UINT16_MAX)
        throw GASimpleException(GError::CorruptXRef);
    // The flag becomes type 1 or 0, the same codes that a stream row uses.
    AddRow(number, inUse, *offset, *generation);
}

GADict GAXRefReader::ReadStream(std::uint64_t offset)
{
    GAParser parser(text_, offset);
    if (!parser.TakeHeader())
        throw GASimpleException(GError::XRefNotFound);
    const GAObject object = parser.ParseObject();
    if (!object.IsDict() || !parser.TakeStreamStart())
        throw GASimpleException(GError::XRefNotFound);
    const GADict dict(object);
    const std::uint64_t start = parser.GetPosition();
    const std::uint64_t end = measurer_.FindEnd(start, dict.FindInteger(kNameLength));
    sectionEnd_ = end;
    const GBytes data = file_.Part(start, end - start);
    const std::vector<GAFilter> filters = ReadFilters(dict);
    GSource rows = NewMemoryInStream(data);
    // Each filter reads from the one before it, so the first in the list works on the stored
    // bytes.
    for (const GAFilter &filter : filters)
        rows = filter.NewDecodeStream(std::move(rows));
    // The rows go in before the check below, so ReadSections keeps them even if that check throws.
    ReadRows(dict, budget_.ReadAll(*rows));
    // Otherwise the older states of objects whose entries are damaged would be taken for the current ones.
    if (filters.size() == 1 && filters[0].kind == GAFilterKind::Flate && !IsIntactFlate(data.View()))
        throw GASimpleException(GError::CorruptXRef);
    return dict;
}

static std::uint64_t takeField(std::string_view &rows, int width)
{
    std::uint64_t value = 0;
    // The highest byte comes first: 01 2C gives 1 * 256 + 44 = 300. The cast keeps bytes from 80
    // on from turning negative. A width of 0 gives 0.
    for (const char byte : rows.substr(0, width))
        value = value << 8 | static_cast<unsigned char>(byte);
    rows.remove_prefix(width);
    return value;
}

void GAXRefReader::ReadRows(const GADict &dict, std::string_view rows)
{
    const GAArray widths = dict.GetArray(kNameW);
    const int first = widths.Get(0).GetInteger();
    const int second = widths.Get(1).GetInteger();
    const int third = widths.Get(2).GetInteger();
    // Eight bytes are the most that takeField can hold in its result.
    for (const int width : {first, second, third})
        if (width < 0 || width > 8)
            throw GASimpleException(GError::CorruptXRef);
    const std::size_t rowSize = first + second + third;
    // Without an index there is one section, which starts at 0 and has as many rows as the size
    // says.
    const GAArray sections = dict.FindArray(kNameIndex).value_or(GAArray::Of({0, dict.Get(kNameSize)}));
    for (int i = 0; i + 1 < sections.GetCount(); i += 2) {
        std::int64_t number = sections.Get(i).GetInteger64();
        if (number < 0 || number > UINT32_MAX)
            throw GASimpleException(GError::CorruptXRef);
        for (std::int64_t left = sections.Get(i + 1).GetInteger64(); left > 0; --left) {
            // A row size of 0 would let a huge count run on without using up any data.
            if (rowSize == 0 || rows.size() < rowSize)
                throw GASimpleException(GError::CorruptXRef);
            const std::uint64_t type = first > 0 ? takeField(rows, first) : 1;
            // Read in a statement of its own, because the order in which call arguments are
            // evaluated is not fixed. With widths 1, 2, 1 the row 01 01 2C 00 means type 1, offset
            // 300, generation 0.
            const std::uint64_t place = takeField(rows, second);
            AddRow(static_cast<std::uint32_t>(std::min<std::int64_t>(number++, UINT32_MAX)), type, place, takeField(rows, third));
        }
    }
}

void GAXRefReader::AddRow(std::uint32_t number, std::uint64_t type, std::uint64_t second, std::uint64_t third)
{
    constexpr GAXRefEntry::Kind kinds[] = {GAXRefEntry::Free, GAXRefEntry::InUse, GAXRefEntry::Compressed};
    if (type >= std::size(kinds))
        throw GASimpleException(GError::CorruptXRef);
    // For a compressed object the second field is the number of its object stream, kept as the
    // offset, and the third is its index there.
    GAXRefEntry entry{.kind = kinds[type], .offset = second};
    if (entry.kind == GAXRefEntry::Compressed)
        entry.index = static_cast<std::uint32_t>(third);
    else
        entry.generation = static_cast<std::uint16_t>(third);
    // Some producers mark unused numbers with an offset of 0. But the file may hold the object all the same.
    if (entry.kind == GAXRefEntry::InUse && entry.offset == 0)
        entry.kind = GAXRefEntry::Unplaced;
    // Entries held back here reach the table through EnterFree. If a table calls 12 free and the
    // stream beside it places 12, the stream's entry is added first and stays.
    if (entry.kind <= GAXRefEntry::Free)
        free_.emplace_back(number, entry);
    else
        xref_.Add(number, entry);
}
