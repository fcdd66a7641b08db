#include "pdf/objects/writer.h"

#include "foundation/filters/flate.h"
#include "pdf/objects/document_core.h"
#include "pdf/objects/duplicates.h"
#include "pdf/objects/packing.h"

#include <algorithm>
#include <limits>

GADocWriter::GADocWriter(const GADoc &document, bool mergeDuplicates, const GAStandardSecurityHandler *security)
    : GAFileSyntax(security), document_(document), mergeDuplicates_(mergeDuplicates), security_(security)
{
}

// ---- What is written, and under which numbers

static void collectReferences(const GAObject &stored, std::vector<GAObjectID> &references)
{
    if (GANode::IsReference(stored)) {
        references.push_back(GANode::IDOf(stored));
    } else if (stored.IsArray()) {
        for (const GAObject &element : GANode::Of<GAArrayNode>(stored).elements)
            collectReferences(element, references);
    } else if (stored.IsDict() || stored.GetType() == GAType::Stream) {
        const bool isStream = !stored.IsDict();
        for (const auto &[key, value] : GANode::Of<GADictNode>(GADict(stored)).entries)
            if (!isStream || !(key == kNameLength)) // the writer counts the bytes itself
                collectReferences(value, references);
    }
}

void GADocWriter::Gather()
{
    GADocCore &core = GANode::Of(document_.GetTrailer())->link.NeedCore();
    std::vector<bool> met(document_.GetMaxObjectNumber() + 1);
    std::vector<GAObjectID> waiting, references;
    const auto enqueue = [&](const GAObject &object) {
        references.clear();
        collectReferences(object, references);
        waiting.insert(waiting.end(), references.rbegin(), references.rend());
    };
    enqueue(document_.GetTrailer());
    while (!waiting.empty()) {
        const GAObjectID id = waiting.back();
        waiting.pop_back();
        if (id.number >= met.size() || met[id.number])
            continue;
        met[id.number] = true;
        const GAObject object = core.Resolve(id);
        if (!object.IsIndirect() || object.GetObjectNumber() != id.number)
            continue;
        objects_.push_back(object);
        enqueue(object);
    }
}

// The catalog's metadata come last, where other programs look for them.
static void moveToEnd(std::vector<GAObject> &objects, const GAObject &object)
{
    const auto place = std::ranges::find_if(objects, [&object](const GAObject &other) { return other.IsSame(object); });
    if (place != objects.end())
        std::rotate(place, place + 1, objects.end());
}

void GADocWriter::Number()
{
    const std::optional<GADict> root = document_.GetTrailer().FindDict(kNameRoot);
    if (root && root->HasKey(kNameMetadata))
        moveToEnd(objects_, root->Get(kNameMetadata));
    std::optional<GADuplicates> duplicates;
    if (mergeDuplicates_)
        duplicates.emplace(objects_);
    const auto isKept = [&](const GAObject &object) {
        return !duplicates || duplicates->GetKept(object.GetObjectNumber()) == object.GetObjectNumber();
    };
    numbers_.resize(document_.GetMaxObjectNumber() + 1);
    std::uint32_t last = 0;
    for (const GAObject &object : objects_)
        if (isKept(object))
            numbers_[object.GetObjectNumber()] = ++last;
    if (duplicates)
        for (const GAObject &object : objects_)
            numbers_[object.GetObjectNumber()] = numbers_[duplicates->GetKept(object.GetObjectNumber())];
    std::erase_if(objects_, [&](const GAObject &object) { return !isKept(object); });
    places_.resize(last + 1);
}

std::uint32_t GADocWriter::NumberFor(GAObjectID id) const
{
    return id.number < numbers_.size() ? numbers_[id.number] : 0;
}

// ---- The file

static std::string makeHeader(GAVersion version)
{
    std::string header = "%PDF-" + std::to_string(version.major) + "." + std::to_string(version.minor) + "\r%";
    for (int byte = 0x80; byte < 0x100; byte += 4) // says to everybody that this is no text
        header.push_back(static_cast<char>(byte));
    return header + "\r";
}

void GADocWriter::WriteFull(GOutStream &out)
{
    Gather();
    Number();
    out.Write(makeHeader(document_.GetVersion()));
    const auto packed =
        std::ranges::stable_partition(objects_, [](const GAObject &object) { return !GANode::Of(object)->packed; });
    for (const GAObject &object : std::span(objects_.begin(), packed.begin()))
        WriteObject(object, out);
    constexpr std::size_t together = 100;
    for (std::span<const GAObject> rest(packed); !rest.empty(); rest = rest.subspan(std::min(together, rest.size())))
        WritePacked(rest.first(std::min(together, rest.size())), out);
    out.Write(" ");
    constexpr std::uint64_t longestOffset = 9'999'999'999;
    if (packed.empty() && out.GetPosition() <= longestOffset)
        WriteTable(out);
    else
        WriteXRefStream(out);
}

static std::string makeObjectHead(GAObjectID id)
{
    return "\r" + std::to_string(id.number) + " 0 obj";
}

void GADocWriter::WriteObject(const GAObject &object, GOutStream &out)
{
    const GAObjectID id{numbers_[object.GetObjectNumber()], 0};
    places_[id.number] = {1, out.GetPosition() + 1, 0};
    if (object.GetType() == GAType::Stream)
        return WriteStream(PackStream(GAStream(object)), id, out);
    std::string text = makeObjectHead(id);
    const bool isEncryptDict = security_ && object.IsSame(document_.GetTrailer().Get(kNameEncrypt));
    Write(GANode::Inner(object), isEncryptDict ? GAObjectID() : id, text);
    out.Write(text += "\rendobj");
}

void GADocWriter::WriteStream(const GAStream &stream, GAObjectID id, GOutStream &out)
{
    GBytes data = stream.GetStoredData();
    if (security_ && GADocCore::IsEncrypted(stream.GetDict(), *security_))
        data =
            GBytes(security_->NewEncryptStream(NewMemoryInStream(data), id)->ReadAll(std::numeric_limits<std::uint64_t>::max()));
    std::string head = makeObjectHead(id);
    WriteStreamDict(stream, data.Size(), id, head);
    out.Write(head += "\rstream\n");
    out.Write(data.View());
    relief_.HasUsed(data);
    out.Write("\rendstream\rendobj");
}

void GADocWriter::WritePacked(std::span<const GAObject> objects, GOutStream &out)
{
    const GAObjectID id{static_cast<std::uint32_t>(places_.size()), 0};
    std::string head, body;
    for (std::uint32_t index = 0; const GAObject &object : objects) {
        const std::uint32_t number = numbers_[object.GetObjectNumber()];
        head += std::to_string(number) + " " + std::to_string(body.size()) + " ";
        Write(GANode::Inner(object), {}, body); // encrypted as a whole, not string by string
        places_[number] = {2, id.number, index++};
    }
    places_.push_back({1, out.GetPosition() + 1, 0});
    std::string data = Deflate(head + body);
    if (security_)
        data =
            security_->NewEncryptStream(NewMemoryInStream(GBytes(data)), id)->ReadAll(std::numeric_limits<std::uint64_t>::max());
    out.Write(makeObjectHead(id) + "\r<< /Type /ObjStm /N " + std::to_string(objects.size()) + " /First " +
              std::to_string(head.size()) + " /Filter /FlateDecode /Length " + std::to_string(data.size()) + "\r>>\rstream\n");
    out.Write(data);
    out.Write("\rendstream\rendobj");
}

// ---- Cross-reference and trailer

static std::string makeTableLine(std::uint64_t offset, const char *rest)
{
    std::string digits = std::to_string(offset);
    return std::string(10 - digits.size(), '0') + digits + rest;
}

static std::string makeEnd(std::uint64_t xref)
{
    return "\rstartxref\r" + std::to_string(xref) + "\r%%EOF\r\n";
}

void GADocWriter::WriteTable(GOutStream &out)
{
    const std::uint64_t start = out.GetPosition();
    std::string text = "xref\r0 " + std::to_string(places_.size()) + "\r" + makeTableLine(0, " 65535 f\r\n");
    for (std::size_t number = 1; number < places_.size(); ++number)
        text += makeTableLine(places_[number].where, " 00000 n\r\n");
    text += "trailer<<";
    WriteEntries(document_.GetTrailer(), {}, {}, text);
    out.Write(text += "/Size " + std::to_string(places_.size()) + ">>" + makeEnd(start));
}

static void appendField(std::string &row, std::uint64_t value, int width)
{
    while (width-- > 0)
        row.push_back(static_cast<char>(value >> 8 * width));
}

void GADocWriter::WriteXRefStream(GOutStream &out)
{
    const std::uint64_t start = out.GetPosition();
    const GAObjectID id{static_cast<std::uint32_t>(places_.size()), 0};
    places_.push_back({1, start, 0});
    int width = 1;
    while (width < 8 && start >> 8 * width != 0)
        ++width;
    std::string rows;
    for (const Place &place : places_) {
        appendField(rows, place.type, 1);
        appendField(rows, place.where, width);
        appendField(rows, place.index, 1);
    }
    const std::string data = Deflate(rows);
    std::string text = std::to_string(id.number) + " 0 obj<<";
    WriteEntries(document_.GetTrailer(), {}, {}, text);
    text += "/Type/XRef/Size " + std::to_string(places_.size()) + "/W[1 " + std::to_string(width) +
            " 1]/Filter/FlateDecode/Length " + std::to_string(data.size()) + ">>\rstream\n";
    out.Write(text += data);
    out.Write("\rendstream\rendobj" + makeEnd(start));
}
