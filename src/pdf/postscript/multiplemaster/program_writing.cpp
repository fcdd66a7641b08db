/*
 * Writes a Type1Font as program text: a clear part with the font dictionary, an encrypted part
 * with Private, Subrs and CharStrings, and the closing zeros. Each dictionary's size stands in
 * front of its entries, so LineWriter gathers the lines and counts them before the "dict" line is
 * made. Charstrings are encrypted on their own and then once more with the whole private part.
 * Both parts share one operand stack, so the order of the pieces matters.
 */
#include "pdf/postscript/multiplemaster/type1_program.h"
#include "pdf/postscript/multiplemaster/value_text.h"
#include "pdf/postscript/type1/cipher.h"
#include "pdf/postscript/type1/other_subrs.h"

#include <algorithm>

namespace Facet {
namespace {

// Copies entries of one dictionary, a line each, and counts them.
class LineWriter
{
public:
    using Keys = std::initializer_list<std::string_view>;

    explicit LineWriter(const Definitions &source) : source_(source) {}

    void Add(std::string_view key, std::string_view value, std::string_view definer = "def")
    {
        text.append("/").append(key).append(" ").append(value).append(" ").append(definer).append("\n");
        ++count;
    }

    // Strings are decoded and written anew, so their escapes come out in one form. Missing,
    // malformed and empty ones are left out.
    void CopyStrings(Keys keys)
    {
        for (const std::string_view key : keys)
            if (const std::string value = ReadString(source_.Get(key)).value_or(""); !value.empty())
                Add(key, WriteString(value), "readonly def");
    }

    // An entry whose value doesn't read as a number is dropped instead of being copied as it is.
    void CopyNumbers(Keys keys)
    {
        for (const std::string_view key : keys)
            if (const std::optional<double> value = ReadNumber(source_.Get(key)))
                Add(key, WriteValue(*value));
    }

    void CopyTexts(Keys keys, std::string_view definer = "def")
    {
        for (const std::string_view key : keys)
            if (!source_.Get(key).empty())
                Add(key, source_.Get(key), definer);
    }

    std::string text;
    int count = 0;

private:
    // Only referred to, so the dictionary has to outlive the writer.
    const Definitions &source_;
};

std::string writeFontInfo(const Definitions &source)
{
    LineWriter lines(source);
    lines.CopyStrings({"version", "Notice", "Copyright", "FullName", "FamilyName", "Weight"});
    // Copied only when it is a plain boolean, because CopyTexts passes on whatever text it finds.
    if (source.Get("isFixedPitch") == "true" || source.Get("isFixedPitch") == "false")
        lines.CopyTexts({"isFixedPitch"});
    lines.CopyNumbers({"ItalicAngle", "UnderlinePosition", "UnderlineThickness"});
    return "/FontInfo " + std::to_string(lines.count) + " dict dup begin\n" + lines.text + "end readonly def\n";
}

std::string writeEncoding(const Type1Font &font)
{
    if (!font.encoding)
        return "/Encoding StandardEncoding def\n";
    // The loop fills all 256 places with .notdef, so only other names need a line.
    std::string text = "/Encoding 256 array\n0 1 255 {1 index exch /.notdef put} for\n";
    for (std::size_t code = 0; code < font.encoding->size(); ++code)
        if (const std::string &name = (*font.encoding)[code]; !name.empty() && name != ".notdef")
            text += "dup " + std::to_string(code) + " /" + name + " put\n";
    return text + "readonly def\n";
}

std::string writeClearText(const Type1Font &font)
{
    // FontName, FontInfo, Encoding, PaintType, FontType, FontMatrix, StrokeWidth and FontBBox, and
    // the two that the encrypted part puts in later, Private and CharStrings. With a UniqueID but
    // no XUID the size becomes 11.
    static constexpr int kEntriesBesidesIDs = 10;
    const Definitions &source = font.dicts.font;
    std::string header = "%!PS-AdobeFont-1.0: " + std::string(font.GetName());
    // The header is a comment, so a version with a line break is cut there; the remainder would
    // otherwise be run as program text.
    if (const std::string version = ReadString(font.dicts.fontInfo.Get("version")).value_or(""); !version.empty())
        header += " " + version.substr(0, version.find_first_of("\r\n\f"));
    const int size = kEntriesBesidesIDs + !source.Get("UniqueID").empty() + !source.Get("XUID").empty();

    LineWriter lines(source);
    lines.CopyTexts({"FontName"});
    // Text added this way bypasses the count of the writer, which is not used here.
    lines.text += writeFontInfo(font.dicts.fontInfo) + writeEncoding(font);
    lines.CopyNumbers({"PaintType", "FontType"});
    lines.CopyTexts({"FontMatrix"}, "readonly def");
    lines.CopyNumbers({"StrokeWidth", "UniqueID"});
    lines.CopyTexts({"XUID", "FontBBox"}, "readonly def");
    return header + "\n" + std::to_string(size) + " dict begin\n" + lines.text + "currentdict end\ncurrentfile eexec\n";
}

std::string writePrivateEntries(const Definitions &source)
{
    LineWriter lines(source);
    // The charstrings below are written with these three names, whatever names the font itself
    // used for them.
    lines.Add("-|", "{string currentfile exch readstring pop}", "executeonly def");
    lines.Add("|-", "{noaccess def}", "executeonly def");
    lines.Add("|", "{noaccess put}", "executeonly def");
    lines.CopyTexts({"BlueValues", "OtherBlues", "FamilyBlues", "FamilyOtherBlues"});
    lines.CopyNumbers({"BlueScale", "BlueShift", "BlueFuzz"});
    lines.CopyTexts({"StdHW", "StdVW", "StemSnapH", "StemSnapV", "ForceBold"});
    lines.CopyNumbers({"LanguageGroup", "ExpansionFactor", "UniqueID"});
    lines.Add("MinFeature", "{16 16}", "|-");
    lines.Add("password", "5839");
    // Zero lead bytes, which matches writeCharstrings: it encrypts the plain charstring with
    // nothing in front. The two have to change together.
    lines.Add("lenIV", "0");
    lines.Add("OtherSubrs", kStandardOtherSubrs, "noaccess def");
    // The dictionary needs one more place, for Subrs.
    return "dup /Private " + std::to_string(lines.count + 1) + " dict dup begin\n" + lines.text;
}

std::string writeCharstrings(const Type1Font &font)
{
    // A charstring of 12 bytes becomes " 12 -| " and its 12 encrypted bytes. Exactly one blank may
    // follow -|, since a second would be read as data.
    const auto data = [](const std::string &plain) {
        return " " + std::to_string(plain.size()) + " -| " + Type1Encrypt(plain, kCharstringKey);
    };
    std::string text = "/Subrs " + std::to_string(font.subrs.size()) + " array\n";
    // Gaps get no line but keep their number, because charstrings call Subrs by number.
    for (std::size_t number = 0; number < font.subrs.size(); ++number)
        if (font.subrs[number])
            text += "dup " + std::to_string(number) + data(*font.subrs[number]) + " |\n";
    // Here the stack holds the font dictionary, /Private and the Private dictionary on top, so "2
    // index" fetches the font dictionary to receive CharStrings.
    text += "|-\n2 index /CharStrings " + std::to_string(font.glyphs.size()) + " dict dup begin\n";
    for (const Glyph &glyph : font.glyphs)
        text += "/" + glyph.name + data(glyph.charstring) + " |-\n";
    return text;
}

} // namespace

std::string Type1Font::Write() const
{
    static constexpr int kTrailerLines = 8;
    static constexpr std::size_t kZerosPerLine = 64;
    // The four letters in front serve as the lead bytes that a reader drops after decryption. The
    // two "end" close CharStrings and Private. The first "put" then stores CharStrings in the font
    // and the second stores Private, before definefont takes the finished dictionary.
    const std::string privatePart = "NVRO" + writePrivateEntries(dicts.privateDict) + writeCharstrings(*this) +
                                    "end\nend\nreadonly put\nnoaccess put\ndup /FontName get exch definefont pop\n"
                                    "mark currentfile closefile\n";
    std::string program = writeClearText(*this) + Type1Encrypt(privatePart, kEexecKey);
    // Makes the 512 zeros that the format expects behind the encrypted part. The "mark" before
    // closefile lets "cleartomark" remove whatever they leave on the stack.
    for (int line = 0; line < kTrailerLines; ++line)
        program.append(kZerosPerLine, '0').append("\n");
    return program + "cleartomark\n";
}

} // namespace Facet
