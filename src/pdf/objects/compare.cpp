/*
 * Compares values by content and computes hashes to match. Comparison walks both values in step
 * and shares one set of visited pairs and one depth count over the whole walk, so each call of
 * IsEquivalent makes a new one. The first difference ends the walk at every level. Hash goes down
 * a limited number of containers and knows nothing of ignored keys, so values that are equal only
 * under such rules may hash differently.
 */
#include "pdf/objects/compare.h"

#include "pdf/objects/hash.h"
#include "pdf/objects/node.h"

#include <algorithm>
#include <bit>
#include <set>

bool AreScalarsEqual(const GAObject &a, const GAObject &b)
{
    switch (a.GetType()) {
    case GAType::Bool:
        return a.AsBool() == b.AsBool();
    case GAType::Number:
        // The reals alone would not do for large integers: as doubles, 9007199254740992 and
        // 9007199254740993 are the same number.
        return a.GetReal() == b.GetReal() && a.GetInteger64() == b.GetInteger64();
    case GAType::Name:
        return a.GetName() == b.GetName();
    case GAType::String:
        return GAString(a).GetBytes() == GAString(b).GetBytes();
    default:
        return true;
    }
}

namespace {
class Comparison
{
public:
    explicit Comparison(const GAEquivalence &rules) : rules_(rules) {}
    bool Compare(const GAObject &a, const GAObject &b);

private:
    bool CompareArrays(const GAArray &a, const GAArray &b);
    bool CompareDicts(const GADict &a, const GADict &b);
    bool CompareData(const GAStream &a, const GAStream &b) const;
    bool IsIgnored(GNameAtom key) const { return std::ranges::find(rules_.ignoredKeys, key) != rules_.ignoredKeys.end(); }

    const GAEquivalence &rules_;
    // The pairs that are being compared or were found equal.
    std::set<std::pair<const GANode *, const GANode *>> met_;
    int depth_ = 0;
};
} // namespace

bool Comparison::Compare(const GAObject &a, const GAObject &b)
{
    if (a.IsSame(b))
        return true;
    if (a.GetType() != b.GetType())
        return false;
    // Relies on the order of GAType, in which arrays, dictionaries and streams come after all
    // scalars.
    if (a.GetType() < GAType::Array)
        return AreScalarsEqual(a, b);
    // The pair is recorded before its contents are compared, so a cycle that returns to it ends
    // here. If A and B each hold themselves, the pair A, B comes up a second time and counts as
    // equal. Should it prove unequal after all, that false still reaches the outermost call.
    if (a.IsIndirect() && b.IsIndirect() && !met_.emplace(GANode::Of(a), GANode::Of(b)).second)
        return true;
    // Bounds the recursion, since a long chain of references takes one level per link. With a
    // nesting limit of 100, level 1001 throws.
    if (++depth_ > 10 * GLimits::Get().nesting)
        throw GASimpleException(GError::ParserError);
    bool equal = a.IsArray() ? CompareArrays(GAArray(a), GAArray(b)) : CompareDicts(GADict(a), GADict(b));
    if (equal && a.GetType() == GAType::Stream)
        equal = CompareData(GAStream(a), GAStream(b));
    --depth_;
    return equal;
}

bool Comparison::CompareArrays(const GAArray &a, const GAArray &b)
{
    if (a.GetCount() != b.GetCount())
        return false;
    for (int i = 0; i < a.GetCount(); ++i)
        if (!Compare(a.Get(i), b.Get(i)))
            return false;
    return true;
}

bool Comparison::CompareDicts(const GADict &a, const GADict &b)
{
    GNameAtom key;
    // Looks for keys that only b has, before the costlier comparison of values. Counts would not
    // do, because ignored keys may be on one side only.
    for (GADictIterator keys(b); keys.NextKey(key);)
        if (!IsIgnored(key) && !a.HasKey(key))
            return false;
    GAObject value;
    for (GADictIterator entries(a); entries.Next(key, value);)
        if (!IsIgnored(key) && !(b.HasKey(key) && Compare(value, b.Get(key))))
            return false;
    return true;
}

bool Comparison::CompareData(const GAStream &a, const GAStream &b) const
{
    // The dictionaries have been found equal by now, so streams with different filters or lengths
    // get here only when those keys are ignored.
    if (a.GetStoredData().View() == b.GetStoredData().View())
        return true;
    try {
        return rules_.decodeStreams && a.GetData() == b.GetData();
    } catch (const GException &) {
        // Data that cannot be decoded count as different, as their stored bytes already differ.
        return false;
    }
}

bool IsEquivalent(const GAObject &a, const GAObject &b, const GAEquivalence &rules)
{
    return Comparison(rules).Compare(a, b);
}

// Joins both halves so that each counts: 0x0000000100000003 gives 1 ^ 3 = 2.
static std::uint32_t fold(std::uint64_t value)
{
    return static_cast<std::uint32_t>(value >> 32) ^ static_cast<std::uint32_t>(value);
}

static std::uint32_t hashNumber(double number)
{
    constexpr double factor = 2654435769.497231;
    // Zero is set apart because 0.0 and -0.0 are equal but differ in their bits.
    return number == 0 ? 0 : fold(std::bit_cast<std::uint64_t>(number * factor));
}

// Only the first 1024 stored bytes count and the dictionary does not, which keeps large streams
// cheap. Streams that begin alike share a hash and have to be compared.
static std::uint32_t hashData(const GAStream &stream)
{
    constexpr std::size_t mostBytes = 1024;
    return fold(HashBytes(stream.GetStoredData().View().substr(0, mostBytes)));
}

static std::uint32_t hashContainer(const GAObject &container, int depth)
{
    constexpr std::uint32_t countFactor = 1234598863;
    constexpr std::uint32_t indexFactor = 1500450271;
    std::uint32_t hash = 0;
    if (container.IsArray()) {
        const GAArray array(container);
        // The index is mixed in so that order matters, as in [1 2] and [2 1]. At depth 0 the
        // elements are left out, and an array of three gives 3 * 1234598863 = 3703796589 whatever
        // it holds.
        for (int i = 0; depth > 0 && i < array.GetCount(); ++i)
            hash += Hash(array.Get(i), depth - 1) ^ static_cast<std::uint32_t>(i) * indexFactor;
        return hash + static_cast<std::uint32_t>(array.GetCount()) * countFactor;
    }
    const GADict dict(container);
    GNameAtom key;
    // Each key is joined with its value before the sum, so the order of entries has no effect
    // while swapped values normally do.
    for (GADictIterator keys(dict); depth > 0 && keys.NextKey(key);)
        hash += fold(HashBytes(key.GetText())) ^ Hash(dict.Get(key), depth - 1);
    return hash + static_cast<std::uint32_t>(dict.GetCount()) * countFactor;
}

// The depth falls by one with each container, which also ends the walk through a value that holds
// itself.
std::uint32_t Hash(const GAObject &object, int depth)
{
    constexpr std::uint32_t hashOfTrue = 1685418991;
    constexpr std::uint32_t hashOfFalse = 78634973;
    switch (object.GetType()) {
    case GAType::Bool:
        return object.AsBool() ? hashOfTrue : hashOfFalse;
    case GAType::Number:
        return hashNumber(object.GetReal());
    case GAType::Name:
        return fold(HashBytes(object.GetName().GetText()));
    case GAType::String:
        return fold(HashBytes(GAString(object).GetBytes()));
    case GAType::Array:
    case GAType::Dict:
        return hashContainer(object, depth);
    case GAType::Stream:
        return hashData(GAStream(object));
    default:
        return 0;
    }
}
