#pragma once

#include "pdf/postscript/interpreter/object.h"

// A hash map that keeps the order of insertion. Keys are never strings or null; PSMemory turns strings into names.
// Whoever changes a dictionary goes through PSMemory, so that restore can undo the change.
class PSDict : public PSBody
{
public:
    // An entry that was removed keeps its place and is not live.
    struct Entry
    {
        PSObject key;
        PSObject value;
        bool live = true;
    };

    // Everything that restore brings back.
    struct Contents
    {
        std::vector<Entry> entries;

        // Open addressing: 0 for a free slot, else 1 + the index of an entry. The size is a power of two.
        std::vector<std::uint32_t> slots;
        std::uint32_t count = 0;
        std::uint32_t capacity = 1;
        std::uint8_t access = kFullAccess;
    };

    // The pointer is valid until the dictionary changes. Null when the key is absent.
    const PSObject *Find(const PSObject &key) const;

    const std::vector<Entry> &GetEntries() const { return contents_.entries; }
    std::uint32_t GetCount() const { return contents_.count; }
    std::uint32_t GetCapacity() const { return contents_.capacity; }
    std::uint8_t GetAccess() const { return contents_.access; }

    bool executable = false;

private:
    friend class PSMemory;

    // Returns true when the key needed a new entry.
    bool Put(const PSObject &key, const PSObject &value);
    void Remove(const PSObject &key);
    std::size_t FindSlot(const PSObject &key) const;
    std::size_t FindSlotOfValue(const PSObject &key) const;
    template<class IsWanted>
    std::size_t Probe(std::uint64_t hash, IsWanted isWanted) const;
    static std::uint64_t MixBits(std::uint64_t bits);
    void Rehash();

    Contents contents_;
};

inline std::uint64_t PSDict::MixBits(std::uint64_t bits)
{
    constexpr std::uint64_t kGoldenRatio = 0x9e3779b97f4a7c15;
    bits *= kGoldenRatio;
    return bits ^ bits >> 32;
}

template<class IsWanted>
std::size_t PSDict::Probe(std::uint64_t hash, IsWanted isWanted) const
{
    const std::size_t mask = contents_.slots.size() - 1;
    std::size_t slot = hash & mask;
    while (contents_.slots[slot] != 0 && !isWanted(contents_.entries[contents_.slots[slot] - 1].key))
        slot = (slot + 1) & mask;
    return slot;
}

// Nearly all keys are names, which are equal when their addresses are.
inline std::size_t PSDict::FindSlot(const PSObject &key) const
{
    if (!key.Is(PSType::Name))
        return FindSlotOfValue(key);
    return Probe(MixBits(reinterpret_cast<std::uintptr_t>(key.name)),
                 [&](const PSObject &other) { return other.Is(PSType::Name) && other.name == key.name; });
}

inline const PSObject *PSDict::Find(const PSObject &key) const
{
    if (contents_.count == 0)
        return nullptr;
    const std::uint32_t number = contents_.slots[FindSlot(key)];
    if (number == 0 || !contents_.entries[number - 1].live)
        return nullptr;
    return &contents_.entries[number - 1].value;
}
