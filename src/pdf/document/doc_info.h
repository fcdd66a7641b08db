#pragma once

#include "pdf/document/xmp.h"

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

private:
    GOXMPMetadata &GetMetadata();
    std::string GetInfoText(GNameAtom key) const;
    std::optional<std::string> GetMetadataText(GNameAtom key);
    void SetMetadataText(GNameAtom key, std::string_view text);
    bool IsInfoNewer();

    GADoc document_;
    std::optional<GOXMPMetadata> metadata_;
    std::optional<bool> infoWins_;
};
