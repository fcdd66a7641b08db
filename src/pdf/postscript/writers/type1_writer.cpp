#include "pdf/postscript/writers/type1_writer.h"

#include "pdf/postscript/charstrings/charstring.h"
#include "pdf/postscript/string_syntax.h"
#include "pdf/postscript/type1/cipher.h"
#include "pdf/postscript/type1/other_subrs.h"
#include "pdf/postscript/type1/type1_font.h"

#include <algorithm>
#include <charconv>

namespace {

using Dict = GFType1Font::Dict;
using Form = GFType1Font::Form;

// The text of a dictionary's entries, and their number for its size.
struct Definitions
{
    // An empty value is left out.
    void Add(std::string_view key, const std::string &value, std::string_view definer = "def")
    {
        if (value.empty())
            return;
        text.append(" /").append(key).append(" ").append(value).append(" ").append(definer);
        ++count;
    }

    std::string text;
    int count = 0;
};

class Type1Subset
{
public:
    Type1Subset(std::string_view program, std::span<const std::string> glyphs) : program_(program), font_(program)
    {
        for (const std::string &name : glyphs)
            Keep(name);
        Keep(".notdef");
        for (const GFSubr &used : usage_.GetUsed())
            if (used.kind == GFSubr::Glyph)
                kept_.insert(GetStandardGlyphName(used.number));
    }

    std::string Write(std::string_view newName) const
    {
        static constexpr std::size_t kTrailerZeros = 512;
        const std::string name = newName.empty() ? font_.GetEntry(Dict::Font, "FontName", Form::Name) : std::string(newName);
        const Definitions entries = DefinePublicEntries(name);
        // The dictionary needs one more place, for Private.
        return WriteHeaderLine(newName) + "\n" + std::to_string(entries.count + 1) + " dict begin " + entries.text +
               "  currentdict end \n currentfile eexec\r" + Type1Encrypt("5Q a" + WritePrivatePart(), kEexecKey) + " " +
               std::string(kTrailerZeros, '0') + " cleartomark";
    }

private:
    void Keep(std::string_view name)
    {
        if (kept_.insert(name).second)
            usage_.AddGlyph(font_.GetCharString(name), font_);
    }

    // The source's first line, with the new name in place of the name without its subset prefix.
    std::string WriteHeaderLine(std::string_view newName) const
    {
        static constexpr std::size_t kPrefixLength = 7;
        static constexpr std::string_view kLineEnds = "\r\n\f";
        // A first line that is no comment would be run a second time.
        if (!program_.starts_with('%'))
            return "%!PS-AdobeFont-1.0";
        std::string line(program_.substr(0, program_.find_first_of(kLineEnds)));
        if (newName.size() <= kPrefixLength || newName.find_first_of(kLineEnds) != newName.npos)
            return line;
        // The search begins behind "%!...:", or a font called Font or PS would break the line by which readers know the format.
        const std::string_view baseName = newName.substr(kPrefixLength);
        if (const std::size_t place = line.find(baseName, line.find_first_of(": ") + 1); place != line.npos && place > 0)
            line.replace(place, baseName.size(), newName);
        return line;
    }

    Definitions DefinePublicEntries(const std::string &name) const
    {
        Definitions entries;
        if (const Definitions info = DefineFontInfo(); info.count > 0)
            entries.Add("FontInfo", std::to_string(info.count) + " dict dup begin" + info.text + " end", "readonly def");
        if (!name.empty())
            entries.Add("FontName", WriteLiteralName(name));
        entries.Add("Encoding", WriteEncoding());
        Copy(entries, Dict::Font, "PaintType", Form::Integer);
        Copy(entries, Dict::Font, "FontType", Form::Integer);
        entries.Add("FontMatrix", std::string("[").append(font_.GetFontMatrixText()).append("]"), "readonly def");
        entries.Add("FontBBox", std::string("{").append(WriteBox()).append("}"), "readonly def");
        Copy(entries, Dict::Font, "UniqueID", Form::Integer);
        Copy(entries, Dict::Font, "StrokeWidth", Form::Real);
        return entries;
    }

    Definitions DefineFontInfo() const
    {
        Definitions entries;
        for (const std::string_view key : {"version", "Notice", "Copyright", "FullName", "FamilyName", "Weight"})
            if (const std::string text = font_.GetEntry(Dict::FontInfo, key, Form::Text); !text.empty())
                entries.Add(key, WriteStringLiteral(text), "readonly def");
        Copy(entries, Dict::FontInfo, "ItalicAngle", Form::Real);
        Copy(entries, Dict::FontInfo, "isFixedPitch", Form::Boolean);
        Copy(entries, Dict::FontInfo, "UnderlinePosition", Form::Real);
        Copy(entries, Dict::FontInfo, "UnderlineThickness", Form::Real);
        return entries;
    }

    void Copy(Definitions &entries, Dict dict, std::string_view key, Form form) const
    {
        std::string value = font_.GetEntry(dict, key, form);
        if (dict == Dict::Private && form == Form::Real && value.starts_with("0."))
            value.erase(0, 1);
        const bool isList = form == Form::Integers || form == Form::Reals;
        if (key == "MinFeature" && !value.empty())
            value = "{" + value + "}";
        else if (key == "BlueValues" || (isList && !value.empty()))
            value = "[" + value + "]";
        entries.Add(key, value);
    }

    std::string WriteEncoding() const
    {
        if (font_.HasStandardEncoding())
            return "StandardEncoding";
        std::string text = "256 array 0 1 255 {1 index exch /.notdef put } for";
        const std::vector<std::string_view> names = font_.GetEncoding();
        for (std::size_t code = 0; code < names.size(); ++code)
            if (names[code] != ".notdef" && names[code].size() <= kLongestEncodedName && kept_.contains(names[code]))
                text += "\rdup " + std::to_string(code) + " " + WriteLiteralName(names[code]) + " put";
        return text + " readonly";
    }

    std::string WriteBox() const
    {
        static constexpr int kDigits = 15;
        std::string text;
        for (const double value : font_.GetFontBBox()) {
            char buffer[32];
            text += text.empty() ? "" : " ";
            text.append(buffer,
                        std::to_chars(std::begin(buffer), std::end(buffer), value, std::chars_format::general, kDigits).ptr);
        }
        return text;
    }

    std::string WritePrivatePart() const
    {
        static constexpr int kHelperProcedures = 3;
        const Definitions entries = DefinePrivateEntries();
        return "dup /Private " + std::to_string(entries.count + kHelperProcedures) +
               " dict dup begin /RD {string currentfile exch readstring pop} executeonly def"
               " /ND {noaccess def} executeonly def /NP {noaccess put} executeonly def" +
               entries.text + " 2 index /CharStrings " + std::to_string(kept_.size()) + " dict dup begin " + WriteGlyphs() +
               " end end readonly put noaccess put dup /FontName get exch definefont pop mark currentfile closefile ";
    }

    Definitions DefinePrivateEntries() const
    {
        static constexpr std::pair<std::string_view, Form> kCopied[] = {
            {"UniqueID", Form::Integer},     {"BlueValues", Form::Reals},          {"OtherBlues", Form::Integers},
            {"FamilyBlues", Form::Integers}, {"FamilyOtherBlues", Form::Integers}, {"BlueScale", Form::Real},
            {"BlueShift", Form::Integer},    {"BlueFuzz", Form::Integer},          {"StdHW", Form::Reals},
            {"StdVW", Form::Reals},          {"StemSnapH", Form::Reals},           {"StemSnapV", Form::Reals},
            {"ForceBold", Form::Boolean},    {"LanguageGroup", Form::Integer},     {"password", Form::Integer},
            {"lenIV", Form::Integer},        {"MinFeature", Form::Reals},          {"RndStemUp", Form::Boolean},
        };
        Definitions entries;
        entries.Add("OtherSubrs", WriteOtherSubrs(), "noaccess def");
        for (const auto &[key, form] : kCopied)
            Copy(entries, Dict::Private, key, form);
        entries.Add("Erode", font_.GetSourceText("Erode"));
        Copy(entries, Dict::Private, "ExpansionFactor", Form::Real);
        if (const std::string subrs = WriteSubrs(); !subrs.empty())
            entries.Add("Subrs", std::to_string(font_.GetSubrs().size()) + " array " + subrs, "ND");
        return entries;
    }

    // Of an array that the source fills step by step, only the first token was captured.
    std::string WriteOtherSubrs() const
    {
        const std::string text = font_.GetSourceText("OtherSubrs");
        return text.empty() || text.starts_with('[') || text.starts_with('{') ? text : std::string(kStandardOtherSubrs);
    }

    // Appends what follows the name or number of a charstring.
    static void AppendCharstring(std::string &text, std::string_view stored, std::string_view definer)
    {
        text.append(" ")
            .append(std::to_string(stored.size()))
            .append(" RD ")
            .append(stored)
            .append(" ")
            .append(definer)
            .append("\r");
    }

    std::string WriteSubrs() const
    {
        std::string stub = "\xD9\x51\x35\xCE";
        stub.resize(std::max(font_.GetLenIV(), kCipherLeadBytes));
        AppendOperator(stub, CharstringOp::Return);
        stub = Type1Encrypt(stub, kCharstringKey);

        std::string text;
        for (int number = 0; number < std::ssize(font_.GetSubrs()); ++number) {
            const PSObject &subr = font_.GetSubrs()[number];
            if (!subr.Is(PSType::String))
                continue;
            const bool isKept = number < kReservedSubrs || usage_.GetUsed().contains({GFSubr::Local, number});
            text.append(number > 0 ? " dup " : "dup ").append(std::to_string(number));
            AppendCharstring(text, isKept ? subr.Text() : stub, "NP");
        }
        return text;
    }

    std::string WriteGlyphs() const
    {
        std::string text;
        const auto write = [&](std::string_view name) {
            text += WriteLiteralName(name);
            AppendCharstring(text, font_.GetStoredCharString(name), "ND");
        };
        for (const std::string_view name : kept_) {
            if (name == ".notdef")
                continue;
            text += text.empty() ? "" : " ";
            write(name);
        }
        text += " ";
        write(".notdef");
        return text;
    }

    // Longer names would only serve to multiply the size of the output by the number of codes.
    static constexpr std::size_t kLongestEncodedName = 16383;

    std::string_view program_;
    GFType1Font font_;
    std::set<std::string_view> kept_;
    GFUsage usage_;
};

} // namespace

std::string GFType1Writer::WriteFontProgram(std::string_view program, std::span<const std::string> glyphs,
                                            std::string_view newName)
{
    return Type1Subset(program, glyphs).Write(newName);
}
