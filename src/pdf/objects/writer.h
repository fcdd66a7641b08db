#pragma once

#include "pdf/objects/document.h"
#include "pdf/objects/memory_relief.h"
#include "pdf/objects/syntax.h"

// One save of a whole document: what the trailer reaches, numbered in the order in which it is met. Objects that lay in
// object streams go back into some; all others are written plainly.
class GADocWriter : private GAFileSyntax
{
public:
    GADocWriter(const GADoc &document, bool mergeDuplicates, const GAStandardSecurityHandler *security = nullptr);
    void WriteFull(GOutStream &out);

private:
    // An entry of a cross-reference stream: type 1 is an offset, type 2 a place in an object stream.
    struct Place
    {
        int type = 0;
        std::uint64_t where = 0;
        std::uint32_t index = 0;
    };

    void Gather();
    void Number();
    std::uint32_t NumberFor(GAObjectID id) const override;
    void WriteObject(const GAObject &object, GOutStream &out);
    void WriteStream(const GAStream &stream, GAObjectID id, GOutStream &out);
    void WritePacked(std::span<const GAObject> objects, GOutStream &out);
    void WriteTable(GOutStream &out);
    void WriteXRefStream(GOutStream &out);

    GADoc document_;
    bool mergeDuplicates_;
    const GAStandardSecurityHandler *security_;

    // The objects to write, in order.
    std::vector<GAObject> objects_;

    // The numbers in the new file, by number in the document.
    std::vector<std::uint32_t> numbers_;

    // The places by number in the new file.
    std::vector<Place> places_;

    GAMemoryRelief relief_;
};
