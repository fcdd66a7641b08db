#pragma once

#include "pdf/objects/value.h"

#include <array>
#include <memory>

struct GAXRefEntry
{
    // The table gives an unplaced object an offset of 0. The file should hold a lost one, but the table cannot tell where.
    enum Kind : std::uint8_t { Unknown, Unplaced, Free, InUse, Compressed, Lost } kind = Unknown;

    // How many states of the object are known at different places. This is the newest one.
    std::uint8_t states = 1;

    std::uint16_t generation = 0;

    // The place of a compressed object in its object stream.
    std::uint32_t index = 0;

    // The offset. For a compressed object it is the number of its object stream, for a free one the next free number.
    std::uint64_t offset = 0;
};

// Where each object of a file lies. All offsets count from the file's header: the bytes given begin there. Immutable once
// read; any number of threads may ask.
class GAXRef
{
public:
    // The newest section first; the first entry of a number wins. Damage throws a GASimpleException.
    static GAXRef Read(const GBytes &file, std::uint64_t end);

    // Reads sections that are given in the order of the file, for when their chain is broken. Damaged ones count as far as they
    // go.
    static GAXRef ReadSections(const GBytes &file, std::span<const std::uint64_t> offsets);

    // Returns null for a free, lost or unknown number and for another generation.
    const GAXRefEntry *Find(GAObjectID id) const;

    bool IsLost(GAObjectID id) const;

    // Returns the generation of the object in use, or 0 when there is none.
    std::uint16_t GetGeneration(std::uint32_t number) const;

    std::uint32_t GetMaxObjectNumber() const { return maxNumber_; }

    // Returns the newest trailer. It belongs to no document yet.
    const GADict &GetTrailer() const { return trailer_; }

    // True for a number that the file should tell of and does not, so that a part of the cross-reference must be missing.
    bool LacksEntry(std::uint32_t number) const;

    // Returns the first number that the file has never used.
    std::uint32_t GetSize() const { return std::max(size_, maxNumber_ + 1); }

    // Returns the freed numbers that may be used again, the smallest first, each with the generation that it must take.
    std::vector<GAObjectID> GetFreeIDs() const;

    // Both describe the newest section.
    bool HasClassicTable() const { return hasClassicTable_; }
    std::uint64_t GetStartXRef() const { return startXRef_; }

    // Returns the offset behind the "%%EOF" line of each revision, the oldest first. Read takes one as its end.
    const std::vector<std::uint64_t> &GetRevisionEnds() const { return revisionEnds_; }

    // Adds an entry while the table is built. An existing one stays unless `replace` is set. Numbers beyond the limit are
    // ignored.
    void Add(std::uint32_t number, const GAXRefEntry &entry, bool replace = false);
    void SetTrailer(GADict trailer) { trailer_ = std::move(trailer); }

    // Enters as lost what a scan has found and this table does not mention. From then on it lacks no entry.
    void FillGaps(const GAXRef &scanned);

    // Enters as lost what the file declares and a scan has not found, or has found only in an older state.
    void CompareWith(const GAXRef &declared);

private:
    friend class GAXRefReader;

    // Returns null for a number that has no place yet.
    const GAXRefEntry *FindPlace(std::uint32_t number) const;
    const GAXRefEntry *FindInUse(std::uint32_t number) const;
    bool IsListed(std::uint32_t number) const;

    using Page = std::array<GAXRefEntry, 256>;
    std::vector<std::unique_ptr<Page>> pages_;
    std::uint32_t maxNumber_ = 0;
    std::uint32_t size_ = 0;
    bool areGapsFilled_ = false;
    bool hasClassicTable_ = false;
    std::uint64_t startXRef_ = 0;
    std::vector<std::uint64_t> revisionEnds_;
    GADict trailer_;
};

// A header of 8 bytes may begin within the first 1048 bytes of a file.
inline constexpr std::size_t headerSearchLength = 1048 + 8;

// Finds "%PDF-" or "%!PS-Adobe-... PDF-" near the start. Throws NoHeader.
std::uint64_t FindHeader(std::string_view file);
