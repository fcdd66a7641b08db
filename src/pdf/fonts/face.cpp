/*
 * Opens a font from memory with FreeType and turns its glyphs into paths. The constructor makes a
 * library and then a face in it. GetOutline loads a glyph into the face's slot and lets FreeType
 * walk it through callbacks that append segments. Copies of a GFFace share that slot, so loading a
 * glyph through one replaces what the others see there.
 */
#include "pdf/fonts/face.h"

#include "pdf/postscript/errors.h"

#include <ft2build.h>

#include <freetype/freetype.h>
#include <freetype/ftoutln.h>

// FreeType is usually built without its error texts, and offers this way to make them from its header.
static const char *findFreeTypeText(int error)
{
    // clang-format off
#undef FTERRORS_H_
// With these macros the header's error list expands to a switch with one case per error. Its
// include guard is undefined above so that it can be read again.
#define FT_ERROR_START_LIST switch (error) {
#define FT_ERRORDEF(name, value, text) case value: return text;
#define FT_ERROR_END_LIST }
#include <freetype/fterrors.h>
    // clang-format on
    return nullptr;
}

static void checkFreeType(FT_Error error)
{
    if (error == 0)
        return;
    if (const char *text = findFreeTypeText(error))
        throw GFException(GFError::FreeTypeWithText, {std::to_string(error), text});
    throw GFException(GFError::FreeType, {std::to_string(error)});
}

GFFace::GFFace(GBytes data, int index) : data_(std::move(data))
{
    FT_Library library = nullptr;
    checkFreeType(FT_Init_FreeType(&library));
    library_.reset(library, FT_Done_FreeType);
    FT_Face face = nullptr;
    const auto *bytes = reinterpret_cast<const FT_Byte *>(data_.Size() > 0 ? data_.View().data() : "");
    // FreeType reads the bytes in place, so data_ must outlive the face. The members are declared
    // so that the face goes first, then the library, then the bytes.
    checkFreeType(FT_New_Memory_Face(library, bytes, static_cast<FT_Long>(data_.Size()), index, &face));
    face_.reset(face, FT_Done_Face);
}

static GPoint pointOf(const FT_Vector *vector)
{
    return {static_cast<double>(vector->x), static_cast<double>(vector->y)};
}

static int addToPath(void *target, const GPathSegment &segment)
{
    GPathData &path = *static_cast<GPathData *>(target);
    // FreeType reports no end of a contour, so the next MoveTo closes the one before it.
    // GetOutline closes the last.
    if (segment.kind == GPathSegment::MoveTo && !path.empty())
        path.push_back({GPathSegment::ClosePath});
    path.push_back(segment);
    return 0;
}

static int addQuadraticCurve(const FT_Vector *controlVector, const FT_Vector *end, void *target)
{
    const GPoint control = pointOf(controlVector);
    // Each cubic control point lies two thirds of the way from an end point to the quadratic one.
    // With x values of 0, 30 and 60 for start, control and end, they are 20 and 40.
    const auto towardControl = [&](GPoint point) { return GPoint{(point.x + 2 * control.x) / 3, (point.y + 2 * control.y) / 3}; };
    const GPoint start = static_cast<GPathData *>(target)->back().GetPoints().back();
    return addToPath(target, {GPathSegment::CurveTo, {towardControl(start), towardControl(pointOf(end)), pointOf(end)}});
}

GFOutline GFFace::GetOutline(int glyph) const
{
    static constexpr FT_Outline_Funcs kSteps = {
        [](const FT_Vector *to, void *path) { return addToPath(path, {GPathSegment::MoveTo, {pointOf(to)}}); },
        [](const FT_Vector *to, void *path) { return addToPath(path, {GPathSegment::LineTo, {pointOf(to)}}); }, addQuadraticCurve,
        [](const FT_Vector *first, const FT_Vector *second, const FT_Vector *to, void *path) {
            return addToPath(path, {GPathSegment::CurveTo, {pointOf(first), pointOf(second), pointOf(to)}});
        }};
    checkFreeType(FT_Load_Glyph(Get(), glyph, FT_LOAD_NO_SCALE | FT_LOAD_NO_BITMAP));
    GFOutline outline{{}, static_cast<double>(face_->glyph->metrics.horiAdvance)};
    checkFreeType(FT_Outline_Decompose(&face_->glyph->outline, &kSteps, &outline.path));
    if (!outline.path.empty())
        outline.path.push_back({GPathSegment::ClosePath});
    return outline;
}
