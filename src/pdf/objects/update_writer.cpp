/*
 * Chooses the objects for an incremental update and writes them with a new cross-reference
 * section. The constructor does the choosing in a fixed order: free the deleted numbers, merge
 * duplicates, collect the changed objects, then number the new ones that can be reached from them
 * or from the trailer. Number 0 in ids_ marks an object that has no place in the file yet.
 * MakeUpdate then only serializes the result.
 */
#include "pdf/objects/update_writer.h"

#include "foundation/events/progress.h"
#include "pdf/objects/document_core.h"

#include <algorithm>

namespace {
// Collects bytes that will follow others, so that positions count from the start of those.
class AppendedBytes : public GMemoryOutStream
{
public:
    explicit AppendedBytes(std::uint64_t start) { position_ = start; }
};
} // namespace

GAUpdateWriter::GAUpdateWriter(const GADoc &document, bool mergeDuplicates, const GAStandardSecurityHandler *security)
    : GAFileWriter(document, mergeDuplicates, security), reusable_(core_.GetCurrentXRef().GetFreeIDs()),
      size_(core_.GetCurrentXRef().GetSize())
{
    std::ranges::reverse(reusable_);
    ids_ = core_.GetIDsInFile();
    FreeDeletedNumbers();
    if (mergeDuplicates_) {
        std::vector<GAObject> all = Gather();
        // Objects that the file already has move to the front in unchanged order, and the count
        // passed on tells where the new ones begin.
        const auto added =
            std::ranges::stable_partition(all, [this](const GAObject &object) { return IDOf(object).number != 0; });
        MergeDuplicates(all, all.size() - added.size());
    }
    objects_ = FindChanged();
    AddNewObjects(document_.GetTrailer());
    // AddNewObjects appends to objects_ while this loop runs, so new objects are searched in turn.
    // An index and a copy of the element stay valid when the vector reallocates; an iterator or a
    // reference would not.
    for (std::size_t i = 0; i < objects_.size(); ++i)
        AddNewObjects(GAObject(objects_[i]));
}

void GAUpdateWriter::FreeDeletedNumbers()
{
    for (const std::uint32_t number : core_.deleted) {
        if (number >= ids_.size() || ids_[number].number == 0)
            continue;
        // The generation goes up so that old references do not match a later object with this
        // number. It stops at the generation of the list head.
        const GAObjectID id = std::exchange(ids_[number], {});
        const int generation = std::min<int>(id.generation + 1, freeListHead.generation);
        entries_[id.number] = {.kind = GAXRefEntry::Free, .generation = static_cast<std::uint16_t>(generation)};
    }
}

std::vector<GAObject> GAUpdateWriter::FindChanged()
{
    std::vector<GAObject> changed;
    // New objects are left out here. They are written only if AddNewObjects reaches them.
    for (const GAObject &object : core_.GetLoadedObjects())
        if (IDOf(object).number != 0 && (GANode::Of(object)->changed || RefersToNewObject(object)))
            changed.push_back(object);
    return changed;
}

// An unchanged object does so when an earlier save has written an equal object in the place of the one that it refers to.
bool GAUpdateWriter::RefersToNewObject(const GAObject &object)
{
    std::vector<GAObjectID> references;
    CollectReferences(object, references);
    return std::ranges::any_of(references, [this](GAObjectID id) {
        const GAObject target = core_.FindLoaded(id.number);
        return target.IsIndirect() && IDOf(target).number == 0;
    });
}

void GAUpdateWriter::AddNewObjects(const GAObject &referrer)
{
    std::vector<GAObjectID> references;
    CollectReferences(referrer, references);
    for (const GAObjectID reference : references) {
        const GAObject object = GetKept(core_.Resolve(reference));
        if (object.IsIndirect() && IDOf(object).number == 0) {
            // The number is set before anything else looks at the object, so a second reference or
            // a cycle does not add it again.
            IDOf(object) = TakeNumber();
            objects_.push_back(object);
        }
    }
}

GAObjectID GAUpdateWriter::TakeNumber()
{
    if (reusable_.empty())
        return {size_++, 0};
    const GAObjectID id = reusable_.back();
    reusable_.pop_back();
    return id;
}

// The numbers freed now go in front of those that are still free.
void GAUpdateWriter::LinkFreeNumbers()
{
    // Runs after all numbers are taken, as reusable_ then holds only what is still free. If 4 and
    // 9 were freed and 6 is the smallest left over, 9 points to 6, 4 to 9 and the head to 4.
    entries_[0] = freeListHead;
    std::uint64_t next = reusable_.empty() ? 0 : reusable_.back().number;
    for (auto entry = entries_.rbegin(); entry != entries_.rend(); ++entry)
        if (entry->second.kind == GAXRefEntry::Free)
            entry->second.offset = std::exchange(next, entry->first);
}

std::string GAUpdateWriter::MakeUpdate()
{
    const GProgressStep step(mergeDuplicates_ ? writingWeight : 1);
    const GAXRef &xref = core_.GetCurrentXRef();
    // Offsets count from the header: a file of 1000 bytes with 8 in front of its header goes on at
    // 992.
    AppendedBytes out(core_.GetCurrentFile().Size() - core_.GetHeaderOffset());
    WriteObjects(objects_, out);
    LinkFreeNumbers();
    WriteXRef(xref.HasClassicTable(), size_, xref.GetStartXRef(), out);
    return out.TakeBytes();
}
