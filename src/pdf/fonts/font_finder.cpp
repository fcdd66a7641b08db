/*
 * Supplies the defaults, which find nothing, and joins CMaps into a chain by asking the
 * overridable FindCMap for one parent after another.
 */
#include "pdf/fonts/font_finder.h"

#include <set>

std::optional<GFFont> GFFontFinder::FindFont(std::string_view, GFFontKind, const GFDesign &)
{
    return {};
}

std::optional<GFCMap> GFFontFinder::FindCMap(std::string_view)
{
    return {};
}

std::optional<GFCMap> GFFontFinder::FindCMapWithParents(std::string_view name)
{
    const std::optional<GFCMap> found = FindCMap(name);
    // A name already in the set ends the walk, so CMaps that lead back to one another cannot keep
    // it going forever.
    std::set<std::string> visited{"", std::string(name)};
    for (std::optional<GFCMap> child = found; child && visited.insert(child->GetUseCMapName()).second;) {
        const std::optional<GFCMap> parent = FindCMap(child->GetUseCMapName());
        if (parent)
            child->SetUseCMap(*parent);
        child = parent;
    }
    return found;
}
