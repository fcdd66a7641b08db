/*
 * Writes a whole document in one pass. Objects are gathered, ordered, merged and numbered before
 * the first byte goes out, since a reference can be written only once its target has a number.
 * Plain objects come first, then the packed ones in groups, then the cross-references.
 */
#include "pdf/objects/writer.h"

#include "foundation/events/progress.h"
#include "pdf/objects/node.h"

#include <algorithm>

// The catalog's metadata come last, where other programs look for them.
static void moveMetadataToEnd(std::vector<GAObject> &objects, const GADict &trailer)
{
    const std::optional<GADict> root = trailer.FindDict(kNameRoot);
    const GAObject metadata = root ? root->Get(kNameMetadata) : GAObject();
    const auto place = std::ranges::find_if(objects, [&metadata](const GAObject &other) { return other.IsSame(metadata); });
    // Later objects move up by one place: A, M, B, C becomes A, B, C, M.
    if (place != objects.end())
        std::rotate(place, place + 1, objects.end());
}

void GADocWriter::WriteFull(GOutStream &out)
{
    std::vector<GAObject> objects = Gather();
    moveMetadataToEnd(objects, document_.GetTrailer());
    MergeDuplicates(objects);
    std::uint32_t next = 1;
    for (const GAObject &object : objects)
        IDOf(object) = {next++, 0};

    const GProgressStep step(writingWeight);
    out.Write(MakeHeader());
    entries_[0] = freeListHead;
    // The numbers are already given, so this split changes only the place in the file.
    const auto packed =
        std::ranges::stable_partition(objects, [](const GAObject &object) { return !GANode::Of(object)->packed; });
    WriteObjects(std::span(objects.begin(), packed.begin()), out);
    constexpr std::size_t together = 100;
    // With 250 packed objects this makes streams of 100, 100 and 50, numbered after the last
    // object.
    for (std::span<const GAObject> rest(packed); !rest.empty(); rest = rest.subspan(std::min(together, rest.size())))
        WritePacked(rest.first(std::min(together, rest.size())), {next++, 0}, out);
    WriteXRef(packed.empty(), next, 0, out);
}

void GADocWriter::WritePacked(std::span<const GAObject> objects, GAObjectID id, GOutStream &out)
{
    std::string head;
    std::string body;
    for (std::uint32_t index = 0; const GAObject &object : objects) {
        const std::uint32_t number = IDOf(object).number;
        // Offsets count from the start of the body. Objects 7 and 9, the first 20 bytes long, give
        // the head "7 0 9 20 " and thus a First of 9.
        head += std::to_string(number) + " " + std::to_string(body.size()) + " ";
        // An object stream is encrypted as a whole, so its strings are not.
        Write(GANode::Inner(object), {}, body);
        entries_[number] = {.kind = GAXRefEntry::Compressed, .index = index++, .offset = id.number};
        written_.push_back(object);
    }
    entries_[id.number] = {.kind = GAXRefEntry::InUse, .offset = out.GetPosition() + 1};
    WriteOwnStream(id, "/Type/ObjStm/N " + std::to_string(objects.size()) + "/First " + std::to_string(head.size()), head + body,
                   out);
}
