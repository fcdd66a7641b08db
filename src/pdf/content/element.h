#pragma once

#include "pdf/content/graphic_state.h"
#include "pdf/document/kinds.h"
#include "pdf/document/selection.h"

struct GOPath
{
    GPathData path;
    bool stroked = false;
    GOFillRule fillRule = GOFillRule::None;

    // An operator that we cannot read has interrupted the path. The next path element continues it.
    bool isUnfinished = false;

    // The step by which the path also becomes a clip for what follows, if it does.
    std::shared_ptr<const GOStateStep> clipStep;
};

// Text that one operator shows. Without pieces it only moves the position.
struct GOText
{
    // An offset from the start of the current line, or a new text matrix.
    using Move = std::variant<GPoint, GMatrix>;

    // Strings of character codes, and adjustments in thousandths of the font size.
    std::vector<std::variant<std::string, double>> pieces;

    // The text matrix at the start of the line. Text that follows other text without a move begins where that ended.
    GMatrix matrix;

    // The moves since the last text. They are written again as long as they lead to `matrix`.
    std::vector<Move> moves;

    static GMatrix ApplyMove(const GMatrix &line, const Move &move);
};

// An image, a form, a shading or a PostScript object that is painted.
struct GOPlaced
{
    GOResourcePtr resource;
};

struct GOInlineImage
{
    GADict dictionary;

    // The data as they are encoded.
    std::string data;

    // The colour space, when the dictionary names one of the resources.
    GOResourcePtr colorSpace;
};

// A marked point, or a marked sequence whose elements are the children.
struct GOMarked
{
    GNameAtom tag;

    // At most one of them is set: properties that stand in the contents, or a resource such as a layer.
    std::optional<GADict> properties;
    GOResourcePtr resource;
    bool isPoint = false;

    // The state at the end of a sequence. Without it the sequence ends in the state in which it began.
    std::shared_ptr<const GOGraphicState> endState;
};

// An operator with its operands that is carried through as it stands.
struct GOUnknownObject
{
    std::string text;
};

struct GOElement;
using GOElements = std::vector<std::shared_ptr<GOElement>>;

// One thing that a content stream paints or marks, with the graphics state in which it does so.
struct GOElement
{
    GOGraphicState state;
    std::variant<GOPath, GOText, GOPlaced, GOInlineImage, GOMarked, GOUnknownObject> what;
    GOElements children;

    // Neither is written into the contents.
    GOSelection selection;
    GOUserFlags userFlags;

    GOKind GetKind() const;
};
