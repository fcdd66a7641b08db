/*
 * Applies a text move to a line matrix, and classes an element by its variant alternative, which
 * the kind of a placed resource can refine.
 */
#include "pdf/content/element.h"

GMatrix GOText::ApplyMove(const GMatrix &line, const Move &move)
{
    const GPoint *offset = std::get_if<GPoint>(&move);
    return offset ? GMatrix{1, 0, 0, 1, offset->x, offset->y}.Then(line) : std::get<GMatrix>(move);
}

GOKind GOElement::GetKind() const
{
    // The order must follow the alternatives of `what`, whose index selects the entry.
    constexpr GOKind byAlternative[] = {GOKind::Path,        GOKind::Text,          GOKind::XObject,
                                        GOKind::InlineImage, GOKind::MarkedContent, GOKind::UnknownOperator};
    const GOPlaced *placed = std::get_if<GOPlaced>(&what);
    switch (placed ? placed->resource->kind : GOResource::XObject) {
    case GOResource::Image:
        return GOKind::Image;
    case GOResource::Form:
        return GOKind::Form;
    case GOResource::Shading:
        return GOKind::Shading;
    default:
        return byAlternative[what.index()];
    }
}
