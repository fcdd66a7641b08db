/*
 * Takes arbitrary bytes through one font reader, chosen by name, and on through the steps that use
 * its result, such as outlines, glyph names and the writers. feedReader() wraps the whole run in
 * attempt(), and the Type 1 and compact readers wrap each outline once more, so one bad glyph does
 * not end the run.
 */
#include "readers.h"

#include "pdf/fonts/cmap.h"
#include "pdf/postscript/charstrings/cff.h"
#include "pdf/postscript/charstrings/hinting.h"
#include "pdf/postscript/multiplemaster/blend_font.h"
#include "pdf/postscript/type1/cipher.h"
#include "pdf/postscript/type1/type1_font.h"
#include "pdf/postscript/writers/cff_writer.h"
#include "pdf/postscript/writers/truetype_writer.h"
#include "pdf/postscript/writers/type1_writer.h"
#include "pdf/postscript/writers/unwrap.h"

// Bounds the time spent on one input, however many glyphs its font claims to have.
static constexpr int kGlyphsTried = 6;

// A coded error is a good outcome, and does not keep the next step from being tried.
template<class Work>
static void attempt(Work work)
{
    // Only GException is caught. Another exception passes through and ends the run as a failure.
    try {
        work();
    } catch (const GException &) {
        return;
    }
}

// Changes to encrypted bytes would only make noise, so the input has its eexec section in the clear.
static std::string encryptedProgram(std::string_view bytes)
{
    static constexpr std::string_view kStart = "eexec\n";
    const std::size_t start = bytes.find(kStart);
    if (start == bytes.npos)
        return UnwrapType1(bytes);
    // The text up to and including the first "eexec\n" stays as it is, and all that follows is
    // encrypted. Without that marker the bytes are unwrapped unchanged.
    return UnwrapType1(std::string(bytes.substr(0, start + kStart.size())) +
                       Type1Encrypt(bytes.substr(start + kStart.size()), kEexecKey));
}

static void readType1(std::string_view bytes)
{
    const std::string program = encryptedProgram(bytes);
    const GFType1Font font(program);
    const std::vector<std::string_view> allNames = font.GetGlyphNames();
    std::vector<std::string> names(allNames.begin(), allNames.end());
    // The minimum keeps resize() from adding empty names to a font with fewer glyphs.
    names.resize(std::min<std::size_t>(names.size(), kGlyphsTried));
    for (const std::string &name : names) {
        attempt([&] { GetOutline(font.GetCharString(name), font); });
        attempt([&] { GetHintedOutline(font.GetCharString(name), font, {0.02, 0, 0.004, 0.02, 0, 0}); });
    }
    // Stands outside the inner attempts, so an error here goes up to the one in feedReader().
    GFType1Writer::WriteFontProgram(program, names, "ABCDEF+Foo");
}

static void readCompact(std::string_view bytes)
{
    const GBytes data{std::string(bytes)};
    const GFType1CompactFont font(data);
    std::vector<int> glyphs;
    for (int glyph = 0; glyph < std::min(font.GetGlyphCount(), kGlyphsTried); ++glyph) {
        attempt([&] { GetOutline(font.GetCharString(glyph), font.GetReferenceData(glyph)); });
        font.GetGlyphName(glyph);
        glyphs.push_back(glyph);
    }
    // Reads the written subset back: the writer's output must be a font that the reader can open,
    // at least as far as its constructor goes.
    GFType1CompactFont(GBytes(GFCFFWriter::WriteFont(data, glyphs, {}, "ABCDEF+Foo")));
}

// A name that is not listed here falls through to the CMap reader, just as seedsOf() gives CMap
// text for it.
void feedReader(std::string_view reader, std::string_view bytes)
{
    attempt([&] {
        if (reader == "postscript")
            PSInterpreter().Run(bytes);
        else if (reader == "type1")
            readType1(bytes);
        else if (reader == "multiple_master")
            CreateMMInstance(encryptedProgram(bytes), {{"Weight", 400}});
        else if (reader == "compact")
            readCompact(bytes);
        else if (reader == "truetype")
            GFTTStripper::Subset(TTTableDirectory(GBytes(std::string(bytes))), std::vector{1, 2, 3, 36, 131}, true);
        else
            GFCMap(bytes).GetCID('A', 1);
    });
}
