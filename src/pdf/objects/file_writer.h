#pragma once

#include "pdf/objects/document.h"
#include "pdf/objects/memory_relief.h"
#include "pdf/objects/syntax.h"

#include <map>

// What full, incremental and linearized saves have in common. A writer serves one save. Its offsets count from the header.
class GAFileWriter : protected GAFileSyntax
{
public:
    GAFileWriter(const GADoc &document, bool mergeDuplicates, const GAStandardSecurityHandler *security);

    // Returns where an object was written that lies in no object stream.
    std::uint64_t GetOffset(const GAObject &object) const;

    // Call this when the file is in place. It marks the written objects as unchanged, and returns the identities in the file by
    // number in the document. Number 0 stands for an object that the file lacks.
    std::vector<GAObjectID> Finish();

protected:
    using Entries = std::map<std::uint32_t, GAXRefEntry>;

    // The shares of a save's progress.
    static constexpr double gatheringWeight = 0.2;
    static constexpr double mergingWeight = 0.5;
    static constexpr double writingWeight = 0.3;

    // Returns the indirect objects that the trailer reaches, in the order in which they are met.
    std::vector<GAObject> Gather() const;

    // Takes out each object that equals an earlier one, when duplicates are to be merged. The first objects can be exempted.
    void MergeDuplicates(std::vector<GAObject> &objects, std::size_t exempted = 0);

    // Returns the object that is written in the place of this one, which is itself unless it is a duplicate.
    GAObject GetKept(const GAObject &object) const;

    GAObjectID &IDOf(const GAObject &object);
    GAObjectID GetIDInFile(GAObjectID reference) const override;

    std::string MakeHeader() const;

    // Every object begins with a line end, so its offset is one more than the position before it.
    void WriteObject(const GAObject &object, GOutStream &out);
    void WriteObjects(std::span<const GAObject> objects, GOutStream &out);

    // Writes a stream of the file's own structure, compressed and encrypted. `entries` is text of its dictionary.
    void WriteOwnStream(GAObjectID id, std::string_view entries, std::string_view data, GOutStream &out) const;

    // Writes the entries, the trailer and the end of the file. A table is taken unless it cannot hold the entries.
    void WriteXRef(bool preferTable, std::uint32_t size, std::uint64_t previous, GOutStream &out);
    static std::string MakeTable(const Entries &entries);

    // Returns the entries of the trailer dictionary as text. A previous offset of 0 is left out.
    std::string MakeTrailerEntries(std::uint32_t size, std::uint64_t previous) const;
    static std::string MakeEnd(std::uint64_t startXRef);

    static constexpr GAXRefEntry freeListHead{.kind = GAXRefEntry::Free, .generation = 65535};

    GADoc document_;
    GADocCore &core_;
    const bool mergeDuplicates_;

    // The identities in the file, by number in the document.
    std::vector<GAObjectID> ids_;

    // The cross-reference entries of what was written, by number in the file.
    Entries entries_;
    std::vector<GAObject> written_;

private:
    void WriteStream(const GAStream &stream, GAObjectID id, GOutStream &out);
    void WriteXRefStream(std::uint32_t size, std::uint64_t previous, GOutStream &out);
    GBytes Encrypt(GBytes data, GAObjectID id) const;

    const GAStandardSecurityHandler *security_;

    // What is written in the place of each duplicate, by its number in the document.
    std::unordered_map<std::uint32_t, GAObject> kept_;
    GAMemoryRelief relief_;
};

// Appends the references that stand in a value itself, without following them.
void CollectReferences(const GAObject &value, std::vector<GAObjectID> &references);
