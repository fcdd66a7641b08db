// Codecs, texts, numbers, dates and settings files.

#include "foundation/codecs/fax.h"
#include "foundation/codecs/jbig2.h"
#include "foundation/codecs/jpeg.h"
#include "foundation/codecs/jpeg2000.h"
#include "foundation/filters/ascii85.h"
#include "foundation/filters/cipher.h"
#include "foundation/filters/flate.h"
#include "foundation/filters/hex.h"
#include "foundation/filters/lzw.h"
#include "foundation/filters/predictor.h"
#include "foundation/filters/run_length.h"
#include "foundation/settings/pref_module.h"
#include "foundation/text/date_time.h"
#include "foundation/text/number_text.h"
#include "pdf/probe/command.h"

#include <functional>
#include <iostream>

// ---- filter

static GRowShape readRow(const GProbeArguments &a)
{
    // The values have no names here, so their order must match the members of GRowShape. Without
    // any keys a row is one sample of 8 bits, that is, one byte.
    return {a.GetNumber("columns", 1), a.GetNumber("colors", 1), a.GetNumber("bits", 8)};
}

static GFaxParams readFax(const GProbeArguments &a)
{
    // Flags are given as numbers, and anything but 0 sets them. The width falls back on the
    // default of GFaxParams itself, so that it is not repeated here.
    return {.k = a.GetNumber("k", 0),
            .endOfLine = a.GetNumber("endOfLine", 0) != 0,
            .encodedByteAlign = a.GetNumber("align", 0) != 0,
            .columns = a.GetNumber("columns", GFaxParams().columns),
            .rows = a.GetNumber("rows", 0),
            .endOfBlock = a.GetNumber("endOfBlock", 1) != 0,
            .blackIs1 = a.GetNumber("blackIs1", 0) != 0};
}

static GJPEGParams readJPEG(const GProbeArguments &a)
{
    // Filled by position, so the order must match the members of GJPEGParams.
    return {a.GetNumber("columns", 0), a.GetNumber("rows", 0), a.GetNumber("colors", 0), a.GetNumber("colorTransform", -1),
            a.GetNumber("quality", GJPEGParams::highestQuality)};
}

static std::string readKey(const GProbeArguments &a)
{
    constexpr std::uint64_t longestKey = 64;
    // The key is given in hexadecimal, two digits a byte: key=0102 makes two bytes. The limit of
    // 64 bytes corresponds to 128 digits.
    return GHexDecode(NewMemoryInStream(GBytes(a.GetValue("key")))).ReadAll(longestKey);
}

// For filters that need nothing but their source. The unnamed parameter is there only to give the
// function the signature that the table expects.
template<class Filter>
static GSource make(GSource source, const GProbeArguments &)
{
    return std::make_unique<Filter>(std::move(source));
}

// The function that reads the parameters is itself a template argument, so each combination is a
// plain function that fits the table. It runs when the filter is created, and a malformed number
// throws at that point.
template<class Filter, auto read>
static GSource makeWith(GSource source, const GProbeArguments &arguments)
{
    return std::make_unique<Filter>(std::move(source), read(arguments));
}

static const std::map<std::string, std::function<GSource(GSource, const GProbeArguments &)>> &getFilters()
{
    // Built at the first call and kept. The map is sorted, so runFilter lists the known names in
    // alphabetical order.
    static const std::map<std::string, std::function<GSource(GSource, const GProbeArguments &)>> filters = {
        {"ASCIIHexDecode", make<GHexDecode>},
        {"ASCIIHexEncode", make<GHexEncode>},
        {"ASCII85Decode", make<GASCII85Decode>},
        {"ASCII85Encode", make<GASCII85Encode>},
        {"RunLengthDecode", make<GRunLengthDecode>},
        {"RunLengthEncode", make<GRunLengthEncode>},
        {"FlateDecode", make<GFlateDecode>},
        {"FlateEncode", make<GFlateEncode>},
        {"LZWDecode",
         [](GSource s, const GProbeArguments &a) {
             return std::make_unique<GLZWDecode>(std::move(s), a.GetNumber("earlyChange", 1));
         }},
        {"PNGDecode", makeWith<GPNGDecode, readRow>},
        {"PNGEncode",
         [](GSource s, const GProbeArguments &a) {
             // Encoding takes the predictor besides the shape of the row; decoding above needs the
             // shape alone.
             return std::make_unique<GPNGEncode>(std::move(s), readRow(a), a.GetNumber("predictor", GPredictor::BestPNG));
         }},
        {"TIFFPred2Decode", makeWith<GTIFFPred2Decode, readRow>},
        {"TIFFPred2Encode", makeWith<GTIFFPred2Encode, readRow>},
        {"CCITTDecode", makeWith<GCCITTDecode, readFax>},
        {"CCITTEncode", makeWith<GCCITTEncode, readFax>},
        {"DCTDecode",
         [](GSource s, const GProbeArguments &a) {
             return std::make_unique<GDCTDecode>(std::move(s), a.GetNumber("colorTransform", -1));
         }},
        {"DCTEncode", makeWith<GDCTEncode, readJPEG>},
        {"JPXDecode", make<GJPXDecode>},
        {"JPXEncode",
         [](GSource s, const GProbeArguments &a) {
             const GJPXHeader header{a.GetNumber("columns", 0), a.GetNumber("rows", 0), a.GetNumber("colors", 1),
                                     a.GetNumber("bits", 8)};
             // The second value is true only when no percentage is given: percent=50 makes 0.5 and
             // false, no key makes 1.0 and true. An explicit percent=100 therefore differs from
             // leaving it out.
             const GJPXEncodeOptions options{a.GetNumber("percent", 100) / 100.0, !a.Has("percent")};
             return std::make_unique<GJPXEncode>(std::move(s), header, options);
         }},
        {"JBIG2Decode",
         [](GSource s, const GProbeArguments &a) {
             // The value of globals is the path of a file, not the data itself; without the key
             // the decoder gets empty bytes.
             const GBytes globals = a.Has("globals") ? GBytes::OfFile(GPathName(a.GetValue("globals"))) : GBytes();
             return std::make_unique<GJBIG2Decode>(std::move(s), globals);
         }},
        {"RC4", [](GSource s, const GProbeArguments &a) { return NewRC4Stream(std::move(s), readKey(a)); }},
        {"AES",
         [](GSource s, const GProbeArguments &a) {
             // Encrypts unless decrypt is given with a number other than 0.
             const bool decrypt = a.GetNumber("decrypt", 0) != 0;
             return NewAESStream(std::move(s), readKey(a), decrypt ? GCipherDirection::Decrypt : GCipherDirection::Encrypt);
         }},
    };
    return filters;
}

static void runFilter(GProbeArguments &arguments)
{
    // A missing name becomes an empty one, which is not in the table, so the command without words
    // lists the filters.
    const std::string name = arguments.TakeOr();
    const auto filter = getFilters().find(name);
    if (filter == getFilters().end()) {
        std::string names;
        for (const auto &[known, make] : getFilters())
            names += " " + known;
        throw GProbeException("known filters:" + names);
    }
    // Input is read only once the filter is known, and completely, before the filter is created.
    // Output leaves in pieces.
    Print(*filter->second(NewMemoryInStream(GBytes(ReadInput())), arguments));
}

// ---- text, number, date

static GEncoding readEncoding(const std::string &name)
{
    static const std::map<std::string, GEncoding> encodings = {
        {"ASCII", GEncoding::ASCII},       {"UTF8", GEncoding::UTF8},       {"UTF16", GEncoding::UTF16},
        {"PDFDoc", GEncoding::PDFDoc},     {"WinAnsi", GEncoding::WinAnsi}, {"MacRoman", GEncoding::MacRoman},
        {"ShiftJIS", GEncoding::ShiftJIS}, {"System", GEncoding::System}};
    const auto encoding = encodings.find(name);
    if (encoding == encodings.end())
        throw GProbeException("unknown encoding \"" + name + "\"");
    return encoding->second;
}

static void runText(GProbeArguments &arguments)
{
    // Both names are checked before any input is read, so a wrong one is reported without waiting
    // for standard input.
    const GEncoding from = readEncoding(arguments.Take("FROM"));
    const GEncoding to = readEncoding(arguments.Take("TO"));
    std::string text;
    std::string bytes;
    // Converts in two steps, with text between them; the second step is skipped when the first
    // fails. Only Failed is refused, and any other result is printed.
    if (ToText(ReadInput(), from, text) == GConversion::Failed || FromText(text, to, bytes) == GConversion::Failed)
        throw GProbeException("these bytes are no such text");
    std::cout << bytes;
}

static void forEachLine(const std::function<void(const std::string &)> &show)
{
    // The line passed on has no line feed. Empty lines are passed on too, as is a last line
    // without a line feed.
    for (std::string line; std::getline(std::cin, line);)
        show(line);
}

static void runNumber(GProbeArguments &)
{
    forEachLine([](const std::string &line) {
        // Reads the number at the start of the line and ignores the rest: "12x" counts as 12, and
        // a line without a number as 0. This is looser than the numbers among a command's words,
        // which must match completely.
        const double value = std::strtod(line.c_str(), nullptr);
        // The Roman form sees only the whole part, so 12.9 is shown as that of 12.
        std::cout << GNumberText::Shortest(value) << "\t" << GNumberText::DoubleToText(value) << "\t"
                  << GNumberText::ToTextG(value) << "\t" << GNumberText::ToRoman(static_cast<int>(value)) << "\n";
    });
}

static void runDate(GProbeArguments &)
{
    forEachLine([](const std::string &line) {
        // Each input line yields one output line, even when it holds no date, so the two can be
        // compared line by line.
        if (const auto date = GDateTime::FromPDFString(line))
            std::cout << date->ToPDFString() << "\t" << date->FormatDate() << " " << date->FormatTime() << "\n";
        else
            std::cout << "no date\n";
    });
}

static void runPrefs(GProbeArguments &arguments)
{
    GPrefModule prefs{arguments.TakePath("FILE")};
    const std::string section = arguments.TakeOr();
    const std::string key = arguments.TakeOr();
    // The number of words decides what happens: a fourth one writes, a third one reads, and fewer
    // list the keys. The test asks whether a word is left, not whether it has text, so an empty
    // VALUE is still written.
    if (!arguments.IsEmpty()) {
        prefs.SetValue(section, key, arguments.TakeOr());
        prefs.Flush();
    } else if (!key.empty()) {
        std::cout << prefs.GetValue(section, key) << "\n";
    } else {
        // Without a section all of them are listed; a given one becomes a list of one, so the same
        // loop serves both. The list is a temporary that the loop keeps alive.
        for (const std::string &name : section.empty() ? prefs.GetSectionNames() : std::vector{section})
            for (const std::string &known : prefs.GetKeys(name))
                std::cout << name << "\t" << known << "\t" << prefs.GetValue(name, known) << "\n";
    }
}

std::span<const GProbeCommand> GetFoundationCommands()
{
    // An entry with empty arguments takes no words; number and date read their lines from standard
    // input instead.
    static const GProbeCommand commands[] = {
        {"filter", "NAME [KEY=VALUE...]", runFilter},
        {"text", "FROM TO", runText},
        {"number", "", runNumber},
        {"date", "", runDate},
        {"prefs", "FILE [SECTION [KEY [VALUE]]]", runPrefs},
    };
    return commands;
}
