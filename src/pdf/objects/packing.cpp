#include "pdf/objects/packing.h"

#include "foundation/filters/flate.h"
#include "pdf/objects/filter.h"
#include "pdf/objects/node.h"

#include <algorithm>

// Streams outside these sizes are left alone. Naming the filter in the dictionary costs some bytes too.
static constexpr std::size_t smallest = 100;
static constexpr std::size_t filterEntrySize = 20;
static constexpr std::size_t largest = 64 << 20;

static bool isOutdated(const GAFilter &filter)
{
    return filter.kind == GAFilterKind::ASCIIHex || filter.kind == GAFilterKind::ASCII85 || filter.kind == GAFilterKind::LZW ||
           filter.kind == GAFilterKind::RunLength;
}

static bool isFlate(const std::vector<GAFilter> &filters)
{
    return !filters.empty() && filters.back().kind == GAFilterKind::Flate;
}

// Programs disagree on whose parameters these are: a single dictionary beside a list of filters, a list beside a single filter,
// and the abbreviated key.
static bool hasDoubtfulParams(const GADict &dict)
{
    const GAObject params = dict.Get(kNameDecodeParms);
    return dict.HasKey(kNameDP) || (!params.IsNull() && params.IsArray() != dict.Get(kNameFilter).IsArray());
}

static bool isPackable(const GADict &dict, const std::vector<GAFilter> &filters)
{
    if (dict.HasKey(kNameF) || hasDoubtfulParams(dict) || dict.Get(kNameType) == kNameMetadata || !HasOnlyKnownFilters(dict))
        return false;
    const auto old = std::ranges::count_if(filters, isOutdated);
    return filters.empty() || (old > 0 && old + isFlate(filters) == std::ssize(filters));
}

// Flate data inside outdated filters are kept byte for byte, even when they are damaged.
static std::string repack(const std::vector<GAFilter> &filters, const GBytes &data)
{
    if (filters.empty())
        return Deflate(data.View());
    GSource source = NewMemoryInStream(data);
    for (const GAFilter &filter : filters)
        if (isOutdated(filter))
            source = filter.NewDecodeStream(std::move(source));
    std::string undone = source->ReadAll(largest);
    return isFlate(filters) ? std::move(undone) : Deflate(undone);
}

// Empty when the data are better left alone.
static std::string pack(const GADict &dict, const GBytes &data)
{
    if (data.Size() < smallest || data.Size() > largest)
        return {};
    try {
        const std::vector<GAFilter> filters = ReadFilters(dict);
        std::string packed = isPackable(dict, filters) ? repack(filters, data) : std::string();
        return packed.size() + filterEntrySize < data.Size() ? std::move(packed) : std::string();
    } catch (const GException &) { // damaged data stay as they came
        return {};
    }
}

// The result is cached from the second request on, since a font may go into every part while contents go into one.
static GBytes getPacked(const GADict &dict, GAStreamData &data)
{
    if (data.packed)
        return *data.packed;
    const GBytes packed(pack(dict, data.bytes));
    if (packed.Size() == 0 || data.wasPacked)
        data.packed = packed;
    data.wasPacked = true;
    return packed;
}

static GADict describePacked(const GADict &dict)
{
    GADict packed;
    auto &node = GANode::Of<GADictNode>(packed);
    node.link = GANode::Of(dict)->link;
    for (const auto &entry : GANode::Of<GADictNode>(dict).entries)
        if (!(entry.key == kNameFilter) && !(entry.key == kNameDecodeParms))
            node.entries.push_back(entry);
    node.entries.push_back({kNameFilter, kNameFlateDecode});
    const std::vector<GAFilter> filters = ReadFilters(dict);
    if (const GADict params = isFlate(filters) ? filters.back().WriteParams() : GADict(); params.GetCount() > 0)
        node.entries.push_back({kNameDecodeParms, params});
    return packed;
}

GAStream PackStream(const GAStream &stream)
{
    const GBytes packed = getPacked(stream.GetDict(), *GANode::Of<GAStreamNode>(stream).GetData());
    if (packed.Size() == 0)
        return stream;
    auto *const node = new GAStreamNode(describePacked(stream.GetDict()));
    const GAObject copy = GANode::Handle(node);
    node->data = std::make_shared<GAStreamData>(packed);
    return GAStream(copy);
}
