#pragma once

#include "foundation/geometry/path_data.h"
#include "pdf/colour/object_factory.h"

#include <variant>

// What strokes or fills are painted with.
struct GOPaint
{
    GOColorSpacePtr space = GOObjectFactory::GetBuiltInSpace(GOColorSpace::DeviceGray);
    GOColorValue value;

    // The pattern, when the space is a pattern space.
    GOResourcePtr pattern;

    // Tells one choice of a pattern from the next. Choosing it again is kept, since a renderer may fill all text between two
    // choices at once, which shows where glyphs overlap.
    int patternChoice = 0;

    // No colour has been set since the space was chosen.
    bool isInitial = true;

    bool operator==(const GOPaint &other) const;
};

struct GOColorState
{
    GOPaint stroke;
    GOPaint fill;
};

struct GOTextState
{
    double charSpacing = 0;
    double wordSpacing = 0;

    // A fraction: 1 stands for 100 percent.
    double horizontalScaling = 1;
    double leading = 0;
    double size = 0;
    double rise = 0;
    double renderingMode = 0;

    // A GOFontResource, unless the name of the font could not be resolved.
    GOResourcePtr font;
};

struct GOLineState
{
    double width = 1;
    double cap = 0;
    double join = 0;
    double miterLimit = 10;
    double flatness = 0;
    double dashPhase = 0;
    std::vector<double> dash;
};

struct GOTransparencyState
{
    // The keys of an ExtGState dictionary that this part holds.
    static constexpr GNameAtom keys[] = {kNameCA,  kNameca,   kNameBM, kNameSMask, kNameAIS, kNameTK, kNameOP,
                                         kNameop,  kNameOPM,  kNameRI, kNameSA,    kNameSM,  kNameBG, kNameBG2,
                                         kNameUCR, kNameUCR2, kNameTR, kNameTR2,   kNameHT,  kNameHTP};

    // Returns the value as an ExtGState dictionary has it, or null when it was never set.
    const GAObject &Get(GNameAtom key) const;
    void Set(GNameAtom key, GAObject value);

    double GetFillAlpha() const;
    double GetStrokeAlpha() const;

private:
    std::array<GAObject, std::size(keys)> values_;
};

enum class GOFillRule { None, NonZero, EvenOdd };

// An area outside which nothing is painted. The path is in the user space of the moment at which the clip was added.
struct GOClip
{
    GPathData path;
    GOFillRule rule = GOFillRule::NonZero;

    // The area is that of the text just shown in a clipping mode. It has no path, and only that text can bring it about.
    bool isText = false;
};

class GOGraphicState;

// One of the operations whose order matters, or which only a restore takes back. States share the steps that led to them.
// Repeating the steps, rather than stating their outcome, keeps a renderer's rounding and the place of a soft mask as they were.
struct GOStateStep
{
    struct Save
    {
        // What was set before the save is set there again, so that all scopes after it have it too.
        std::shared_ptr<const GOGraphicState> state;
    };

    struct ExtGState
    {
        GOResourcePtr resource;

        // The state before the resource was applied. It is recorded only for a soft mask, whose contents may inherit from it.
        std::shared_ptr<const GOGraphicState> softMaskState;
    };

    // A matrix is concatenated.
    using Operation = std::variant<Save, GMatrix, GOClip, ExtGState>;

    GOStateStep(std::shared_ptr<const GOStateStep> before, Operation operation);
    ~GOStateStep();

    mutable std::shared_ptr<const GOStateStep> previous;
    const std::size_t count;
    const Operation operation;
};

// The graphics state of a content stream. Copies are cheap: they share their parts until one of them changes a part.
class GOGraphicState
{
public:
    GOGraphicState();

    const GOColorState &Color() const { return *color_; }
    const GOTextState &Text() const { return *text_; }
    const GOLineState &Line() const { return *line_; }
    const GOTransparencyState &Transparency() const { return *transparency_; }

    // These give the state a part of its own first.
    GOColorState &ChangeColor() { return Unshare(color_); }
    GOTextState &ChangeText() { return Unshare(text_); }
    GOLineState &ChangeLine() { return Unshare(line_); }
    GOTransparencyState &ChangeTransparency() { return Unshare(transparency_); }

    // Maps user space to the space in which the content stream began.
    const GMatrix &GetMatrix() const { return matrix_; }
    void Concat(const GMatrix &matrix);

    // Returns the clips of this content stream, the oldest first. What is painted lies inside all of them.
    std::vector<const GOClip *> GetClips() const;
    void AddClip(GOClip clip);

    // Takes over the entries of an ExtGState resource.
    void Apply(const GOResourcePtr &extGState, GOObjectFactory &factory);

    // Returns the state in which a form begins that is painted in this one.
    GOGraphicState MakeInherited() const;

    // Notes that the state was saved, which opens a scope for the steps that follow.
    void NoteSave();
    const std::shared_ptr<const GOStateStep> &GetLastStep() const { return lastStep_; }

    // Counts the text objects of a content stream from 1. It is 0 outside them.
    int textObject = 0;

private:
    template<class Part>
    static Part &Unshare(std::shared_ptr<Part> &part)
    {
        if (part.use_count() > 1)
            part = std::make_shared<Part>(*part);
        return *part;
    }
    void AddStep(GOStateStep::Operation operation);

    std::shared_ptr<GOColorState> color_;
    std::shared_ptr<GOTextState> text_;
    std::shared_ptr<GOLineState> line_;
    std::shared_ptr<GOTransparencyState> transparency_;
    GMatrix matrix_;
    std::shared_ptr<const GOStateStep> lastStep_;
};

// The numbers of the line part with their operators and their keys in an ExtGState dictionary.
struct GOLineParameter
{
    std::string_view name;
    double GOLineState::*member;
    GNameAtom key;
};
inline constexpr GOLineParameter lineParameters[] = {{"w", &GOLineState::width, kNameLW},
                                                     {"J", &GOLineState::cap, kNameLC},
                                                     {"j", &GOLineState::join, kNameLJ},
                                                     {"M", &GOLineState::miterLimit, kNameML},
                                                     {"i", &GOLineState::flatness, kNameFL}};

// The numbers of the text part with their operators. An operand is the member times `scale`.
struct GOTextParameter
{
    std::string_view name;
    double GOTextState::*member;
    double scale = 1;
};
inline constexpr GOTextParameter textParameters[] = {
    {"Tc", &GOTextState::charSpacing}, {"Tw", &GOTextState::wordSpacing}, {"Tz", &GOTextState::horizontalScaling, 100},
    {"TL", &GOTextState::leading},     {"Ts", &GOTextState::rise},        {"Tr", &GOTextState::renderingMode}};
