#pragma once

#include "foundation/geometry/path_data.h"
#include "pdf/postscript/charstrings/calculator.h"
#include "pdf/postscript/charstrings/reference_data.h"

#include <set>

// One decoder runs Type 1 and Type 2 charstrings. It emulates flex and hint replacement instead of running the font's
// OtherSubrs. A charstring that runs out ends its glyph. Failures are GFException.

enum class GFStemDirection { Horizontal, Vertical };

struct GFStem
{
    // The lower or left edge, in the glyph's coordinates. A negative width runs the other way.
    double position;
    double width;
};

// The start, the reference point, and the six points of the two curves.
using GFFlexPoints = std::array<GPoint, 8>;

// Receives what a charstring does. Points are absolute and in the units of the font.
class CharstringVisitor
{
public:
    virtual ~CharstringVisitor() = default;

    // A visitor that does not draw gets neither segments nor stems, and the operands of path operators go unchecked.
    virtual bool Draws() const { return true; }

    // Every subpath begins with a MoveTo, holds at least one line or curve, and ends with a ClosePath.
    virtual void Segment(const GPathSegment & /*segment*/) {}

    // The flex of a Type 1 font, with its height in hundredths of a pixel. By default it becomes two curves.
    virtual void Flex(const GFFlexPoints &points, double height);

    virtual void Metrics(GPoint /*sideBearing*/, double /*width*/) {}

    // Three stems come together when they are to be spaced evenly.
    virtual void Stems(GFStemDirection /*direction*/, std::span<const GFStem> /*stems*/) {}

    // The stems that follow replace the earlier ones.
    virtual void ResetHints() {}

    virtual void Use(const GFSubr & /*subr*/) {}
};

// Runs a glyph; an accented character with both of its parts.
void RunCharstring(std::string_view bytes, const Type1FontReferenceData &font, CharstringVisitor &visitor,
                   CharstringBudget &budget);

struct CharstringResult
{
    // The operand stack at the end, the bottom first.
    std::vector<double> values;
    std::size_t bytesUsed = 0;
};

// Runs a program that computes without a font around it, up to its endchar or return. Only with weights can it
// call the OtherSubrs of Multiple Master fonts.
CharstringResult EvaluateCharstring(std::string_view bytes, int charstringType, CharstringRegistry &registry,
                                    CharstringBudget &budget, std::vector<double> weights = {});

struct GFOutline
{
    GPathData path;
    double width = 0;
};

// Appends a segment. Throws when the path grows beyond what any real glyph needs.
void AppendSegment(GPathData &path, const GPathSegment &segment);

// Returns the outline as it was designed, without hinting.
GFOutline GetOutline(std::string_view bytes, const Type1FontReferenceData &font);

// Collects everything that some glyphs of one font need.
class GFUsage : private CharstringVisitor
{
public:
    void AddGlyph(std::string_view bytes, const Type1FontReferenceData &font) { RunCharstring(bytes, font, *this, budget_); }

    const std::set<GFSubr> &GetUsed() const { return used_; }

private:
    bool Draws() const override { return false; }
    void Use(const GFSubr &subr) override;

    std::set<GFSubr> used_;
    CharstringBudget budget_;
};
