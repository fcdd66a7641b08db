/*
 * Builds font programs in memory from readable charstring text. For Type 1, assemble turns the
 * words into bytes, and Write places these in the PostScript around them, encrypting first each
 * charstring and then the whole private section. The sample functions only fill in a SampleType1,
 * which a caller can still change before Write. writeCompactFont lays out CFF data instead, where
 * the offsets must be settled before the front is put together.
 */
#include "postscript/sample_fonts.h"

#include "pdf/postscript/type1/cipher.h"
#include "pdf/postscript/writers/cff_encoding.h"

#include <sstream>

static CharstringOp operatorNamed(const std::string &word)
{
    // Searches by the text that GetOperatorText gives, a space before the name and a line break
    // after it, so the names here are the ones it writes. Codes beyond Flex1 aren't found.
    for (int code = 0; code <= static_cast<int>(CharstringOp::Flex1); ++code)
        if (GetOperatorText(static_cast<CharstringOp>(code)) == " " + word + "\n")
            return static_cast<CharstringOp>(code);
    throw std::invalid_argument("no operator: " + word);
}

std::string assemble(const std::string &text)
{
    std::string bytes;
    std::istringstream words(text);
    for (std::string word; words >> word;) {
        // The first character decides: '#' starts a hexadecimal byte, a lowercase letter an
        // operator, and digits and the minus sign, which sort before 'a', an integer. Raw bytes
        // allow malformed charstrings.
        if (word[0] == '#')
            bytes += static_cast<char>(std::stoi(word.substr(1), nullptr, 16));
        else if (word[0] >= 'a')
            AppendOperator(bytes, operatorNamed(word));
        else
            AppendType1Integer(bytes, std::stoi(word));
    }
    return bytes;
}

std::string SampleType1::Write() const
{
    const auto data = [this](const std::string &text) {
        // Type 1 readers drop four bytes after decryption, which "lead" fills. They count in the
        // length, so an encrypted "return" is announced with 5 bytes and a plain one with 1.
        const std::string bytes = isEncrypted ? Type1Encrypt("lead" + assemble(text), kCharstringKey) : assemble(text);
        return " " + std::to_string(bytes.size()) + " RD " + bytes;
    };
    // 0 ends flex, 1 starts it and 2 adds a point. 4 calls the subroutine that procedure 3
    // chooses, the requested one or number 3, which does nothing.
    std::vector<std::string> allSubrs = {"3 0 callothersubr pop pop setcurrentpoint return", "0 1 callothersubr return",
                                         "0 2 callothersubr return", "return", "1 3 callothersubr pop callsubr return"};
    allSubrs.insert(allSubrs.end(), subrs.begin(), subrs.end());
    // eexec also discards four bytes, hence "lead" in front. A lenIV of -1 tells readers that the
    // charstrings are plain and have no such bytes.
    std::string hidden = "lead dup /Private 20 dict dup begin\n/RD {string currentfile exch readstring pop} executeonly def\n"
                         "/ND {noaccess def} executeonly def\n/NP {noaccess put} executeonly def\n"
                         "/BlueValues [-15 0 700 715] def\n/MinFeature {16 16} def\n/password 5839 def\n" +
                         privateEntries + (isEncrypted ? "" : "\n/lenIV -1 def") + "\n/Subrs " + std::to_string(allSubrs.size()) +
                         " array\n";
    for (std::size_t number = 0; number < allSubrs.size(); ++number)
        hidden += "dup " + std::to_string(number) + data(allSubrs[number]) + " NP\n";
    // The stack holds the font twice, then /Private and its dictionary, so "2 index" fetches the
    // font to put CharStrings into. The two puts near the end then leave a single font for
    // definefont.
    hidden += "ND\n2 index /CharStrings " + std::to_string(glyphs.size() + 1) + " dict dup begin\n";
    // .notdef goes first and the map yields the others sorted by name, so A and B of the multiple
    // master sample are glyphs 1 and 2.
    hidden += "/.notdef" + data("0 250 hsbw endchar") + " ND\n";
    for (const auto &[name, text] : glyphs)
        hidden += "/" + name + data(text) + " ND\n";
    hidden += "end\nend\nreadonly put\nnoaccess put\ndup /FontName get exch definefont pop\nmark currentfile closefile\n";
    // fontEntries follow the standard entries, so they can redefine FontName or Encoding. The 512
    // zeros and cleartomark are the usual end of an eexec section.
    return "%!PS-AdobeFont-1.0: Foo 1.00\n20 dict begin\n/FontInfo 9 dict dup begin\n" + infoEntries +
           "\nend readonly def\n/FontName /Foo def\n/Encoding StandardEncoding def\n/PaintType 0 def\n/FontType 1 def\n"
           "/FontMatrix [0.001 0 0 0.001 0 0] readonly def\n/FontBBox {-9 -250 990 900} readonly def\n" +
           fontEntries + "\ncurrentdict end\ncurrentfile eexec\n" + (isEncrypted ? Type1Encrypt(hidden, kEexecKey) : hidden) +
           std::string(512, '0') + "\ncleartomark\n";
}

SampleType1 plainSample()
{
    SampleType1 font;
    font.subrs = {"100 hlineto 6 callsubr return", "700 vlineto return", "50 vlineto return"};
    // In Aacute, 65 and 194 are the StandardEncoding codes of A and acute. The 30 repeats the side
    // bearing in acute's hsbw, and changing just one of them would shift the accent.
    font.glyphs = {{"A", "20 600 hsbw 0 hmoveto 5 callsubr closepath endchar"},
                   {"acute", "30 300 hsbw 720 vmoveto 40 60 rlineto 20 hlineto closepath endchar"},
                   {"Aacute", "20 600 hsbw 30 100 10 65 194 seac"},
                   {"B", "0 500 hsbw 0 hmoveto 7 callsubr 9 hlineto closepath endchar"}};
    return font;
}

SampleType1 multipleMasterSample()
{
    SampleType1 font;
    // The masters are ordered light narrow, bold narrow, light wide and bold wide, and values per
    // master keep this order. Weight is mapped in two segments, so 500 gives 0.6.
    font.infoEntries = "/FullName (ABC MM) readonly def\n/ItalicAngle 0 def\n/BlendDesignPositions [[0 0][1 0][0 1][1 1]] def\n"
                       "/BlendDesignMap [[[200 0][500 0.6][900 1]]\n[[300 0][700 1]]] def\n/BlendAxisTypes [/Weight /Width] def";
    // The vectors agree with each other: 200 and 500 are normalized to 0 and 0.5, which gives the
    // weights 0.5, 0, 0.5 and 0. A changed default needs all three changed.
    font.fontEntries = "/FontName /ABCMM def\n/UniqueID 5044000 def\n/DesignVector [200 500] def\n/NormDesignVector [0 0.5] def\n"
                       "/WeightVector [0.5 0 0.5 0] def\n/Blend 3 dict dup begin\n"
                       "/FontBBox {{-10 -20 -10 -20}{-250 -250 -250 -250}{900 1000 1100 1200}{900 900 900 900}} def\n"
                       "/Private 14 dict def\nend def\n"
                       "/Encoding 256 array\n0 1 255 {1 index exch /.notdef put} for\ndup 65 /A put\ndup 66 /B put\nreadonly def";
    // The stack is the one at the start of the private section, so "3 index" is the font, whose
    // Blend dictionary gets the values per master.
    font.privateEntries =
        "/StdVW [80] def\n/StdHW [40] def\n/ForceBold false def\n/ForceBoldThreshold 0.5 def\n"
        "3 index /Blend get /Private get begin\n/StdVW [[40 140 40 140]] def\n/StdHW [[10 20]] def\n"
        "/ForceBold [false true false true] def\n/BuildCharArray 8 array def\nend\n/BuildCharArray [0 0 0 0] def";
    // Blending takes a value for the first master and the differences of the other three. For
    // Weight 500 and Width 600, subroutine 7 gives 300 + 37 * 0.15 + 11 * 0.3 + 59 * 0.45 = 335.4.
    // With two results, both values come first and then three differences for each.
    font.subrs = {
        // 5 and 6 blend their caller's operands, 7 its own, 8 replaces hints, 9 leaves a value, and nobody calls 10.
        "4 14 callothersubr pop return",
        "8 15 callothersubr pop pop return",
        "300 37 11 59 5 callsubr vlineto return",
        "0 40 0 0 0 100 0 100 6 callsubr vstem return",
        "50 7 3 1 5 callsubr return",
        "1 2 rlineto return",
    };
    // B takes the result of subroutine 9 as the first value of another blend: 52.4 becomes 82.4
    // for 500 and 600. It then puts a blended 98.1 into the array, gets it back and doubles it.
    font.glyphs = {
        {"A", "20 500 3 5 8 101 203 307 6 callsubr hsbw 8 4 callsubr 10 0 1 2 3 0 0 0 6 callsubr rmoveto "
              "101 33 77 121 5 callsubr hlineto 7 callsubr -41 -13 -7 -3 5 callsubr hlineto closepath endchar"},
        {"B", "0 600 hsbw 9 callsubr 20 30 40 5 callsubr hmoveto 90 9 9 9 5 callsubr 0 2 24 callothersubr "
              "0 1 25 callothersubr pop 2 2 22 callothersubr pop hlineto 1 callsubr 10 50 rmoveto 2 callsubr -10 -30 rmoveto 2 "
              "callsubr "
              "10 20 rmoveto 2 callsubr 5 10 rmoveto 2 callsubr -5 10 rmoveto 2 callsubr -10 20 rmoveto 2 callsubr "
              "0 20 rmoveto 2 callsubr 50 0 0 0 callsubr -100 hlineto closepath endchar"},
    };
    return font;
}

std::string writeCompactFont(const std::vector<std::string> &glyphs, const std::vector<std::string> &globalSubrs,
                             const std::string &topEntries, const std::string &privateEntries)
{
    // The items are a copy, as they are assembled in place, and the views point into it until
    // WriteCFFIndex has returned.
    const auto index = [](std::vector<std::string> items, bool areCharstrings) {
        for (std::string &item : items)
            item = areCharstrings ? assemble(item) : item;
        return WriteCFFIndex(std::vector<std::string_view>(items.begin(), items.end()));
    };
    // Offsets from here on all take three bytes, so the front has the same length whatever they are.
    constexpr double kBodyStart = 1200;
    CFFDictWriter offsets;
    // Private takes its size first and then its offset. Its data starts the body and the
    // charstrings follow, so with 10 bytes of private entries they are at 1210.
    offsets.Add(CFFKey::Private, std::vector{static_cast<double>(privateEntries.size()), kBodyStart});
    offsets.Add(CFFKey::CharStrings, kBodyStart + static_cast<double>(privateEntries.size()));
    // The explicit length is needed because the header contains a zero byte, which would end a C
    // string.
    std::string data = std::string("\1\0\4\2", 4) + index({"Foo"}, false) + index({topEntries + offsets.GetBytes()}, false) +
                       index({}, false) + index(globalSubrs, true);
    // Fills the gap up to the body with zeros. The front has to fit into kBodyStart bytes, since
    // resize would cut a longer one.
    data.resize(kBodyStart);
    return data + privateEntries + index(glyphs, true);
}
