/*
 * Reads and checks the entries of a Type 1 font dictionary and its Private dictionary. Each
 * function sets up an EntryReader for one dictionary; its getters return the default for a missing
 * entry and pass the others through Check, which throws invalidfont. Some entries are read for
 * that check alone and their values dropped.
 */
#include "pdf/postscript/type1/font_entries.h"

#include "pdf/postscript/rounding.h"
#include "pdf/postscript/type1/cipher.h"

#include <algorithm>

namespace {

constexpr std::string_view kPrivateDictDetail = "in Type1ClassicReferenceData::Initialise()";

// An empty array passes.
bool isNumberArray(const PSObject &object)
{
    return object.Is(PSType::Array) && std::ranges::all_of(object.Elements(), &PSObject::IsNumber);
}

// Typed look-ups in one dictionary. A missing entry gives the default.
class EntryReader
{
public:
    // Keeps a reference to the interpreter and a view of the detail text, so both must outlive the
    // reader.
    EntryReader(const PSInterpreter &interpreter, const PSObject &dict, std::string_view detail)
        : interpreter_(interpreter), dict_(dict), detail_(detail)
    {
    }

    const PSObject *Find(std::string_view key) const { return interpreter_.Find(dict_, key); }

    void Check(bool isValid) const
    {
        if (!isValid)
            throw GFPostScriptException(PSError::InvalidFont, detail_);
    }

    // For integers and booleans.
    std::int32_t Get(std::string_view key, PSType type, std::int32_t missing) const
    {
        const PSObject *value = Find(key);
        Check(!value || value->Is(type));
        // Booleans are held in the integer field too.
        return value ? value->integer : missing;
    }

    double GetNumber(std::string_view key, double missing) const
    {
        const PSObject *value = Find(key);
        Check(!value || value->IsNumber());
        return value ? value->Number() : missing;
    }

    std::vector<double> GetNumbers(std::string_view key, std::size_t most) const
    {
        const PSObject *value = Find(key);
        if (!value)
            return {};
        // The length is checked before the vector is allocated, which bounds its size.
        Check(value->length <= most && isNumberArray(*value));
        std::vector<double> numbers(value->length);
        std::ranges::transform(value->Elements(), numbers.begin(), &PSObject::Number);
        return numbers;
    }

    std::vector<double> GetZoneEdges(std::string_view key, std::size_t most) const
    {
        std::vector<double> edges = GetNumbers(key, most);
        // Edges come in pairs, the two ends of a zone, so an odd count is invalid.
        Check(edges.size() % 2 == 0);
        // An edge beyond 32 bits throws NumberOutOfRange from IRound, not invalidfont.
        std::ranges::transform(edges, edges.begin(), IRound);
        return edges;
    }

    void ReadZones(GFHintData &hints, std::string_view bluesKey, std::string_view otherBluesKey) const
    {
        static constexpr std::size_t kMostBlues = 96;
        static constexpr std::size_t kMostOtherBlues = 10;
        // Without blues the other blues are not looked at, and the hints keep the zones they
        // started with.
        if (const std::vector<double> blues = GetZoneEdges(bluesKey, kMostBlues); !blues.empty())
            hints.SetZones(blues, GetZoneEdges(otherBluesKey, kMostOtherBlues));
    }

    // The standard width goes in front of the snap widths, even when it is one of them: StdHW [50]
    // with StemSnapH [50 62] gives 50, 50, 62. A standard width of 0 counts as none.
    std::vector<double> GetStemWidths(std::string_view standardKey, std::string_view snapKey) const
    {
        static constexpr std::size_t kMostSnapWidths = 12;
        std::vector<double> widths = GetNumbers(snapKey, kMostSnapWidths);
        if (const PSObject *standard = Find(standardKey)) {
            // The length is tested before the first element is touched. Further elements are
            // ignored.
            Check(standard->Is(PSType::Array) && standard->length > 0 && standard->Elements()[0].IsNumber());
            if (standard->Elements()[0].Number() != 0)
                widths.insert(widths.begin(), standard->Elements()[0].Number());
        }
        return widths;
    }

    // Every value is null, a number, or an array of four numbers or of that other length.
    void CheckMetrics(std::string_view key, std::size_t otherLength) const
    {
        const PSObject *metrics = Find(key);
        if (!metrics)
            return;
        Check(metrics->Is(PSType::Dict));
        // Entries that are no longer live are passed over.
        for (const auto &[name, value, live] : metrics->Dict().GetEntries())
            Check(!live || value.Is(PSType::Null) || value.IsNumber() ||
                  ((value.length == 4 || value.length == otherLength) && isNumberArray(value)));
    }

private:
    const PSInterpreter &interpreter_;
    PSObject dict_;
    std::string_view detail_;
};

} // namespace

GFHintData ReadHintData(const PSInterpreter &interpreter, const PSObject &font, const PSObject &privateDict)
{
    const EntryReader entries(interpreter, privateDict, kPrivateDictDetail);
    GFHintData hints;
    entries.ReadZones(hints, "BlueValues", "OtherBlues");
    // The values that GFHintData starts with serve as the defaults.
    hints.blueShift = IRound(entries.GetNumber("BlueShift", hints.blueShift));
    hints.blueFuzz = IRound(entries.GetNumber("BlueFuzz", hints.blueFuzz));
    hints.horizontalStemWidths = entries.GetStemWidths("StdHW", "StemSnapH");
    hints.verticalStemWidths = entries.GetStemWidths("StdVW", "StemSnapV");
    hints.forceBold = entries.Get("ForceBold", PSType::Boolean, false);
    // This flag is looked up in the font dictionary, unlike the entries above.
    const PSObject *ignoresHints = interpreter.Find(font, "IgnoreHints");
    hints.enabled = !ignoresHints || !ignoresHints->IsTrue();

    // Hinting does not use the following, but a font in which they are wrong is not passed on.
    GFHintData family;
    // The zones read here are dropped; the call is made for the exceptions it can raise.
    entries.ReadZones(family, "FamilyBlues", "FamilyOtherBlues");
    entries.GetNumber("BlueScale", 0);
    // Being there is enough at this point. GFType1Font::GetFontBBox checks the form when the box
    // is asked for.
    entries.Check(interpreter.Find(font, "FontBBox"));
    return hints;
}

int ReadLenIV(const PSInterpreter &interpreter, const PSObject &privateDict)
{
    static constexpr int kMostLeadBytes = 255;
    const EntryReader entries(interpreter, privateDict, kPrivateDictDetail);
    const int lenIV = entries.Get("lenIV", PSType::Integer, kCipherLeadBytes);
    // More than 255 is an error, while every negative value becomes -1: a missing entry gives 4,
    // and -3 gives -1.
    entries.Check(lenIV <= kMostLeadBytes);
    return std::max(lenIV, -1);
}

void CheckRenderingEntries(const PSInterpreter &interpreter, const PSObject &font)
{
    enum { kFilled = 0, kOutlined = 2 };
    const EntryReader entries(interpreter, font, {});
    const int paintType = entries.Get("PaintType", PSType::Integer, kFilled);
    entries.Check(paintType == kFilled || paintType == kOutlined);
    entries.GetNumber("StrokeWidth", 0);
    entries.Check(!entries.Find("CDevProc") || entries.Find("CDevProc")->IsProcedure());
    // Metrics takes arrays of two or four numbers, Metrics2 arrays of four.
    entries.CheckMetrics("Metrics", 2);
    entries.CheckMetrics("Metrics2", 4);
}
