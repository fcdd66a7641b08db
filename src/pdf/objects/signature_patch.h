#pragma once

#include "pdf/objects/document.h"

// Puts placeholders for ByteRange and Contents into an empty signature dictionary, with room for a signature of this size.
void ReserveSignature(GADict signature, std::size_t size);

// Bytes that replace the placeholders, and their offset.
struct GASignaturePatch
{
    std::uint64_t offset;
    std::string bytes;
};

// Signs a file that consists of `head` and `tail`. The dictionary of params.signature was written at `offset` in the tail,
// and the offset of the result counts in the tail too. The dictionary in memory gets the same values.
// Throws CannotEncode when the signature does not fit.
GASignaturePatch SignFile(const GBytes &head, const GBytes &tail, std::uint64_t offset, const GADocSaveParams &params);
