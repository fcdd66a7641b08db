/*
 * Fills a signature into a file whose other bytes are already laid out. ReserveSignature puts in
 * placeholders as wide as the largest values they make room for. SignFile finds them in the
 * written text, has everything outside the Contents string signed, and returns a replacement of
 * the same length, so no offset in the file moves.
 */
#include "pdf/objects/signature_patch.h"

#include "pdf/objects/syntax.h"

void ReserveSignature(GADict signature, std::size_t size)
{
    constexpr std::int64_t longest = 999'999'999'999;
    signature.Put(kNameByteRange, GAArray::Of({0, longest, longest, longest}));
    signature.Put(kNameContents, GAString(std::string(size, '\0'), true));
}

GASignaturePatch SignFile(const GBytes &head, const GBytes &tail, std::uint64_t offset, const GADocSaveParams &params)
{
    // The placeholders are the dictionary's first two entries, so nothing else can be mistaken for them.
    const std::string_view text = tail.View();
    const std::size_t rangeStart = text.find('[', offset);
    const std::size_t rangeEnd = text.find(']', rangeStart);
    const std::size_t gapStart = text.find('<', rangeEnd);
    const std::size_t gapLast = text.find('>', gapStart);
    // A search that fails hands npos to the next one, which then fails too, so this one check
    // covers all four.
    if (gapLast == text.npos)
        throw GASimpleException(GError::CannotEncode);
    const std::size_t gapEnd = gapLast + 1;

    const auto toNumber = [](std::uint64_t value) { return static_cast<std::int64_t>(value); };
    const GAArray range =
        GAArray::Of({0, toNumber(head.Size() + gapStart), toNumber(head.Size() + gapEnd), toNumber(text.size() - gapEnd)});
    std::string patch;
    GAFileSyntax().Write(range, {}, patch);
    // Without its closing bracket the array can be padded with blanks up to the old bracket, which
    // begins the next copied piece.
    patch.pop_back();
    patch.resize(rangeEnd - rangeStart, ' ');
    patch += text.substr(rangeEnd, gapStart - rangeEnd);

    std::vector<GSource> parts;
    for (const GBytes &part : {head, tail.Part(0, rangeStart), GBytes(patch), tail.Part(gapEnd)})
        parts.push_back(NewMemoryInStream(part));
    std::string contents = params.sign(*NewInStreamConnector(std::move(parts)));
    const std::size_t room = (gapLast - gapStart - 1) / 2;
    if (contents.size() > room)
        throw GASimpleException(GError::CannotEncode);
    // Zero bytes fill the rest, so the string ends where the placeholder did: 8 digits in the gap
    // give room for 4 bytes.
    contents.resize(room);

    GADict signature(params.signature);
    signature.Put(kNameByteRange, range);
    signature.Put(kNameContents, GAString(contents, true));
    GAFileSyntax().Write(signature.Get(kNameContents), {}, patch);
    return {rangeStart, patch};
}
