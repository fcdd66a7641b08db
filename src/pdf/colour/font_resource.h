#pragma once

#include "pdf/colour/font_library.h"
#include "pdf/colour/resource.h"

// A font dictionary and, while it is in use, its program. GOObjectFactory makes them.
class GOFontResource : public GOResource, public std::enable_shared_from_this<GOFontResource>
{
public:
    GOFontResource(const GADict &font, std::shared_ptr<GOFontLibrary> library);

    // Returns the embedded program, or else one that is found by the font's name. Throws when an embedded one is unreadable.
    std::optional<GFFont> GetFont();

    // The program is loaded again when it is next asked for.
    void ReleaseFont() { font_.reset(); }
    bool IsLoaded() const { return font_.has_value(); }

    const GOFontKind fontKind;

private:
    std::optional<GFFont> Load() const;

    std::shared_ptr<GOFontLibrary> library_;
    std::optional<GFFont> font_;
};
