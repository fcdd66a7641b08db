// write_font_seeds READER FOLDER: puts the inputs that a fuzzer starts from into the folder, and its dictionary beside it.

#include "pdf/postscript/interpreter/operators.h"
#include "pdf/postscript/writers/cff_encoding.h"
#include "pdf/postscript/writers/cff_writer.h"
#include "pdf/postscript/writers/truetype_writer.h"
#include "postscript/sample_fonts.h"

#include <filesystem>
#include <fstream>

// Each text strings together operators that need each other's results, which changes to random
// bytes would seldom bring about. In the first, f calls itself to compute a factorial, so "10 f ="
// prints 3628800, and the division by zero at its end is caught by stopped.
static std::vector<std::string> programSeeds()
{
    return {
        "/f { dup 1 gt { dup 1 sub f mul } if } bind def 10 f = 0 0.5 2 {} for [1 2] {} forall << /a 1 >> {} forall {1 0 div} "
        "stopped",
        "save /a [1 (abc)] def a 1 get (b) search a 0 1 getinterval 3 array copy clear true setglobal 9 dict false setglobal pop",
        "save 1 dict begin end restore gsave 1 2 translate 30 rotate 3 4 itransform grestore 9 array execstack 9 array dictstack",
        "{(41>)} /ASCIIHexDecode filter 0 (x) /SubFileDecode filter dup loadfilterpipeline storefilterpipeline 9 string readline",
        "{pop pop 5 string} 3 /RunLengthEncode filter /ASCII85Encode filter dup (aaabc) writestring dup flushfile closefile",
        "(<~87cURDZ~> <0141>) token pop exch token (z~>) /ASCII85Decode filter /RunLengthDecode filter cvx exec (d9d66f63) eexec",
        "1 setobjectformat /s 99 string def s /NullEncode filter [1.5 /a (b)] 0 writeobject s token <9520000200070008 9101> cvx "
        "exec",
        "errordict /undefined {pop} put x << /MaxOpStack 20 /MaxExecStack 30 >> setuserparams (%statementedit) (r) file {1\n}\n",
        "true setglobal systemdict /CommentHandlers << /A {pop} >> put\n%%A: b\n%%+ c\n{\n%%A\n} fakeoperator dup exec refcnt",
    };
}

static SampleType1 hintedSample()
{
    SampleType1 sample = plainSample();
    sample.privateEntries = "/StdVW [100] def /StemSnapH [70 80] def /OtherSubrs [{} {(x) 1.5}] def";
    // vstem3 wants three stems of equal spacing with outer ones of equal width: 100, 400 and 700
    // lie 300 apart, each 90 wide. A further vstem comes after the path has begun.
    sample.glyphs["A"] =
        "0 900 hsbw -5 80 hstem 300 60 hstem 625 80 hstem 100 90 400 90 700 90 vstem3 1 2 rmoveto 5 callsubr 3 4 callsubr "
        "10 90 vstem 1 2 3 4 hvcurveto closepath endchar";
    return sample;
}

// The same glyphs as a CID-keyed font with two Font DICTs, which follow them with the FDSelect.
static std::string cidKeyedSeed(const std::vector<std::string> &glyphs)
{
    // The top DICT must name the offsets of tables that come after the font, before the font's
    // size is known. A fixed start solves this.
    constexpr double kTablesStart = 1500;
    const std::string fontDict = assemble("0 0 #12");
    const std::string fontDicts = WriteCFFIndex(std::vector<std::string_view>{fontDict, fontDict});
    CFFDictWriter top;
    top.Add(CFFKey::ROS, std::vector<double>{1, 2, 0});
    top.Add(CFFKey::FDArray, kTablesStart);
    // The FDSelect follows the Font DICTs directly, so their size is added to the start.
    top.Add(CFFKey::FDSelect, kTablesStart + static_cast<double>(fontDicts.size()));
    std::string data = writeCompactFont(glyphs, {"3 hlineto return"}, top.GetBytes());
    // Fills up with zeros to the promised offset. The font must be no longer than 1500 bytes, or
    // its end would be cut off here.
    data.resize(kTablesStart);
    return data + fontDicts + assemble("#03 #00 #02 #00 #00 #00 #00 #01 #01 #00 #03");
}

static std::vector<std::string> seedsOf(std::string_view reader)
{
    // Leaves the private part readable, because the fuzzed reader encrypts what follows "eexec\n"
    // itself. The sample is taken by value, so the caller's one stays encrypted.
    const auto inTheClear = [](SampleType1 sample) {
        sample.isEncrypted = false;
        return sample.Write();
    };
    if (reader == "postscript")
        return programSeeds();
    // In the last seed a space and not a line end follows eexec, so the reader finds no marker and
    // takes its bytes as they are.
    if (reader == "type1" || reader == "multiple_master")
        return {inTheClear(hintedSample()), inTheClear(multipleMasterSample()), "%!\ncurrentfile eexec d9d66f63 3b"};
    if (reader == "compact") {
        const std::vector<std::string> glyphs = {"endchar", "1 2 3 hstem hintmask #80 4 hmoveto -107 callgsubr endchar",
                                                 "1 2 3 4 5 6 7 hflex 1 0 put 0 get 2 add 0 32 32 endchar"};
        // A real font is cut down to five glyphs, which gives a seed with genuine tables that is
        // still small.
        const GBytes real = GetCFFTable(GBytes::OfFile(GPathName("/usr/share/fonts/opentype/urw-base35/D050000L.otf")));
        return {writeCompactFont(glyphs, {"3 hlineto return"}), cidKeyedSeed({glyphs[0], glyphs[1], glyphs[1]}),
                GFCFFWriter::WriteFont(real, std::vector{1, 2, 3, 4, 5}, {}, {})};
    }
    if (reader == "truetype") {
        const TTTableDirectory real(GBytes::OfFile(GPathName("/usr/share/fonts/truetype/dejavu/DejaVuSansMono.ttf")));
        // Both glyph numbers are also among those that feedReader() asks for.
        return {GFTTStripper::Subset(real, std::vector{36, 131})};
    }
    return {"/P usecmap 1 beginnotdefrange <00> <1f> 1 endnotdefrange 2 begincidrange <20> <7e> 1 <30> <39> 900 endcidrange"};
}

// Expects both arguments, the reader and then the folder.
int main(int, char **arguments)
{
    const std::string folder = arguments[2];
    std::filesystem::create_directories(folder);
    int number = 0;
    for (const std::string &seed : seedsOf(arguments[1]))
        std::ofstream(folder + "/seed" + std::to_string(++number), std::ios::binary) << seed;
    // The name is simply extended, so "seeds" gives "seeds.dict" beside the folder. With a slash
    // at the end of the name the dictionary would land inside it.
    std::ofstream dictionary(folder + ".dict");
    for (const auto family : kOperatorFamilies)
        for (const PSOperator &definition : family())
            dictionary << "\" " << definition.name << " \"\n";
}
