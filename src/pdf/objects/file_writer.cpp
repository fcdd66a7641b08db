/*
 * Collects the objects that the trailer reaches, replaces equal ones by a single copy, writes the
 * rest as numbered objects and closes the file with its cross-reference data. Three tables carry
 * the work: kept_ maps a duplicate to its substitute, ids_ maps numbers in the document to
 * identities in the file, and entries_ records where each written number lies. The first two must
 * be complete before objects are written, because references inside them are translated through
 * both. Writing fills entries_, from which the cross-reference is made. Finish comes last, since
 * it moves ids_ out.
 */
#include "pdf/objects/file_writer.h"

#include "foundation/events/progress.h"
#include "foundation/filters/flate.h"
#include "pdf/objects/document_core.h"
#include "pdf/objects/duplicates.h"
#include "pdf/objects/packing.h"

#include <algorithm>
#include <bit>
#include <limits>

// The security handler is held as a plain pointer and not owned, so it must outlive the writer.
// Null means that nothing is encrypted.
GAFileWriter::GAFileWriter(const GADoc &document, bool mergeDuplicates, const GAStandardSecurityHandler *security)
    : GAFileSyntax(security), document_(document), core_(GANode::Of(document.GetTrailer())->link.NeedCore()),
      mergeDuplicates_(mergeDuplicates), security_(security)
{
}

// The lookup goes through GetIDInFile, so a duplicate yields the offset of the object written in
// its place. An object that was not written, or has no entry of its own in use, throws.
std::uint64_t GAFileWriter::GetOffset(const GAObject &object) const
{
    const auto entry = entries_.find(GetIDInFile(object.GetID()).number);
    if (entry == entries_.end() || entry->second.kind != GAXRefEntry::InUse)
        throw GAExLowLevel(GError::NoOffsetForNewObject);
    return entry->second.offset;
}

// The change marks are cleared here and not while writing, so a save that fails halfway leaves its
// objects marked as changed.
std::vector<GAObjectID> GAFileWriter::Finish()
{
    for (const GAObject &object : written_)
        GANode::Of(object)->changed = false;
    return std::move(ids_);
}

// ---- What is written, and under which numbers

void CollectReferences(const GAObject &value, std::vector<GAObjectID> &references)
{
    if (GANode::IsReference(value)) {
        references.push_back(GANode::IDOf(value));
    } else if (value.IsArray()) {
        for (const GAObject &element : GANode::Of<GAArrayNode>(value).elements)
            CollectReferences(element, references);
    } else if (value.GetType() >= GAType::Dict) {
        // The comparison above relies on the order of GAType: whatever stands behind Dict must
        // have dictionary entries too. An indirect Length is not collected, so a stream does not
        // draw it into the file.
        const bool isStream = !value.IsDict();
        // The writer states the length of a stream itself.
        for (const auto &[key, stored] : GANode::Of<GADictNode>(GADict(value)).entries)
            if (!isStream || key != kNameLength)
                CollectReferences(stored, references);
    }
}

// Walks depth first with a stack of its own, so a long chain of objects does not deepen the call
// stack. Cycles end at the `met` flags, which are indexed by object number.
std::vector<GAObject> GAFileWriter::Gather() const
{
    const GProgressStep step(gatheringWeight);
    std::vector<GAObject> objects;
    std::vector<bool> met;
    std::vector<GAObjectID> waiting;
    const auto enqueue = [&waiting](const GAObject &object) {
        const std::size_t first = waiting.size();
        CollectReferences(object, waiting);
        // The stack is read from its end, so new references are reversed to be met in written
        // order. If the trailer refers to 1 and then 2, the stack holds 2, 1; object 1 and all it
        // leads to come before 2.
        std::reverse(waiting.begin() + first, waiting.end());
    };
    enqueue(document_.GetTrailer());
    while (!waiting.empty()) {
        const GAObject object = core_.Resolve(waiting.back());
        waiting.pop_back();
        // What resolves to a direct value has no number under which it could be written.
        if (!object.IsIndirect())
            continue;
        const std::uint32_t number = object.GetObjectNumber();
        met.resize(std::max<std::size_t>(met.size(), number + 1));
        if (met[number])
            continue;
        met[number] = true;
        objects.push_back(object);
        enqueue(object);
    }
    return objects;
}

void GAFileWriter::MergeDuplicates(std::vector<GAObject> &objects, std::size_t exempted)
{
    const GProgressStep step(mergingWeight);
    if (!mergeDuplicates_)
        return;
    // Exempted objects are compared too, so a later object can be replaced by one of them. If 4, 7
    // and 9 are equal, 7 and 9 map to 4; with the first two exempted, only 9 does, and 7 stays.
    const GADuplicates duplicates(objects);
    for (const GAObject &object : std::span(objects).subspan(exempted))
        if (const std::uint32_t kept = duplicates.GetKept(object.GetObjectNumber()); kept != object.GetObjectNumber())
            kept_.emplace(object.GetObjectNumber(), document_.GetObject(kept));
    std::erase_if(objects, [this](const GAObject &object) { return kept_.contains(object.GetObjectNumber()); });
}

// One lookup is enough: a substitute is the first of its equals and so has no entry in kept_
// itself.
GAObject GAFileWriter::GetKept(const GAObject &object) const
{
    const auto kept = object.IsIndirect() ? kept_.find(object.GetObjectNumber()) : kept_.end();
    return kept != kept_.end() ? kept->second : object;
}

// Makes room for the number when needed, so a reference returned earlier may dangle after the next
// call.
GAObjectID &GAFileWriter::IDOf(const GAObject &object)
{
    const std::uint32_t number = object.GetObjectNumber();
    ids_.resize(std::max<std::size_t>(ids_.size(), number + 1));
    return ids_[number];
}

// Follows the reference, swaps a duplicate for its substitute and then looks up the new identity.
// If 7 is a duplicate of 4 and ids_[4] is 2 0, a reference to 7 becomes 2 0.
GAObjectID GAFileWriter::GetIDInFile(GAObjectID reference) const
{
    const GAObject object = GetKept(core_.Resolve(reference));
    return object.IsIndirect() && object.GetObjectNumber() < ids_.size() ? ids_[object.GetObjectNumber()] : GAObjectID();
}

// ---- Objects

std::string GAFileWriter::MakeHeader() const
{
    std::string header = "%PDF-" + document_.GetVersion().ToText() + "\r%";
    // Bytes above 127 tell transfer programs that the file is binary.
    for (int byte = 0x80; byte < 0x100; byte += 4)
        header.push_back(static_cast<char>(byte));
    return header + "\r";
}

static std::string makeObjectHead(GAObjectID id)
{
    return "\r" + std::to_string(id.number) + " " + std::to_string(id.generation) + " obj";
}

void GAFileWriter::WriteObjects(std::span<const GAObject> objects, GOutStream &out)
{
    for (const GAObject &object : objects) {
        // An empty span never gets here, so there is no division by zero.
        const GProgressStep step(1.0 / static_cast<double>(objects.size()));
        WriteObject(object, out);
        written_.push_back(object);
    }
}

void GAFileWriter::WriteObject(const GAObject &object, GOutStream &out)
{
    const GAObjectID id = IDOf(object);
    // The hint at the end makes insertion cheap while numbers ascend; other orders work as well.
    // At position 100 the line end takes byte 100, and the entry says 101.
    entries_.insert_or_assign(
        entries_.end(), id.number,
        GAXRefEntry{.kind = GAXRefEntry::InUse, .generation = id.generation, .offset = out.GetPosition() + 1});
    if (object.GetType() == GAType::Stream)
        return WriteStream(PackStream(GAStream(object)), id, out);
    std::string text = makeObjectHead(id);
    // A reader needs the strings of the Encrypt dictionary to derive the key, so they must stay
    // plain. An empty identity is passed instead of the object's own.
    const bool isEncryptDict = security_ && object.IsSame(document_.GetTrailer().Get(kNameEncrypt));
    Write(GANode::Inner(object), isEncryptDict ? GAObjectID() : id, text);
    out.Write(text += "\rendobj");
}

GBytes GAFileWriter::Encrypt(GBytes data, GAObjectID id) const
{
    if (!security_)
        return data;
    return GBytes(security_->NewEncryptStream(NewMemoryInStream(data), id)->ReadAll(std::numeric_limits<std::uint64_t>::max()));
}

void GAFileWriter::WriteStream(const GAStream &stream, GAObjectID id, GOutStream &out)
{
    // Encryption comes before the dictionary is written, because a cipher that pads changes the
    // size that Length must state.
    GBytes data = stream.GetStoredData();
    if (security_ && GADocCore::IsEncrypted(stream.GetDict(), id == GetIDInFile(core_.GetMetadataID()), *security_))
        data = Encrypt(data, id);
    std::string head = makeObjectHead(id);
    WriteStreamDict(stream, data.Size(), id, head);
    // The format wants a line feed after this keyword; a carriage return alone is not allowed
    // there.
    out.Write(head += "\rstream\n");
    out.Write(data.View());
    relief_.HasUsed(data);
    out.Write("\rendstream\rendobj");
}

static std::string makeFlateStream(GAObjectID id, std::string_view entries, std::string_view compressed)
{
    return makeObjectHead(id) + "<<" + std::string(entries) + "/Filter/FlateDecode/Length " + std::to_string(compressed.size()) +
           ">>\rstream\n" + std::string(compressed) + "\rendstream\rendobj";
}

void GAFileWriter::WriteOwnStream(GAObjectID id, std::string_view entries, std::string_view data, GOutStream &out) const
{
    // Compression must come first, since encrypted bytes hardly shrink.
    out.Write(makeFlateStream(id, entries, Encrypt(GBytes(Deflate(data)), id).View()));
}

// ---- Cross-reference and trailer

void GAFileWriter::WriteXRef(bool preferTable, std::uint32_t size, std::uint64_t previous, GOutStream &out)
{
    // Ten digits is all a table row has for an offset. The entries point to places before the
    // table, so when its own start fits, theirs do too.
    constexpr std::uint64_t greatestTableOffset = 9'999'999'999;
    const std::uint64_t start = out.GetPosition() + 1;
    if (preferTable && start <= greatestTableOffset)
        out.Write("\r" + MakeTable(entries_) + "trailer<<" + MakeTrailerEntries(size, previous) + ">>");
    else
        WriteXRefStream(size, previous, out);
    out.Write(MakeEnd(start));
}

// Returns the length of each run of consecutive numbers, by its first number.
static std::map<std::uint32_t, std::uint32_t> findRuns(const std::map<std::uint32_t, GAXRefEntry> &entries)
{
    // The map is sorted, so a number can only extend the latest run. Numbers 0, 1, 2, 5, 6 give 0
    // with length 3 and 5 with length 2.
    std::map<std::uint32_t, std::uint32_t> runs;
    for (const auto &[number, entry] : entries) {
        if (!runs.empty() && runs.rbegin()->first + runs.rbegin()->second == number)
            ++runs.rbegin()->second;
        else
            runs[number] = 1;
    }
    return runs;
}

// Pads with zeros and adds a space: 17 at width 5 becomes "00017 ". A longer number throws,
// because table rows must all be 20 bytes long.
static void appendPadded(std::string &text, std::uint64_t value, std::size_t width)
{
    const std::string digits = std::to_string(value);
    if (digits.size() > width)
        throw GSimpleException(GError::ValueTooLarge);
    text.append(width - digits.size(), '0').append(digits).push_back(' ');
}

std::string GAFileWriter::MakeTable(const Entries &entries)
{
    std::string text = "xref\r";
    auto next = entries.begin();
    for (const auto &[first, count] : findRuns(entries)) {
        text += std::to_string(first) + " " + std::to_string(count) + "\r";
        // `next` runs through the entries alongside the runs, which works because both follow the
        // order of the map.
        for (std::uint32_t i = 0; i < count; ++i, ++next) {
            appendPadded(text, next->second.offset, 10);
            appendPadded(text, next->second.generation, 5);
            text += next->second.kind == GAXRefEntry::Free ? "f\r\n" : "n\r\n";
        }
    }
    return text;
}

std::string GAFileWriter::MakeTrailerEntries(std::uint32_t size, std::uint64_t previous) const
{
    std::string text;
    WriteEntries(document_.GetTrailer(), {}, {}, text);
    text += "/Size " + std::to_string(size);
    return previous == 0 ? text : text + "/Prev " + std::to_string(previous);
}

std::string GAFileWriter::MakeEnd(std::uint64_t startXRef)
{
    return "\rstartxref\r" + std::to_string(startXRef) + "\r%%EOF\r\n";
}

// Writes the highest byte first: 0x1234 at width 2 gives 0x12, then 0x34. Bits above the width are
// dropped, so the caller must choose it large enough.
static void appendField(std::string &row, std::uint64_t value, int width)
{
    while (width-- > 0)
        row.push_back(static_cast<char>(value >> 8 * width));
}

// The stream takes the first number behind all others, and is never encrypted.
void GAFileWriter::WriteXRefStream(std::uint32_t size, std::uint64_t previous, GOutStream &out)
{
    const std::uint64_t start = out.GetPosition() + 1;
    // The stream lists itself, so its entry must exist before the rows and runs are made.
    entries_[size] = {.kind = GAXRefEntry::InUse, .offset = start};
    // The width in whole bytes for the largest value: a start of 70000 needs 17 bits, hence 3
    // bytes. `size` counts too, as the second field of a compressed entry is the number of an
    // object stream.
    const int width = (static_cast<int>(std::bit_width(std::max<std::uint64_t>(start, size))) + 7) / 8;
    std::string rows;
    for (const auto &[number, entry] : entries_) {
        // The format numbers the types 0 for free, 1 for in use and 2 for compressed, so
        // GAXRefEntry must list its kinds in this order.
        appendField(rows, entry.kind - GAXRefEntry::Free, 1);
        appendField(rows, entry.offset, width);
        appendField(rows, entry.kind == GAXRefEntry::Compressed ? entry.index : entry.generation, 2);
    }
    std::string dict = MakeTrailerEntries(size + 1, previous) + "/Type/XRef/W[1 " + std::to_string(width) + " 2]/Index[";
    for (const auto &[first, count] : findRuns(entries_))
        dict += std::to_string(first) + " " + std::to_string(count) + " ";
    // Replaces the last space. There is at least one run, that of the stream itself.
    dict.back() = ']';
    out.Write(makeFlateStream({size, 0}, dict, Deflate(rows)));
}
