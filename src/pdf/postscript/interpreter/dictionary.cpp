/*
 * Finds, adds and removes dictionary entries through a hash table whose slots hold entry numbers.
 * Keys other than names are reduced to an identity that serves both hashing and comparison, so
 * equal keys follow the same probe sequence. Removed entries stay in the list and are revived when
 * their key returns.
 */
#include "pdf/postscript/interpreter/dictionary.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace {

// What makes two keys the same key.
struct KeyIdentity
{
    PSType type;
    std::uint64_t value;
    std::uint64_t window = 0;

    bool operator==(const KeyIdentity &) const = default;
};

// A real that is nearly an integer is the same key as that integer.
KeyIdentity identityOfReal(float real)
{
    static constexpr float kTolerance = 0.001f;
    const float whole = std::round(real);
    // 2.9995 is thus the key 3, while 2.99 stays a real. The bound keeps the cast in range;
    // infinities and NaN fail the first test.
    if (std::abs(real - whole) <= kTolerance && std::abs(whole) < 0x1p31f)
        return {PSType::Integer, static_cast<std::uint32_t>(static_cast<std::int32_t>(whole))};
    return {PSType::Real, std::bit_cast<std::uint32_t>(real)};
}

KeyIdentity identityOf(const PSObject &key)
{
    switch (key.type) {
    case PSType::Integer:
    case PSType::Boolean:
        return {key.type, static_cast<std::uint32_t>(key.integer)};
    case PSType::Real:
        return identityOfReal(key.real);
    case PSType::Operator:
        return {key.type, reinterpret_cast<std::uintptr_t>(key.definition)};
    case PSType::Name:
        return {key.type, reinterpret_cast<std::uintptr_t>(key.name)};
    default:
        return {key.type, reinterpret_cast<std::uintptr_t>(key.body), std::uint64_t{key.from} << 32 | key.length};
    }
}

} // namespace

// The dictionary's address goes into the hash, so that a program cannot choose keys that all collide.
std::size_t PSDict::FindSlotOfValue(const PSObject &key) const
{
    const KeyIdentity wanted = identityOf(key);
    const std::uint64_t hash = MixBits(MixBits(wanted.value ^ reinterpret_cast<std::uintptr_t>(this)) + wanted.window);
    return Probe(hash, [&](const PSObject &other) { return identityOf(other) == wanted; });
}

bool PSDict::Put(const PSObject &key, const PSObject &value)
{
    // This must precede FindSlot: a new dictionary has no slots, and Probe needs a free one to
    // stop at. 16 slots are doubled once 6 entries exist, live or not.
    if (contents_.entries.size() * 3 >= contents_.slots.size())
        Rehash();
    std::uint32_t &number = contents_.slots[FindSlot(key)];
    const bool isNew = number == 0;
    if (isNew) {
        contents_.entries.push_back({key, value, false});
        number = static_cast<std::uint32_t>(contents_.entries.size());
    }
    Entry &entry = contents_.entries[number - 1];
    // A new entry is added as not live, so new and revived ones are counted alike. The fifth at
    // capacity 4 raises it to 8.
    if (!entry.live && ++contents_.count > contents_.capacity)
        contents_.capacity = std::bit_ceil(contents_.count);
    entry.value = value;
    entry.live = true;
    return isNew;
}

void PSDict::Remove(const PSObject &key)
{
    if (!Find(key))
        return;
    // The slot stays taken, because freeing it would cut off keys that were probed past it.
    contents_.entries[contents_.slots[FindSlot(key)] - 1].live = false;
    --contents_.count;
}

void PSDict::Rehash()
{
    static constexpr std::size_t kFewestSlots = 16;
    contents_.slots.assign(std::max(kFewestSlots, contents_.slots.size() * 2), 0);
    for (std::uint32_t index = 0; index < contents_.entries.size(); ++index)
        contents_.slots[FindSlot(contents_.entries[index].key)] = index + 1;
}
