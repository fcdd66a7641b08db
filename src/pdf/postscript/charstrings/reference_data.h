#pragma once

#include "pdf/postscript/charstrings/syntax.h"

#include <compare>
#include <span>
#include <string_view>
#include <vector>

// Something that a charstring needs besides itself.
struct GFSubr
{
    // Glyph is a part of an accented character: its number in a CFF font, its StandardEncoding code in a Type 1 font.
    enum Kind { Local = 1, Other, Glyph, CFFLocal, CFFGlobal };

    Kind kind = Local;

    // The place in its array or INDEX, without any bias.
    int number = 0;

    // For CFFLocal only: whose subroutine it is.
    int fontDict = -1;

    auto operator<=>(const GFSubr &) const = default;
};

// The plain instructions of a subroutine or glyph, which live as long as their font.
struct CharstringRef
{
    GFSubr id;
    std::string_view bytes;
};

// The entries of a Private dictionary that hinting uses.
struct GFHintData
{
    struct Zone
    {
        double bottom;
        double top;
    };

    // Takes the zones from two lists of pairs. The first pair of BlueValues is a bottom zone, as are all of OtherBlues.
    void SetZones(std::span<const double> blueValues, std::span<const double> otherBlues);

    std::vector<Zone> topZones;
    std::vector<Zone> bottomZones;
    double blueShift = 7;
    double blueFuzz = 1;

    // The standard width, if there is one, followed by StemSnapH or StemSnapV.
    std::vector<double> horizontalStemWidths;
    std::vector<double> verticalStemWidths;

    bool forceBold = false;

    // When false, points are only transformed.
    bool enabled = false;
};

// What a charstring may ask of its font. This base class serves programs that have no font around them: every request
// throws GFError::IllegalDictProgram.
class Type1FontReferenceData
{
public:
    virtual ~Type1FontReferenceData() = default;

    // These two take the operand of the call. They throw GFException when there is no such subroutine.
    virtual CharstringRef GetLocalSubr(int number) const;
    virtual CharstringRef GetGlobalSubr(int number) const;

    // Returns the glyph that has this code in StandardEncoding, or throws GFException.
    virtual CharstringRef GetStandardGlyph(int code) const;

    int charstringType = kType1Charstrings;
    double defaultWidth = 0;
    double nominalWidth = 0;
    GFHintData hints;

    // Empty unless this is a Multiple Master font.
    std::vector<double> weightVector;
};
