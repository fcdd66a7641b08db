/*
 * Copies values into a document, with a strategy's Decide and Replace choosing what happens to
 * each entry. CopyLater makes an empty copy, records it and puts it on a waiting list; FillWaiting
 * takes containers off the list, and Fill copies their entries, which may add more. Because a copy
 * is recorded before it is filled, cycles close on the copy and a shared indirect object is copied
 * once. The records last as long as the strategy, so later calls on it reuse earlier copies.
 */
#include "pdf/objects/copy.h"

#include "pdf/objects/compare.h"
#include "pdf/objects/document_core.h"

#include <algorithm>
#include <unordered_map>

struct GACloneStrategy::Imp
{
    // The copies made from one document, by object number.
    struct Source
    {
        GADocLink document;
        std::unordered_map<std::uint32_t, GAObject> copies;
    };
    // A container whose copy is still empty.
    struct Task
    {
        GAObject source;
        GAObject copy;
    };

    explicit Imp(const GADoc &target) : target(target), link(GANode::Of(target.GetTrailer())->link) {}
    const GAObject *Find(const GADocLink &document, std::uint32_t number) const;
    void Record(const GADocLink &document, std::uint32_t number, const GAObject &copy);

    GADoc target;
    GADocLink link;
    // Object numbers repeat from one document to another, so each source document has its own map.
    std::vector<Source> sources;
    std::vector<Task> waiting;

    // True while the waiting containers are being filled.
    bool isFilling = false;
};

// The result points into the map, so the object should be copied out before the next Record.
const GAObject *GACloneStrategy::Imp::Find(const GADocLink &document, std::uint32_t number) const
{
    const auto source = std::ranges::find(sources, document, &Source::document);
    if (source == sources.end())
        return nullptr;
    const auto copy = source->copies.find(number);
    return copy == source->copies.end() ? nullptr : &copy->second;
}

void GACloneStrategy::Imp::Record(const GADocLink &document, std::uint32_t number, const GAObject &copy)
{
    auto source = std::ranges::find(sources, document, &Source::document);
    if (source == sources.end())
        source = sources.insert(source, {document, {}});
    // A later record replaces an earlier one for the same object.
    source->copies.insert_or_assign(number, copy);
}

GACloneStrategy::GACloneStrategy(const GADoc &target) : imp_(std::make_unique<Imp>(target)) {}

GACloneStrategy::~GACloneStrategy() = default;

GACopy GACloneStrategy::Decide(GNameAtom, const GAObject &)
{
    return GACopy::Deep;
}

GAObject GACloneStrategy::Replace(GNameAtom, const GAObject &)
{
    return {};
}

void GACloneStrategy::RecordCopy(const GAObject &source, const GAObject &copy)
{
    // A direct object has no number to be found by, so it is copied anew wherever it is met.
    if (source.IsIndirect())
        imp_->Record(GANode::Of(source)->link, source.GetObjectNumber(), copy);
}

std::optional<GAObject> GACloneStrategy::FindCopy(const GAObject &source) const
{
    const GAObject *const copy = source.IsIndirect() ? imp_->Find(GANode::Of(source)->link, source.GetObjectNumber()) : nullptr;
    return copy ? std::optional(*copy) : std::nullopt;
}

// Goes by the number in each reference without following it. Direct elements and those not copied
// yet are left out, so positions do not match the source.
std::vector<GAObject> GACloneStrategy::FindCopiesOfElements(const GAArray &source) const
{
    std::vector<GAObject> copies;
    const auto &array = GANode::Of<GAArrayNode>(source);
    for (const GAObject &stored : array.elements)
        if (GANode::IsReference(stored))
            if (const GAObject *const copy = imp_->Find(array.link, GANode::IDOf(stored).number))
                copies.push_back(*copy);
    return copies;
}

namespace {
// Keeps containers waiting for as long as it lives.
class FillingGuard
{
public:
    explicit FillingGuard(bool &isFilling) : isFilling_(isFilling), before_(std::exchange(isFilling, true)) {}
    // Restores the former value instead of false, so that an inner guard, such as the one around
    // Replace, does not end the waiting while FillWaiting is still at work further out.
    ~FillingGuard() { isFilling_ = before_; }
    FillingGuard(const FillingGuard &) = delete;
    FillingGuard &operator=(const FillingGuard &) = delete;

private:
    bool &isFilling_;
    const bool before_;
};
} // namespace

// Containers wait in a list until it is their turn: however long a chain of objects is, it takes no stack.
GAObject GACloneStrategy::Clone(const GAObject &source)
{
    const GAObject copy = CopyLater(source);
    FillWaiting();
    return copy;
}

GAObject GACloneStrategy::CloneEntry(GNameAtom key, const GAObject &source)
{
    // An object copied before keeps its copy, and Decide is not asked again.
    const auto known = FindCopy(source);
    const GAObject copy = known ? *known : CopyEntry(key, source);
    FillWaiting();
    return copy;
}

GAObject GACloneStrategy::CloneUnlessPresent(const GAObject &source)
{
    // The search may compare the value with every object of the target, so it is made only for an
    // indirect object without a copy. Recording the match leads later references to the same
    // object.
    const bool isNew = source.IsIndirect() && !FindCopy(source);
    const GAObject present = isNew ? FindEqualObject(source, imp_->target) : GAObject();
    if (present.IsNull())
        return Clone(source);
    RecordCopy(source, present);
    return present;
}

void GACloneStrategy::FillWaiting()
{
    // A nested call leaves the list to the outer one, which keeps the stack flat. What it returns
    // may therefore still be empty.
    if (imp_->isFilling)
        return;
    const FillingGuard guard(imp_->isFilling);
    while (!imp_->waiting.empty()) {
        // The task is taken off the list before Fill, which may add tasks and so move the vector's
        // storage.
        const auto [from, to] = std::move(imp_->waiting.back());
        imp_->waiting.pop_back();
        Fill(from, to);
    }
}

// Arrays and dictionaries come out empty for Fill. Strings are complete at once, and a stream has
// its data but not yet its entries.
static GAObject makeEmpty(const GAObject &source)
{
    switch (source.GetType()) {
    case GAType::String:
        return GAString(GAString(source).GetBytes(), GAString(source).IsHex());
    case GAType::Array:
        return GAArray();
    case GAType::Dict:
        return GADict();
    case GAType::Stream: {
        const GAObject copy = GANode::Handle(new GAStreamNode(GADict()));
        GANode::Of<GAStreamNode>(copy).data = GANode::Of<GAStreamNode>(source).GetData();
        return copy;
    }
    default:
        return GANode::Inner(source);
    }
}

GAObject GACloneStrategy::CopyLater(const GAObject &source)
{
    if (const auto known = FindCopy(source))
        return *known;
    GAObject copy = makeEmpty(source);
    if (source.IsIndirect()) {
        // From here on the copy is the object in the target, and that one is recorded and filled,
        // not the loose value made above.
        copy = imp_->target.AddIndirect(copy);
        GANode::Of(copy)->packed = GANode::Of(source)->packed;
        RecordCopy(source, copy);
    } else if (copy.IsArray() || copy.IsDict()) {
        // A direct container is not added to the document by itself, so it is given the document's
        // link here.
        GANode::Of<GAContainerNode>(copy).JoinDocument(imp_->link);
    }
    if (source.GetType() >= GAType::Array)
        imp_->waiting.push_back({source, copy});
    return copy;
}

GAObject GACloneStrategy::CopyInside(const GAObject &container, GNameAtom key, const GAObject &stored)
{
    // The number in the reference is looked up first, so an object with a copy need not be
    // followed or decided on again.
    const auto &holder = GANode::Of<GAContainerNode>(container);
    if (GANode::IsReference(stored))
        if (const GAObject *const copy = imp_->Find(holder.link, GANode::IDOf(stored).number))
            return *copy;
    return CopyEntry(key, holder.Follow(stored));
}

GAObject GACloneStrategy::CopyEntry(GNameAtom key, const GAObject &value)
{
    switch (Decide(key, value)) {
    case GACopy::Deep:
        return CopyLater(value);
    case GACopy::Shallow:
        // An indirect value stays the same object, shared with the source, while a direct one gets
        // a copy of its own.
        return value.IsIndirect() ? value : CopyLater(value);
    case GACopy::Skip:
        // In an array this null is appended like any element, so those after it keep their
        // positions.
        return {};
    case GACopy::Replace:
        break;
    }
    // What the value holds may lead back to it, and must then find its replacement.
    const FillingGuard guard(imp_->isFilling);
    // Containers cloned from within Replace come back empty and are filled only after the
    // replacement is recorded, so Replace must not rely on their contents.
    const GAObject replacement = Replace(key, value);
    RecordCopy(value, replacement);
    return replacement;
}

void GACloneStrategy::Fill(const GAObject &source, const GAObject &copy)
{
    if (source.IsArray()) {
        // Goes over the stored elements, not the followed ones, so that CopyInside can see which
        // are references.
        for (const GAObject &stored : GANode::Of<GAArrayNode>(source).elements)
            GAArray(copy).Append(CopyInside(source, {}, stored));
        return;
    }
    const GADict from(source);
    GADict to(copy);
    // The source may be a stream here. Its length is then written as a direct number taken from
    // the stored data, so a separate length object is not copied for it; in a plain dictionary the
    // same key is copied like any other.
    for (const auto &[key, stored] : GANode::Of<GADictNode>(from).entries) {
        // A stream's stated length may be wrong or unreadable.
        if (key == kNameLength && !source.IsDict())
            to.Put(key, static_cast<std::int64_t>(GAStream(source).GetStoredData().Size()));
        else
            to.Put(key, CopyInside(from, key, stored));
    }
}

// Tries the numbers in rising order, so the lowest match wins. The value itself is passed over,
// which allows a search for duplicates within its own document. Null means that there is none.
GAObject FindEqualObject(const GAObject &value, const GADoc &document)
{
    for (std::uint32_t number = 1; number <= document.GetMaxObjectNumber(); ++number)
        if (GAObject other = GANode::Of(document.GetTrailer())->link.NeedCore().FindLoaded(number);
            !other.IsNull() && !other.IsSame(value) && IsEquivalent(value, other))
            return other;
    return {};
}

GAObject CopyToDocument(const GAObject &value, const GADoc &document)
{
    // A value without a node belongs to no document and can be used as it is. One linked elsewhere
    // is cloned in depth. Within the same document an indirect object is simply shared, and a
    // direct one is cloned so that two holders do not share it.
    const GANode *node = GANode::Of(value);
    if (!node)
        return value;
    if (node->link != GANode::Of(document.GetTrailer())->link)
        return GACloneStrategy(document).Clone(value);
    return value.IsIndirect() ? value : GAShallowCloneStrategy(document).Clone(value);
}

void CopyEntries(const GADict &source, GADict target, GACloneStrategy &strategy)
{
    if (source.IsSame(target))
        return;
    // All clones are made before the target is emptied, because the source may lie inside the
    // target, and because a clone that throws then leaves the target's entries in place.
    std::vector<std::pair<GNameAtom, GAObject>> copies;
    GNameAtom key;
    GAObject value;
    for (GADictIterator entries(source); entries.Next(key, value);)
        copies.emplace_back(key, strategy.Clone(value));
    target.RemoveAll();
    for (const auto &copy : copies)
        target.Put(copy.first, copy.second);
}
