#pragma once

#include "pdf/objects/value.h"

#include <array>
#include <memory>

struct GAXRefEntry
{
    enum Kind : std::uint8_t { Unknown, Free, InUse, Compressed } kind = Unknown;
    std::uint16_t generation = 0;
    std::uint32_t index = 0;  // compressed: the place in the object stream
    std::uint64_t offset = 0; // compressed: the number of the object stream; free: the next free number
};

// Where each object of a file lies. All offsets count from the file's header: the bytes given begin there. Immutable once
// read; any number of threads may ask.
class GAXRef
{
public:
    // The newest section first; the first entry of a number wins. Damage: 1000108, 1000109, 1000113, 1000114.
    static GAXRef Read(const GBytes &file, std::uint64_t end);

    const GAXRefEntry *Find(GAObjectID id) const;            // another generation, free or unknown: none
    std::uint16_t GetGeneration(std::uint32_t number) const; // of the object in use; 0 when there is none
    std::uint32_t GetMaxObjectNumber() const { return maxNumber_; }
    const GADict &GetTrailer() const { return trailer_; } // the newest one; belongs to no document yet

    // For those who build one. An entry that is there stays, unless it is to be replaced; numbers beyond the limit are ignored.
    void Add(std::uint32_t number, const GAXRefEntry &entry, bool replace = false);
    void SetTrailer(GADict trailer) { trailer_ = std::move(trailer); }

private:
    friend class GAXRefReader;
    const GAXRefEntry *FindInUse(std::uint32_t number) const;

    using Page = std::array<GAXRefEntry, 256>;
    std::vector<std::unique_ptr<Page>> pages_;
    std::uint32_t maxNumber_ = 0;
    GADict trailer_;
};

std::uint64_t FindHeader(std::string_view file); // "%PDF-" within the first 1048 bytes, or "%!PS-Adobe-... PDF-"; 1000120
