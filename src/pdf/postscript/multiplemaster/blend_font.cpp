/*
 * Turns a Multiple Master font program into a plain Type 1 program for one point of its design
 * space. CreateMMInstance parses the program, has the design space turn the requested coordinates
 * into one weight per master, and then changes the parsed font in place before writing it out.
 * Names and ids depend on the coordinates, whereas dictionary entries and charstrings depend on
 * the weights. Dictionary values move from the font's blend dictionaries into its ordinary ones,
 * so what is left in the former shows what was not interpolated.
 */
#include "pdf/postscript/multiplemaster/blend_font.h"

#include "pdf/postscript/multiplemaster/charstring_blending.h"
#include "pdf/postscript/multiplemaster/design_space.h"
#include "pdf/postscript/multiplemaster/value_text.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace Facet {
namespace {

// The result is a view, either of a literal or of the argument itself, so for an unlisted type it
// lives only as long as the caller's string.
std::string_view abbreviateAxis(std::string_view type)
{
    static constexpr std::pair<std::string_view, std::string_view> kAbbreviations[] = {
        {"Weight", "wt"}, {"Width", "wd"}, {"OpticalSize", "op"}, {"Style", "st"}};
    for (const auto &[name, abbreviation] : kAbbreviations)
        if (name == type)
            return abbreviation;
    return type;
}

// The axis types are either empty or one for each axis, which FacetMMSpace::Of ensures. For the
// design 215, 600 on Weight and Width, the font name gains "_215_600_" and the full name "_215 wt
// 600 wd".
void renameAfterDesign(Type1Font &font, std::span<const double> design, std::span<const std::string> axisTypes)
{
    std::string nameSuffix;
    std::string fullNameSuffix;
    for (std::size_t axis = 0; axis < design.size(); ++axis) {
        nameSuffix += "_" + WriteValue(design[axis]);
        fullNameSuffix += (axis == 0 ? "_" : " ") + WriteValue(design[axis]);
        if (!axisTypes.empty())
            fullNameSuffix.append(" ").append(abbreviateAxis(axisTypes[axis]));
    }
    font.dicts.font.Set("FontName", "/" + std::string(font.GetName()) + nameSuffix + "_");
    if (const std::optional<std::string> fullName = ReadString(font.dicts.fontInfo.Get("FullName")))
        font.dicts.fontInfo.Set("FullName", WriteString(*fullName + fullNameSuffix));
}

// Printers cache glyphs by a font's id, so each instance needs its own: the font's, followed by the coordinates.
void replaceUniqueID(FontDictionaries &dicts, std::span<const double> design)
{
    // An XUID that the font already has wins over its UniqueID. With only a UniqueID of 1234, the
    // list starts as 1 1234, and the design 215, 600 makes it 1 1234 21500 60000.
    static constexpr double kOrganizationOfUniqueIDs = 1;
    std::optional<std::vector<double>> id = ReadNumbers(dicts.font.Get("XUID"));
    if (const std::optional<int> uniqueID = ReadInteger(dicts.font.Get("UniqueID")); uniqueID && !id)
        id = std::vector<double>{kOrganizationOfUniqueIDs, static_cast<double>(*uniqueID)};
    // The old ids go even when no new one can be formed, since they would name the instance as the
    // original font. They are read above, before they are removed.
    dicts.font.Remove("UniqueID");
    dicts.font.Remove("XUID");
    dicts.privateDict.Remove("UniqueID");
    if (!id)
        return;
    // Scaling by 100 keeps two decimals in an integer, so 12.5 becomes 1250 and differs from 12.
    for (const double coordinate : design)
        id->push_back(std::trunc(coordinate * 100));
    dicts.font.Set("XUID", WriteValues(*id));
}

// Replaces entries by the weighted sum of their masters' values under Blend. An entry with too few values is left alone.
class BlendFont
{
public:
    BlendFont(Type1Font &font, std::span<const double> weights, FacetMMSpace::Messages &messages)
        : font_(font), weights_(weights), messages_(messages)
    {
    }

    void InterpolateDictionaries()
    {
        // The box has to be interpolated before it is rounded, because RoundBox reads the stored
        // result. The reports on leftovers likewise come after the entries of their dictionary
        // have been handled.
        InterpolateList(&FontDictionaries::font, "FontBBox");
        RoundBox();
        for (const std::string_view key :
             {"BlueValues", "OtherBlues", "FamilyBlues", "FamilyOtherBlues", "StdHW", "StdVW", "StemSnapH", "StemSnapV"})
            InterpolateList(&FontDictionaries::privateDict, key);
        for (const std::string_view key : {"BlueScale", "BlueShift", "BlueFuzz"})
            InterpolateNumber(&FontDictionaries::privateDict, key);
        InterpolateForceBold();
        for (const std::string_view key : {"UnderlinePosition", "UnderlineThickness", "ItalicAngle"})
            InterpolateNumber(&FontDictionaries::fontInfo, key);
        ReportLeftovers(&FontDictionaries::font, {"Private", "FontInfo", "ConvertDesignVector", "NormalizeDesignVector"},
                        "Blend");
        ReportLeftovers(&FontDictionaries::privateDict, {"Erode", "BuildCharArray"}, "BlendPrivate");
    }

private:
    using Dict = Definitions FontDictionaries::*;

    // Returns "" unless the font has the entry itself too.
    std::string_view GetMasterValues(Dict dict, std::string_view key) const
    {
        return (font_.dicts.*dict).Get(key).empty() ? std::string_view() : (font_.blend.*dict).Get(key);
    }

    // With weights 0.25 and 0.75, the values 40 and 80 give 70. Values beyond the number of
    // weights are ignored. GetWeights never returns an empty list, so an entry that could not be
    // read, passed as no values, fails the size test.
    std::optional<double> Weigh(const std::vector<double> &values) const
    {
        if (values.size() < weights_.size())
            return {};
        return std::inner_product(weights_.begin(), weights_.end(), values.begin(), 0.0);
    }

    void InterpolateNumber(Dict dict, std::string_view key)
    {
        static constexpr double kAlmostHalf = 0.49;
        static constexpr double kTolerance = 0.001;
        const std::optional<double> value = Weigh(ReadNumbers(GetMasterValues(dict, key)).value_or(std::vector<double>()));
        if (!value)
            return;
        // Adding 0.49 before truncation sends an exact half down: 1.5 becomes 1, and 1.6 becomes
        // 2. The other keys are stored unrounded, so the message below can only concern BlueFuzz.
        const double stored = key == "BlueFuzz" ? std::trunc(*value + kAlmostHalf) : *value;
        if (std::abs(stored - *value) >= kTolerance)
            messages_.push_back("interpolated " + std::string(key) + " should be an integer (it is " + WriteValue(*value) + ")");
        Store(dict, key, WriteValue(stored));
    }

    // Removing the blend entry marks it as done, which is what ReportLeftovers relies on.
    void Store(Dict dict, std::string_view key, std::string value)
    {
        (font_.dicts.*dict).Set(key, std::move(value));
        (font_.blend.*dict).Remove(key);
    }

    void ReportLeftovers(Dict dict, std::initializer_list<std::string_view> expected, std::string_view name)
    {
        for (const std::string &key : (font_.blend.*dict).GetKeys())
            if (std::ranges::find(expected, key) == expected.end())
                messages_.push_back("didn't interpolate " + key + " in " + std::string(name));
    }

    void InterpolateList(Dict dict, std::string_view key)
    {
        const std::optional<std::vector<std::vector<double>>> elements = ReadNumberLists(GetMasterValues(dict, key));
        if (!elements)
            return;
        std::vector<double> values;
        // The outer list has one element per value of the result, the inner one a number per
        // master. With two equal weights, {-10 -20} and {0 10} give -15 and 5. Nothing is stored
        // until all elements are weighed, so a short one leaves the entry whole.
        for (const std::vector<double> &masters : *elements) {
            if (!Weigh(masters))
                return;
            values.push_back(*Weigh(masters));
        }
        Store(dict, key, WriteValues(values));
    }

    void RoundBox()
    {
        const std::optional<std::vector<double>> box = ReadNumbers(font_.dicts.font.Get("FontBBox"));
        if (!box || box->size() != 4)
            return;
        // For a negative lower left and a positive upper right corner this rounds to the nearest
        // integer, halves going outwards: -10.6 becomes -11 and 700.5 becomes 701.
        const double rounded[] = {std::trunc((*box)[0] - 0.5), std::trunc((*box)[1] - 0.5), std::trunc((*box)[2] + 0.5),
                                  std::trunc((*box)[3] + 0.5)};
        font_.dicts.font.Set("FontBBox", WriteValues(rounded, "{}"));
    }

    void InterpolateForceBold()
    {
        const auto flags = ReadElements(GetMasterValues(&FontDictionaries::privateDict, "ForceBold"));
        const std::optional<double> threshold = ReadNumber(font_.dicts.privateDict.Get("ForceBoldThreshold"));
        if (!flags || !threshold || flags->size() != weights_.size())
            return;
        // Flags count as 1 or 0. With weights 0.6 and 0.4, true and false give 0.6, which a
        // threshold of 0.5 turns into true. The size check above guarantees that Weigh returns a
        // value here.
        std::vector<double> values(flags->size());
        std::ranges::transform(*flags, values.begin(), [](std::string_view flag) { return flag == "true"; });
        Store(&FontDictionaries::privateDict, "ForceBold", *Weigh(values) >= *threshold ? "true" : "false");
    }

    Type1Font &font_;
    std::span<const double> weights_;
    FacetMMSpace::Messages &messages_;
};

} // namespace
} // namespace Facet

bool IsMultipleMaster(std::string_view program)
{
    // Only the clear text before the encrypted part is searched. Without that marker, find returns
    // npos and substr takes the whole program.
    return program.substr(0, program.find("currentfile eexec")).find("/BlendDesignPositions") != program.npos;
}

std::optional<std::string> CreateMMInstance(std::string_view program, const std::map<std::string, int> &design,
                                            std::vector<std::string> *messages)
{
    // A local list stands in when the caller wants no messages, so the code below need not test
    // for null.
    std::vector<std::string> unheard;
    std::vector<std::string> &heard = messages ? *messages : unheard;
    Facet::Type1Font font = Facet::Type1Font::Read(program);
    const std::optional<Facet::FacetMMSpace> space = Facet::FacetMMSpace::Of(font, heard);
    if (!space || font.GetName().empty() || font.glyphs.empty())
        return {};
    const std::optional<std::vector<double>> coordinates = space->GetDesignVector(design, heard);
    const std::optional<std::vector<double>> weights = coordinates ? space->GetWeights(*coordinates, heard) : std::nullopt;
    if (!weights)
        return {};
    Facet::renameAfterDesign(font, *coordinates, space->GetAxisTypes());
    Facet::replaceUniqueID(font.dicts, *coordinates);
    Facet::BlendFont(font, *weights, heard).InterpolateDictionaries();
    Facet::BlendCharstrings(font, *weights);
    return font.Write();
}
