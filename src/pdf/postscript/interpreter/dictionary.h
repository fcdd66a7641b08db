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
    void Rehash();

    Contents contents_;
};
