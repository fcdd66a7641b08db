#include "pdf/objects/duplicates.h"

#include "pdf/objects/compare.h"
#include "pdf/objects/hash.h"
#include "pdf/objects/memory_relief.h"
#include "pdf/objects/node.h"

#include <algorithm>
#include <bit>
#include <set>

// Every object starts in a class of its own content, references left out. Round by round it is told apart by the classes
// of what it refers to, until the number of classes stands still.
namespace {
class Refinement
{
public:
    explicit Refinement(std::span<const GAObject> objects);
    std::unordered_map<std::uint32_t, std::uint32_t> Run();

private:
    struct Item
    {
        std::uint64_t hash = 0;
        // The objects that it refers to, as indices of items_.
        std::vector<std::uint32_t> targets;
    };

    void AddContent(const GAObject &stored, Item &item);
    void SetListsApart(const GAObject &owner);
    void AddStreamData();
    void Refine();
    std::vector<std::uint64_t> GetNextHashes() const;
    // Drops the objects that are alone in their class, and returns the number of classes left.
    std::size_t KeepShared();
    void SetUndecidedApart();
    // Gives the object a hash that no other one has.
    void SetApart(std::uint32_t item) { items_[item].hash = MixHash(item, apartSeed); }
    static constexpr std::uint64_t apartSeed = 0x5851f42d4c957f2d;

    // Separates objects that only share a hash, and returns true when there were some.
    bool SetUnequalApart();
    bool AreEqual(const GAObject &a, const GAObject &b);
    bool AreDictsEqual(const GAObject &a, const GAObject &b);
    bool HaveEqualData(const GAStream &a, const GAStream &b);
    std::uint64_t ClassOf(const GAObject &reference) const;

    std::span<const GAObject> objects_;
    // The indices of items_, by object number.
    std::unordered_map<std::uint32_t, std::uint32_t> places_;
    std::vector<Item> items_;
    GAMemoryRelief relief_;
    // The objects whose class has other members, sorted by class.
    std::vector<std::uint32_t> shared_;
};
} // namespace

static bool isNeverEqual(const GAObject &object)
{
    if (!object.IsDict())
        return false;
    static const std::set<std::uint32_t> kinds = [] {
        std::set<std::uint32_t> all;
        for (const char *name :
             {"Page",           "Pages",  "Annot",     "OCG",       "Text",        "Link",      "FreeText", "Line",
              "Square",         "Circle", "Highlight", "Underline", "Squiggly",    "StrikeOut", "Stamp",    "Popup",
              "FileAttachment", "Sound",  "Movie",     "Widget",    "PrinterMark", "TrapNet",   "Polygon",  "PolyLine",
              "Caret",          "Screen", "Ink",       "Watermark", "3D",          "Redact"})
            all.insert(GNameAtom(name).GetIndex());
        return all;
    }();
    for (const GNameAtom key : {kNameType, kNameSubtype})
        if (const GAObject kind = GADict(object).Get(key);
            kind.GetType() == GAType::Name && kinds.contains(kind.GetName().GetIndex()))
            return true;
    return false;
}

Refinement::Refinement(std::span<const GAObject> objects) : objects_(objects), items_(objects.size())
{
    places_.reserve(objects.size());
    for (std::uint32_t i = 0; i < objects.size(); ++i)
        places_.emplace(objects[i].GetObjectNumber(), i);
    for (std::uint32_t i = 0; i < objects.size(); ++i) {
        const GAObject &object = objects[i];
        if (isNeverEqual(object)) {
            SetApart(i);
            SetListsApart(object);
            continue;
        }
        AddContent(GANode::Inner(object), items_[i]);
        if (object.GetType() == GAType::Stream)
            items_[i].hash = MixHash(items_[i].hash, GAStream(object).GetStoredData().Size());
        shared_.push_back(i);
    }
}

// Programs add comments and contents to the lists that a page has. Another page with the same lists would get them, too.
void Refinement::SetListsApart(const GAObject &owner)
{
    for (const GADictNode::Entry &entry : GANode::Of<GADictNode>(owner).entries) {
        const auto place = GANode::IsReference(entry.value) ? places_.find(GANode::IDOf(entry.value).number) : places_.end();
        if (place != places_.end() && objects_[place->second].IsArray())
            SetApart(place->second);
    }
}

// A stream's Length may be wrong or missing; its data are compared instead. In any other dictionary the entry counts.
static bool isStreamLength(const GAObject &owner, GNameAtom key)
{
    return key == kNameLength && owner.GetType() == GAType::Stream;
}

void Refinement::AddContent(const GAObject &stored, Item &item)
{
    const auto add = [&item](std::uint64_t value) { item.hash = MixHash(item.hash, value); };
    if (GANode::IsReference(stored)) {
        // Any number will do that sets references apart from other content.
        constexpr std::uint64_t referenceMark = 0x14057b7ef767814f;
        const auto place = places_.find(GANode::IDOf(stored).number);
        add(referenceMark);
        // A reference to an object that is not compared is only equal to one with the same number.
        if (place != places_.end())
            item.targets.push_back(place->second);
        else
            add(GANode::IDOf(stored).number);
        return;
    }
    add(static_cast<std::uint64_t>(stored.GetType()));
    switch (stored.GetType()) {
    case GAType::Null:
        break;
    case GAType::Bool:
        add(stored.AsBool());
        break;
    case GAType::Number:
        // Adding zero turns -0 into 0, which is equal but has other bits.
        add(std::bit_cast<std::uint64_t>(stored.GetReal() + 0.0));
        break;
    case GAType::Name:
        add(stored.GetName().GetIndex());
        break;
    case GAType::String:
        add(HashBytes(GAString(stored).GetBytes()));
        break;
    case GAType::Array:
        for (const GAObject &element : GANode::Of<GAArrayNode>(stored).elements)
            AddContent(element, item);
        add(0);
        break;
    case GAType::Dict:
    case GAType::Stream: {
        // In the order of the keys, so that the order of the entries does not count.
        std::vector<const GADictNode::Entry *> entries;
        for (const auto &entry : GANode::Of<GADictNode>(GADict(stored)).entries)
            if (!isStreamLength(stored, entry.key))
                entries.push_back(&entry);
        std::ranges::sort(entries, {}, [](const auto *entry) { return entry->key.GetIndex(); });
        for (const auto *entry : entries) {
            add(entry->key.GetIndex());
            AddContent(entry->value, item);
        }
        add(0);
    }
    }
}

std::size_t Refinement::KeepShared()
{
    std::vector<std::pair<std::uint64_t, std::uint32_t>> members;
    members.reserve(shared_.size());
    for (const std::uint32_t i : shared_)
        members.emplace_back(items_[i].hash, i);
    std::ranges::sort(members);
    shared_.clear();
    std::size_t classes = 0;
    for (std::size_t first = 0, end = 0; first < members.size(); first = end) {
        while (end < members.size() && members[end].first == members[first].first)
            ++end;
        if (end - first < 2)
            continue;
        ++classes;
        for (std::size_t i = first; i < end; ++i)
            shared_.push_back(members[i].second);
    }
    return classes;
}

// Most streams of the same length differ in a few bytes from their middle; the others are read whole.
void Refinement::AddStreamData()
{
    constexpr std::size_t sampleSize = 64;
    const auto addToStreams = [this](auto hashOf) {
        for (const std::uint32_t i : shared_)
            if (objects_[i].GetType() == GAType::Stream) {
                GAStreamData &data = *GANode::Of<GAStreamNode>(objects_[i]).GetData();
                items_[i].hash = MixHash(items_[i].hash, hashOf(data));
                relief_.HasUsed(data.bytes);
            }
        KeepShared();
    };
    addToStreams([](const GAStreamData &data) { return HashBytes(data.bytes.View().substr(data.bytes.Size() / 2, sampleSize)); });
    addToStreams([](GAStreamData &data) { return data.GetHash(); });
}

std::vector<std::uint64_t> Refinement::GetNextHashes() const
{
    std::vector<std::uint64_t> next;
    next.reserve(shared_.size());
    for (const std::uint32_t i : shared_) {
        std::uint64_t hash = items_[i].hash;
        for (const std::uint32_t target : items_[i].targets)
            hash = MixHash(hash, items_[target].hash);
        next.push_back(hash);
    }
    return next;
}

void Refinement::Refine()
{
    constexpr int mostRounds = 32;
    std::size_t classes = KeepShared();
    for (int round = 0; round < mostRounds; ++round) {
        const std::vector<std::uint64_t> next = GetNextHashes();
        for (std::size_t i = 0; i < shared_.size(); ++i)
            items_[shared_[i]].hash = next[i];
        const std::size_t members = shared_.size();
        const std::size_t before = std::exchange(classes, KeepShared());
        if (shared_.size() == members && classes == before)
            return;
    }
    SetUndecidedApart();
}

// An object is undecided when one more round would still split its class, or when it refers to an undecided object.
void Refinement::SetUndecidedApart()
{
    const std::vector<std::uint64_t> next = GetNextHashes();
    std::unordered_map<std::uint64_t, std::uint64_t> nextOfClass;
    std::set<std::uint64_t> split;
    for (std::size_t i = 0; i < shared_.size(); ++i)
        if (const std::uint64_t hash = items_[shared_[i]].hash; nextOfClass.emplace(hash, next[i]).first->second != next[i])
            split.insert(hash);
    std::unordered_map<std::uint32_t, std::vector<std::uint32_t>> referrers;
    std::vector<std::uint32_t> undecided;
    for (const std::uint32_t i : shared_) {
        for (const std::uint32_t target : items_[i].targets)
            referrers[target].push_back(i);
        if (split.contains(items_[i].hash))
            undecided.push_back(i);
    }
    std::set<std::uint32_t> met(undecided.begin(), undecided.end());
    while (!undecided.empty()) {
        const std::uint32_t item = undecided.back();
        undecided.pop_back();
        SetApart(item);
        for (const std::uint32_t referrer : referrers[item])
            if (met.insert(referrer).second)
                undecided.push_back(referrer);
    }
    KeepShared();
}

bool Refinement::SetUnequalApart()
{
    bool found = false;
    std::uint32_t first = 0;
    for (const std::uint32_t i : shared_) {
        if (i == shared_.front() || items_[i].hash != items_[first].hash)
            first = i;
        else if (!AreEqual(GANode::Inner(objects_[first]), GANode::Inner(objects_[i]))) {
            SetApart(i);
            found = true;
        }
    }
    return found;
}

std::unordered_map<std::uint32_t, std::uint32_t> Refinement::Run()
{
    KeepShared();
    AddStreamData();
    do
        Refine();
    while (SetUnequalApart());
    std::unordered_map<std::uint32_t, std::uint32_t> kept;
    std::uint32_t first = 0;
    for (const std::uint32_t i : shared_) {
        if (i == shared_.front() || items_[i].hash != items_[first].hash)
            first = i;
        else
            kept.emplace(objects_[i].GetObjectNumber(), objects_[first].GetObjectNumber());
    }
    return kept;
}

std::uint64_t Refinement::ClassOf(const GAObject &reference) const
{
    const auto place = places_.find(GANode::IDOf(reference).number);
    return place != places_.end() ? items_[place->second].hash : 0;
}

bool Refinement::AreDictsEqual(const GAObject &a, const GAObject &b)
{
    auto &first = GANode::Of<GADictNode>(GADict(a));
    auto &second = GANode::Of<GADictNode>(GADict(b));
    const auto counts = [&a](const GADictNode::Entry &entry) { return !isStreamLength(a, entry.key); };
    if (std::ranges::count_if(first.entries, counts) != std::ranges::count_if(second.entries, counts))
        return false;
    return std::ranges::all_of(first.entries, [&](const GADictNode::Entry &entry) {
        const GADictNode::Entry *other = second.Find(entry.key);
        return !counts(entry) || (other && AreEqual(entry.value, other->value));
    });
}

bool Refinement::HaveEqualData(const GAStream &a, const GAStream &b)
{
    const GBytes first = a.GetStoredData();
    const GBytes second = b.GetStoredData();
    const bool equal = first.View() == second.View();
    relief_.HasUsed(second);
    return equal;
}

bool Refinement::AreEqual(const GAObject &a, const GAObject &b)
{
    if (GANode::IsReference(a) || GANode::IsReference(b))
        return GANode::IsReference(a) && GANode::IsReference(b) && ClassOf(a) == ClassOf(b);
    if (a.GetType() != b.GetType())
        return false;
    if (a.GetType() < GAType::Array)
        return AreScalarsEqual(a, b);
    if (a.IsArray())
        return std::ranges::equal(GANode::Of<GAArrayNode>(a).elements, GANode::Of<GAArrayNode>(b).elements,
                                  [this](const GAObject &x, const GAObject &y) { return AreEqual(x, y); });
    if (!AreDictsEqual(a, b))
        return false;
    return a.IsDict() || HaveEqualData(GAStream(a), GAStream(b));
}

GADuplicates::GADuplicates(std::span<const GAObject> objects) : kept_(Refinement(objects).Run()) {}

std::uint32_t GADuplicates::GetKept(std::uint32_t number) const
{
    const auto kept = kept_.find(number);
    return kept != kept_.end() ? kept->second : number;
}
