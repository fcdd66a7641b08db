#pragma once

#include "pdf/document/xmp.h"

// What a document says about itself, in its Info dictionary and in its metadata packet, both kept in step. Which side is
// believed is decided once: Info only when it was changed later.
class GODocInfo
{
public:
    explicit GODocInfo(GADoc document) : document_(std::move(document)) {}

    std::string Get(GNameAtom key);
    void Set(GNameAtom key, std::string_view text); // dates as PDF has them
    void PrepareSave();                             // brings both sides in line and stamps them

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
