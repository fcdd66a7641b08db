#pragma once

#include "pdf/fonts/cmap.h"
#include "pdf/fonts/font.h"

#include <optional>

// Finds font programs and CMaps by name. This one finds nothing; a program that has fonts of its own derives from it.
class GFFontFinder
{
public:
    virtual ~GFFontFinder() = default;

    // The design matters only for Multiple Master fonts.
    virtual std::optional<GFFont> FindFont(std::string_view name, GFFontKind kind, const GFDesign &design);

    // Returns the CMap alone, without the one that it builds on.
    virtual std::optional<GFCMap> FindCMap(std::string_view name);

    // Finds a CMap together with the chain of those that it builds on, as far as they can be found.
    std::optional<GFCMap> FindCMapWithParents(std::string_view name);
};
