#pragma once

#include "foundation/text/messages.h"
#include "pdf/objects/decode_budget.h"
#include "pdf/objects/object_stream.h"
#include "pdf/objects/parser.h"
#include "pdf/objects/xref.h"

#include <set>

class GAStandardSecurityHandler;

// What a file holds, found without its cross-reference: one pass over all of it. The bytes given begin at the header.
class GAFileScanner
{
public:
    // `headerOffset` is the number of bytes in front of the header, which the notes count too.
    GAFileScanner(const GBytes &file, std::uint64_t headerOffset);

    // The later of two definitions counts. What encrypted object streams hold is entered only with the security handler.
    // The trailer is the last one with a "Root", else one that names the last catalog found, and what looks like the
    // dictionary of the passwords. Throws BadEncryptDictionary when the file seems to be encrypted and lacks that dictionary.
    GAXRef BuildXRef(const GAStandardSecurityHandler *security = nullptr);

    // Reads what the file itself says about its objects, whether or not they are there.
    GAXRef ReadDeclaredXRef() const { return GAXRef::ReadSections(file_, sections_); }

    // True when objects were lost of which not even the numbers are known: the end of the file is missing, or an object stream
    // could not be decoded. Known once the cross-reference has been built.
    bool HasLostObjects() const { return hasLostObjects_; }

    // True when the object was met and could not be parsed.
    bool IsUnreadable(GAObjectID id) const { return unreadable_.contains(id); }

    // Tells what was skipped, and where.
    const std::vector<GMessageText> &GetNotes() const { return notes_; }

private:
    struct Found
    {
        GAObjectID id;
        std::uint64_t offset;
    };
    struct PackedObjects
    {
        // The number of plain objects before it in the file.
        std::size_t after;

        GAObjectID id;
        GADict dict;
        std::uint64_t start;
        std::uint64_t end;
    };

    void TakeObject(std::uint64_t offset, GAObjectID id, std::uint64_t &position);
    void TakeTrailer(std::uint64_t offset, std::uint64_t &position);

    // Returns where the data of a stream end whose length is an object that follows them, when that length holds.
    std::optional<std::uint64_t> FindEndByLaterLength(std::uint64_t start, GAObjectID length);
    void NoteCompression(const GADict &dict, std::uint64_t start);
    void TakeDict(const GADict &dict, GAObjectID id);

    // False when the file is encrypted and the security handler is missing.
    bool IsReadableWith(const GAStandardSecurityHandler *security) const;

    // Throws when the compressed data are no longer what they were, or are encrypted and nothing tells how.
    void RefuseDisguisedData(const GAStandardSecurityHandler *security) const;

    // The last trailer, or one that stands in for it.
    GADict MakeTrailer(const std::optional<GAObjectID> &catalog) const;

    void EnterPacked(GAXRef &xref, const PackedObjects &packed, const GAStandardSecurityHandler *security, GADecodeBudget &budget,
                     std::optional<GAObjectID> &catalog);
    bool WasTransferredAsText() const;
    bool IsCut() const;
    bool IsUpdateDamaged(const GAXRef &xref) const;
    std::string_view NextWindow(std::uint64_t position) const;

    GBytes file_;
    std::string_view text_;
    std::uint64_t headerOffset_;
    GAStreamMeasurer measurer_;
    std::vector<Found> objects_;
    std::vector<PackedObjects> packed_;

    // The offsets of the cross-reference tables and streams.
    std::vector<std::uint64_t> sections_;

    std::optional<GADict> trailer_;

    // The last trailer without a "Root", which may still name the Info dictionary.
    GADict rootlessTrailer_;

    std::optional<GAObjectID> catalog_;
    std::optional<GAObjectID> encrypt_;
    std::vector<GMessageText> notes_;
    std::set<GAObjectID> unreadable_;
    bool hasLostObjects_ = false;

    // The streams that should be compressed: those that are, and those that look encrypted.
    int compressed_ = 0;
    int disguised_ = 0;

    // True when a stream has another length than it states.
    bool hasWrongLength_ = false;

    std::uint64_t failures_ = 0;

    // How many bytes may still be searched for the lengths of streams.
    std::uint64_t lengthSearch_;
};
