/*
 * Turns results of the font code into text or a verdict that tests can compare. failureOf() and
 * describe() make exceptions and paths readable; drawsAlike() walks two outlines point by point
 * and uses describe() to report a difference. runCommand() gives the tests outside programs to
 * compare with, and measureWithGhostscript() builds on it.
 */
#include "postscript/font_checks.h"

#include "foundation/temporary_folder.h"
#include "foundation/text/number_text.h"

#include <sys/wait.h>

#include <cmath>

std::string failureOf(const std::function<void()> &work)
{
    // Other exceptions than GException pass through and fail the test that called.
    try {
        work();
    } catch (const GException &error) {
        return std::to_string(error.GetCode()) + ": " + error.GetDescription();
    }
    return {};
}

std::string describe(const GPathData &path)
{
    std::string text;
    for (const GPathSegment &segment : path) {
        text += text.empty() ? "" : " ";
        // The kind is the index into this text: 1 is a move, 3 a line, 4 a curve and 7 the end of
        // a subpath. An unexpected kind below 7 shows as a question mark.
        text += "?M?LC??Z"[segment.kind];
        for (const GPoint point : segment.GetPoints())
            text += " " + GNumberText::DoubleToText(point.x) + " " + GNumberText::DoubleToText(point.y);
    }
    return text;
}

// Every subpath ends at its start.
static std::vector<GPoint> pointsOf(const GPathData &path)
{
    std::vector<GPoint> points;
    GPoint start;
    for (const GPathSegment &segment : path) {
        if (segment.kind == GPathSegment::MoveTo)
            start = segment.points[0];
        for (const GPoint point : segment.GetPoints())
            points.push_back(point);
        // Closing adds the start point, so "L back to the start, Z" has one point more than a
        // plain "Z". drawsAlike() accepts this repetition.
        if (segment.kind == GPathSegment::ClosePath)
            points.push_back(start);
    }
    return points;
}

// A point that repeats the one before it may be missing on either side, as in a line that only closes its subpath.
testing::AssertionResult drawsAlike(const GFOutline &ours, const GFOutline &theirs, double tolerance)
{
    const std::vector<GPoint> left = pointsOf(ours.path);
    const std::vector<GPoint> right = pointsOf(theirs.path);
    // An index outside its list is no match. This covers the end of the shorter list and also r -
    // 1 or l - 1 at 0, which wraps to the greatest value.
    const auto near = [&](const std::vector<GPoint> &one, std::size_t index, const std::vector<GPoint> &other,
                          std::size_t otherIndex) {
        return index < one.size() && otherIndex < other.size() && std::abs(one[index].x - other[otherIndex].x) < tolerance &&
               std::abs(one[index].y - other[otherIndex].y) < tolerance;
    };
    std::size_t l = 0;
    std::size_t r = 0;
    while (l < left.size() || r < right.size()) {
        const bool match = near(left, l, right, r);
        // Our point has no partner but repeats the previous one of theirs, so only our side moves
        // on. With A B B against A B, the second B is compared with their B and skipped.
        if (!match && near(left, l, right, r - 1)) {
            ++l;
        } else if (!match && near(right, r, left, l - 1)) {
            ++r;
        } else if (match) {
            ++l;
            ++r;
        } else {
            return testing::AssertionFailure() << "at point " << l << "\n"
                                               << describe(ours.path) << "\n"
                                               << describe(theirs.path);
        }
    }
    if (std::abs(ours.width - theirs.width) >= tolerance)
        return testing::AssertionFailure() << "width " << ours.width << " against " << theirs.width;
    return testing::AssertionSuccess();
}

CommandResult runCommand(const std::string &command)
{
    // The parentheses extend both redirections to a whole chain of commands, and the empty input
    // keeps a program from waiting for the terminal.
    FILE *pipe = popen(("(" + command + ") 2>&1 </dev/null").c_str(), "r");
    std::string output;
    // Read to the end before closing, or the command could be cut off while it still writes. The
    // int keeps byte 255 apart from EOF.
    for (int byte = std::fgetc(pipe); byte != EOF; byte = std::fgetc(pipe))
        output += static_cast<char>(byte);
    const int status = pclose(pipe);
    return {WEXITSTATUS(status), output};
}

std::string measureWithGhostscript(std::string_view program, const std::string &fontName, const std::vector<std::string> &glyphs)
{
    const TemporaryFolder folder;
    // Each glyph gets a page of its own and thus its own box. Starting at 200 200 leaves room for
    // parts left of or below the origin.
    std::string drawing = "FontDirectory /" + fontName + " get 200 scalefont setfont\n";
    for (const std::string &glyph : glyphs)
        drawing += "200 200 moveto /" + glyph + " glyphshow showpage\n";
    // The bbox device writes to standard error, which runCommand() collects too. The font program
    // runs first, so that the second file finds the font in FontDirectory.
    const CommandResult result =
        runCommand("gs -q -dBATCH -dNOPAUSE -sDEVICE=bbox " + folder.Write("font.ps", program).GetNativeString() + " " +
                   folder.Write("draw.ps", drawing).GetNativeString());
    EXPECT_EQ(result.status, 0) << result.output;
    return result.output;
}
