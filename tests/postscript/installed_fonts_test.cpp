// Real fonts, against FreeType, Ghostscript and fontTools. A sample of each family is taken; with NEVARO_ALL_FONTS set, every
// glyph of every file.

#include "foundation/temporary_folder.h"
#include "pdf/fonts/face.h"
#include "pdf/fonts/font.h"
#include "pdf/postscript/charstrings/cff.h"
#include "pdf/postscript/type1/type1_font.h"
#include "pdf/postscript/writers/truetype_writer.h"
#include "pdf/postscript/writers/unwrap.h"
#include "postscript/font_checks.h"

#include <algorithm>

// Being set is enough; even an empty value counts.
static const bool kTakesAll = std::getenv("NEVARO_ALL_FONTS") != nullptr;

static std::vector<std::string> fontsIn(const std::string &folder, const std::string &extension)
{
    // Sorting makes the choice repeatable, as a directory is listed in no fixed order. Of 35 files
    // the sample takes numbers 0, 17 and 34.
    constexpr std::size_t kSampleSize = 3;
    // Latin Modern is linked into this folder too.
    const std::string skipped = folder == kURWPFB ? "lm" : ".";
    std::vector<std::string> all;
    for (const auto &entry : std::filesystem::directory_iterator(folder))
        if (entry.path().extension() == extension && !entry.path().filename().string().starts_with(skipped))
            all.push_back(entry.path());
    std::ranges::sort(all);
    EXPECT_GE(all.size(), kSampleSize) << folder;
    // A folder with too few fonts has failed the check above already. Returning here keeps front()
    // and back() away from an empty list.
    if (kTakesAll || all.size() < kSampleSize)
        return all;
    return {all.front(), all[all.size() / 2], all.back()};
}

static std::vector<std::string> fontsOf(std::initializer_list<std::pair<std::string, std::string>> families)
{
    std::vector<std::string> paths;
    for (const auto &[folder, extension] : families)
        std::ranges::copy(fontsIn(folder, extension), std::back_inserter(paths));
    return paths;
}

// Every so many glyphs, which brings accented and composite ones too.
static std::vector<int> someGlyphs(const GFFont &font)
{
    std::vector<int> glyphs;
    // Starts behind glyph 0 and takes at most 40: with 1000 glyphs the step is 26 and gives 39 of
    // them, with fewer than 40 glyphs the step is 1 and takes them all.
    for (int glyph = 1; glyph < font.GetGlyphCount(); glyph += font.GetGlyphCount() / 40 + 1)
        glyphs.push_back(glyph);
    return glyphs;
}

// The script finds sys imported and the subset's path in sys.argv[1]. A Python exception gives a
// status other than 0, and its traceback becomes the message of the failed check.
static void expectLoadedByFontTools(const std::string &subset, const std::string &script)
{
    const TemporaryFolder folder;
    const CommandResult result =
        runCommand("/usr/bin/python3 " + folder.Write("load.py", "import sys\n" + script).GetNativeString() + " " +
                   folder.Write("subset", subset).GetNativeString());
    EXPECT_EQ(result.status, 0) << result.output;
}

// Glyphs keep their numbers. Those of the list are drawn as in the source, and all but the other needed ones are empty.
static void expectOnlyKeptGlyphsDraw(const GFFace &source, const GFFace &subset, int count, const std::set<int> &kept)
{
    // Needs a subset that didn't renumber its glyphs, since the same number is drawn from both
    // faces. A failed assertion leaves only this function; the calling test goes on.
    for (int glyph = 1; glyph < count; ++glyph) {
        if (kept.contains(glyph))
            ASSERT_TRUE(drawsAlike(subset.GetOutline(glyph), source.GetOutline(glyph))) << glyph;
        else
            ASSERT_TRUE(subset.GetOutline(glyph).path.empty()) << glyph;
    }
}

TEST(InstalledFonts, Type1IsDrawnAsByFreeTypeAndSubset)
{
    for (const std::string &path : fontsOf({{kURWType1, ".t1"}, {kURWPFB, ".pfb"}, {kLatinModernPFB, ".pfb"}})) {
        SCOPED_TRACE(path);
        const GBytes data = GBytes::OfFile(GPathName(path));
        const GFFace face(data, 0);
        // FreeType reads the file as it is, while our parser gets the program without its
        // wrapping.
        const GFType1Font ours(UnwrapType1(data.View()));
        const std::vector<std::string_view> allNames = ours.GetGlyphNames();
        // This relies on our list of names having the same order as FreeType's glyph numbers.
        for (int glyph = 0; glyph < std::ssize(allNames); ++glyph)
            ASSERT_TRUE(drawsAlike(GetOutline(ours.GetCharString(allNames[glyph]), ours), face.GetOutline(glyph))) << glyph;

        const GFFont font(data);
        const std::string name = "ABCDEF+" + font.GetName();
        const GBytes subset(font.CreateEmbeddableProgram(someGlyphs(font), name));
        const GFFont subsetFont(subset);
        const GFFace subsetFace(subset, 0);
        std::vector<std::string> names;
        for (const int glyph : someGlyphs(font)) {
            names.push_back(font.GetGlyphName(glyph));
            // A Type 1 subset numbers its glyphs anew, so they are looked up by name here, unlike
            // in the CFF and TrueType tests.
            ASSERT_TRUE(drawsAlike(subsetFace.GetOutline(subsetFont.GetGlyph(names.back())), face.GetOutline(glyph)))
                << names.back();
        }
        // One more than asked for: the subset has .notdef too, which someGlyphs() leaves out.
        EXPECT_EQ(subsetFont.GetGlyphCount(), std::ssize(names) + 1);
        names.resize(std::min<std::size_t>(names.size(), 5));
        // As a third judge, Ghostscript must measure the same boxes for the subset and the whole
        // font, each found under its own name. Five glyphs are enough for this.
        EXPECT_EQ(measureWithGhostscript(subset.View(), name, names),
                  measureWithGhostscript(UnwrapType1(data.View()), font.GetName(), names));
    }
}

TEST(InstalledFonts, CFFIsDrawnAsByFreeTypeAndSubset)
{
    std::vector<std::string> paths = fontsOf({{kURWOpenType, ".otf"}, {kLatinModernOpenType, ".otf"}});
    paths.push_back(kCIDKeyedCollection);
    for (const std::string &path : paths) {
        SCOPED_TRACE(path);
        const GBytes data = GBytes::OfFile(GPathName(path));
        // Without the other tables FreeType takes the widths from the charstrings, as we do.
        const GFFace face(GetCFFTable(data), 0);
        const GFType1CompactFont ours(GetCFFTable(data));
        // The CID-keyed collection has so many glyphs that only every 61st is drawn, unless all
        // are wanted.
        const int step = ours.IsCIDKeyed() && !kTakesAll ? 61 : 1;
        // The reference data are asked for by glyph, because in a CID-keyed font the subroutines
        // and widths depend on the glyph's font dictionary.
        for (int glyph = 0; glyph < ours.GetGlyphCount(); glyph += step)
            ASSERT_TRUE(drawsAlike(GetOutline(ours.GetCharString(glyph), ours.GetReferenceData(glyph)), face.GetOutline(glyph)))
                << glyph;

        const GFFont font(data);
        const std::vector<int> glyphs = someGlyphs(font);
        const std::string subset = font.CreateEmbeddableProgram(glyphs, "ABCDEF+Foo");
        // Glyph numbers survive here, so source and subset can be compared over the whole range.
        expectOnlyKeptGlyphsDraw(face, GFFace(GBytes(subset), 0), font.GetGlyphCount(), {glyphs.begin(), glyphs.end()});
        EXPECT_EQ(GFFont(GBytes(subset)).GetGlyphName(glyphs.back()), ours.GetGlyphName(glyphs.back()));
        expectLoadedByFontTools(subset, "from fontTools.cffLib import CFFFontSet\nfonts = CFFFontSet()\n"
                                        "fonts.decompile(open(sys.argv[1], 'rb'), None)\ntop = fonts['ABCDEF+Foo']\n"
                                        "for name in top.charset[:2000]: top.CharStrings[name].decompile()\n");
    }
}

TEST(InstalledFonts, TrueTypeIsSubset)
{
    for (const std::string &path : fontsIn(kDejaVu, ".ttf")) {
        SCOPED_TRACE(path);
        const GBytes data = GBytes::OfFile(GPathName(path));
        const GFFont font(data);
        std::vector<int> glyphs = someGlyphs(font);
        // An accented letter built from other glyphs makes sure that components have to be
        // collected.
        glyphs.push_back(font.GetGlyph("Aacute"));
        // The kept set holds the wanted glyphs together with the components they refer to. These
        // must be drawn as in the source too, so this set and not the shorter list goes into the
        // comparison.
        const std::set<int> kept = GFTTStripper::CollectGlyphs(TTTableDirectory(data), glyphs);
        // Components may add some glyphs, but a subset that grows to three times the wish has
        // collected too much.
        EXPECT_LT(kept.size(), 3 * glyphs.size());
        // Without maps the subset must no longer find a glyph for a character, though its outlines
        // stay the same; with them it must.
        for (const bool keepsMaps : {false, true}) {
            const GBytes subset(font.CreateEmbeddableProgram(glyphs, {}, keepsMaps));
            expectOnlyKeptGlyphsDraw(GFFace(data, 0), GFFace(subset, 0), font.GetGlyphCount(), kept);
            EXPECT_EQ(GFFont(subset).HasGlyphFor(U'Á'), keepsMaps);
            if (keepsMaps)
                expectLoadedByFontTools(
                    std::string(subset.View()),
                    "from fontTools.ttLib import TTFont\nTTFont(sys.argv[1], checkChecksums=2, lazy=False)['glyf']\n");
        }
    }
}
