// PostScript programs and fonts.

#include "foundation/streams/output_file.h"
#include "foundation/text/number_text.h"
#include "pdf/fonts/face.h"
#include "pdf/postscript/charstrings/cff.h"
#include "pdf/postscript/charstrings/hinting.h"
#include "pdf/postscript/multiplemaster/blend_font.h"
#include "pdf/postscript/type1/type1_font.h"
#include "pdf/postscript/writers/cff_writer.h"
#include "pdf/postscript/writers/truetype_writer.h"
#include "pdf/postscript/writers/type1_writer.h"
#include "pdf/postscript/writers/unwrap.h"
#include "pdf/probe/command.h"

#include <iostream>

namespace {

// Lets the interpreter, which writes to a GOutStream, print straight to standard output.
class StandardOutput : public GOutStream
{
public:
    void Write(std::string_view bytes) override { std::cout << bytes; }
};

GBytes takeInputFile(GProbeArguments &arguments, const char *name = "IN")
{
    return GBytes::OfFile(GPathName(arguments.Take(name)));
}

// Commit comes last, so a Write that throws never reaches it.
void writeFontFile(const std::string &path, std::string_view bytes)
{
    GFileOutStream file{GPathName(path)};
    file.Write(bytes);
    file.Commit();
}

// Uses up all the remaining words, so IN, OUT and the other words must be taken first.
std::vector<int> takeGlyphNumbers(GProbeArguments &arguments)
{
    std::vector<int> glyphs;
    while (!arguments.IsEmpty())
        glyphs.push_back(arguments.TakeNumber("GID"));
    return glyphs;
}

// Goes by the first bytes alone: a PFB header or the percent sign that opens a PostScript comment.
bool isType1(const GBytes &font)
{
    return IsPFB(font.View()) || font.View().starts_with('%');
}

// Turns an absent instance into an exception, so callers can use the result directly. An empty
// design asks for the default instance.
std::string createInstance(std::string_view program, const std::map<std::string, int> &design)
{
    if (std::optional<std::string> instance = CreateMMInstance(program, design))
        return std::move(*instance);
    throw GFException(GFError::FormatNotSupported);
}

// A Multiple Master font stands for its default instance.
std::string plainType1(const GBytes &font)
{
    const std::string program = UnwrapType1(font.View());
    return IsMultipleMaster(program) ? createInstance(program, {}) : program;
}

// Table files and Type 1 programs go through GetCFFTable; anything else is taken to be bare CFF
// data and returned unchanged.
GBytes compactFontData(const GBytes &font, int face)
{
    return TTTableDirectory::IsTableFile(font.View()) || isType1(font) ? GetCFFTable(font, face) : font;
}

// A job that fails does not keep the later ones from running; the first failure is the command's.
void runPostScript(GProbeArguments &arguments)
{
    StandardOutput output;
    PSInterpreter interpreter(&output);
    std::optional<GFPostScriptException> failure;
    // The body runs once even without words, and that one pass takes its program from standard
    // input. With file names it runs once for each, on the same interpreter.
    do {
        const GBytes program = arguments.IsEmpty() ? GBytes(ReadInput()) : takeInputFile(arguments, "FILE");
        // Run stands before the test of failure, so it is called for later programs too. The
        // unwrapped text is a temporary that the view refers to; it lasts until the whole
        // condition has been evaluated.
        if (!interpreter.Run(IsPFB(program.View()) ? UnwrapType1(program.View()) : program.View()) && !failure)
            failure = interpreter.GetFailure();
    } while (!arguments.IsEmpty());
    if (failure)
        throw *failure;
}

void subsetType1(GProbeArguments &arguments)
{
    const GBytes font = takeInputFile(arguments);
    const std::string newName = arguments.Take("NEWNAME");
    const std::string out = arguments.Take("OUT");
    std::vector<std::string> glyphs;
    // The names come last on the command line, so this loop may take every word that is left.
    while (!arguments.IsEmpty())
        glyphs.push_back(arguments.Take("GLYPH"));
    writeFontFile(out, GFType1Writer::WriteFontProgram(plainType1(font), glyphs, newName));
}

void subsetCFF(GProbeArguments &arguments)
{
    const GBytes data = compactFontData(takeInputFile(arguments), arguments.GetNumber("face", 0));
    const std::string newName = arguments.Take("NEWNAME");
    const std::string out = arguments.Take("OUT");
    // The order in which these arguments are evaluated does not matter: only takeGlyphNumbers
    // moves the position, and GetValue looks up a key.
    writeFontFile(out, GFCFFWriter::WriteFont(data, takeGlyphNumbers(arguments), arguments.GetValue("font"), newName));
}

void subsetTrueType(GProbeArguments &arguments)
{
    const TTTableDirectory font(takeInputFile(arguments), arguments.GetNumber("face", 0));
    const std::string out = arguments.Take("OUT");
    // The last argument is true unless cmap=0 is given.
    writeFontFile(out, GFTTStripper::Subset(font, takeGlyphNumbers(arguments), arguments.GetNumber("cmap", 1) != 0));
}

// With a size, in pixels for 1000 units, the outline is scaled and hinted.
GFOutline drawCharstring(std::string_view bytes, const Type1FontReferenceData &font, const GProbeArguments &arguments)
{
    // With size=20 the scale is 0.02, so 500 units become 10 pixels. No size, or size=0, gives the
    // plain outline in font units.
    const double scale = arguments.GetNumber("size", 0) / 1000.0;
    return scale == 0 ? GetOutline(bytes, font) : GetHintedOutline(bytes, font, {scale, 0, 0, scale, 0, 0});
}

// Chooses the reader by the kind of font: Type 1 first, then table files without a CFF table, and
// CFF data for the rest. The size has an effect only where the outline comes from drawCharstring,
// so not in the GFFace case.
GFOutline findOutline(GProbeArguments &arguments)
{
    const GBytes data = takeInputFile(arguments);
    const int glyph = arguments.TakeNumber("GID");
    const int face = arguments.GetNumber("face", 0);
    if (isType1(data)) {
        const GFType1Font font(plainType1(data));
        // For Type 1 the GID is an index into the glyph names. It is checked here because
        // operator[] does not check, and ssize keeps the comparison signed.
        if (glyph < 0 || glyph >= std::ssize(font.GetGlyphNames()))
            throw GFException(GFError::InvalidType1Font);
        return drawCharstring(font.GetCharString(font.GetGlyphNames()[glyph]), font, arguments);
    }
    if (TTTableDirectory::IsTableFile(data.View()) && !TTTableDirectory(data, face).HasTable("CFF "))
        return GFFace(data, face).GetOutline(glyph);
    const GFType1CompactFont font(compactFontData(data, face), arguments.GetValue("font"));
    // The reference data is asked for by glyph, as it may differ between the glyphs of one font.
    const Type1FontReferenceData &referenceData = font.GetReferenceData(glyph);
    return drawCharstring(font.GetCharString(glyph), referenceData, arguments);
}

// Prints the width, then the path with the operators of PostScript.
void showGlyph(GProbeArguments &arguments)
{
    static const std::map<GPathSegment::Kind, std::string_view> kOperators = {{GPathSegment::MoveTo, "moveto"},
                                                                              {GPathSegment::LineTo, "lineto"},
                                                                              {GPathSegment::CurveTo, "curveto"},
                                                                              {GPathSegment::ClosePath, "closepath"}};
    const GFOutline outline = findOutline(arguments);
    std::cout << "width " << GNumberText::DoubleToText(outline.width) << "\n";
    for (const GPathSegment &segment : outline.path) {
        // Operands come before their operator, as in PostScript: a line to (10, 20) prints "10 20
        // lineto".
        for (const GPoint point : segment.GetPoints())
            std::cout << GNumberText::DoubleToText(point.x) << " " << GNumberText::DoubleToText(point.y) << " ";
        std::cout << kOperators.at(segment.kind) << "\n";
    }
}

void writeInstance(GProbeArguments &arguments)
{
    const GBytes font = takeInputFile(arguments);
    const std::string out = arguments.Take("OUT");
    std::map<std::string, int> design;
    // Every pair on the command line is taken as an axis, so "wt=600" sets wt to 600. The 0 is
    // never used, since the key comes from the same map; a value that is no number throws.
    for (const auto &[axis, value] : arguments.GetValues())
        design[axis] = arguments.GetNumber(axis, 0);
    // Not plainType1, which would already reduce the font to its default instance and leave no
    // axes to set.
    writeFontFile(out, createInstance(UnwrapType1(font.View()), design));
}

} // namespace

std::span<const GProbeCommand> GetFontCommands()
{
    // The second text shows the words in the order in which each function takes them; a change to
    // one needs the same change in the other.
    static const GProbeCommand commands[] = {
        {"ps", "FILE...", runPostScript},
        {"t1subset", "IN NEWNAME OUT GLYPH...", subsetType1},
        {"cffsubset", "IN NEWNAME OUT GID... [face=N] [font=NAME]", subsetCFF},
        {"ttsubset", "IN OUT GID... [face=N] [cmap=0]", subsetTrueType},
        {"glyph", "IN GID [size=N] [face=N] [font=NAME]", showGlyph},
        {"mminstance", "IN OUT AXIS=N...", writeInstance},
    };
    return commands;
}
