#pragma once

#include "pdf/document/xmp.h"

#include <unordered_set>

// What a document says about itself, in its Info dictionary and in its metadata packet, both kept in step. Which side is
// believed is decided once: Info only when it was changed later.
class GODocInfo
{
public:
    explicit GODocInfo(GADoc document) : document_(std::move(document)) {}

    std::string Get(GNameAtom key);

    // Sets an entry on both sides. Dates are given as PDF dates.
    void Set(GNameAtom key, std::string_view text);

    // Synchronises both sides and stamps the modification date.
    void PrepareSave();

    // Call this after an undo or a redo. The undo list does not hold the metadata packet, so the entries that were set are
    // taken from the Info dictionary again.
    void FollowInfo();

    // Changes to the packet reach the document with the next save.
    GOXMPMetadata &GetMetadata();

private:
    void SetInfoText(GNameAtom key, std::string_view text);
    void Synchronise(GNameAtom key);
    std::string GetInfoText(GNameAtom key) const;
    std::optional<std::string> GetMetadataText(GNameAtom key);
    void SetMetadataText(GNameAtom key, std::string_view text);
    bool IsInfoNewer();

    GADoc document_;
    std::optional<GOXMPMetadata> metadata_;
    std::optional<bool> infoWins_;

    // The keys that were set since the packet was last stored.
    std::unordered_set<GNameAtom> unstored_;
};
