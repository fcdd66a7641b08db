/*
 * Keeps a graphics state as shared parts and a chain of steps, so that a copy costs only a few
 * pointers. Plain parameters are overwritten in their part, whereas matrices, clips, saves and
 * ExtGState resources are added to the chain to be repeated later. Apply does both, first the step
 * and then the entries.
 */
#include "pdf/content/graphic_state.h"

#include "pdf/objects/containers.h"

#include <algorithm>

bool GOPaint::operator==(const GOPaint &other) const
{
    return space == other.space && pattern == other.pattern && patternChoice == other.patternChoice &&
           isInitial == other.isInitial && value.components == other.value.components;
}

// ---- GOTransparencyState

static std::size_t getTransparencyIndex(GNameAtom key)
{
    return std::ranges::find(GOTransparencyState::keys, key) - GOTransparencyState::keys;
}

const GAObject &GOTransparencyState::Get(GNameAtom key) const
{
    // A key outside `keys` gets the index past the last value, for which `at` throws.
    return values_.at(getTransparencyIndex(key));
}

void GOTransparencyState::Set(GNameAtom key, GAObject value)
{
    values_.at(getTransparencyIndex(key)) = std::move(value);
}

static double toAlpha(const GAObject &value)
{
    return value.GetType() == GAType::Number ? value.GetReal() : 1;
}

double GOTransparencyState::GetFillAlpha() const
{
    return toAlpha(Get(kNameca));
}

double GOTransparencyState::GetStrokeAlpha() const
{
    return toAlpha(Get(kNameCA));
}

// ---- GOStateStep

GOStateStep::GOStateStep(std::shared_ptr<const GOStateStep> before, Operation operation)
    : previous(std::move(before)), count(previous ? previous->count + 1 : 1), operation(std::move(operation))
{
}

// A chain may be too long to be released by recursion.
GOStateStep::~GOStateStep()
{
    // The link is taken out of a step that only this one owns before that step is released, so its
    // destructor finds nothing to follow. The loop ends at null or at a step that others share.
    while (previous.use_count() == 1)
        previous = std::exchange(previous->previous, nullptr);
}

// ---- GOGraphicState

GOGraphicState::GOGraphicState()
    : color_(std::make_shared<GOColorState>()), text_(std::make_shared<GOTextState>()), line_(std::make_shared<GOLineState>()),
      transparency_(std::make_shared<GOTransparencyState>())
{
}

void GOGraphicState::AddStep(GOStateStep::Operation operation)
{
    lastStep_ = std::make_shared<GOStateStep>(lastStep_, std::move(operation));
}

GOGraphicState GOGraphicState::MakeInherited() const
{
    // Matrix and steps, and with them the clips, belong to one content stream. The parameters
    // stay.
    GOGraphicState inherited = *this;
    inherited.matrix_ = {};
    inherited.lastStep_.reset();
    return inherited;
}

void GOGraphicState::NoteSave()
{
    AddStep(GOStateStep::Save{std::make_shared<GOGraphicState>(MakeInherited())});
}

void GOGraphicState::Concat(const GMatrix &matrix)
{
    // The new matrix applies first, then the earlier ones.
    matrix_ = matrix.Then(matrix_);
    AddStep(matrix);
}

void GOGraphicState::AddClip(GOClip clip)
{
    AddStep(std::move(clip));
}

std::vector<const GOClip *> GOGraphicState::GetClips() const
{
    std::vector<const GOClip *> clips;
    for (const GOStateStep *step = lastStep_.get(); step; step = step->previous.get())
        if (const GOClip *clip = std::get_if<GOClip>(&step->operation))
            clips.push_back(clip);
    std::ranges::reverse(clips);
    return clips;
}

void GOGraphicState::Apply(const GOResourcePtr &extGState, GOObjectFactory &factory)
{
    // An unresolved resource has no object, so it adds its step and changes no parameter.
    const GADict dict = extGState->unresolvedName ? GADict() : GADict(extGState->object);
    // Recorded before the entries below are taken over. An SMask that is not a dictionary, such as
    // the name None, records no state.
    AddStep(GOStateStep::ExtGState{extGState,
                                   dict.FindDict(kNameSMask) ? std::make_shared<GOGraphicState>(MakeInherited()) : nullptr});
    for (const GOLineParameter &parameter : lineParameters)
        if (const auto number = FindNumber(dict, parameter.key))
            ChangeLine().*parameter.member = *number;
    if (const auto dash = dict.FindArray(kNameD); dash && dash->Get(1).GetType() == GAType::Number) {
        ChangeLine().dash = GetNumbers(dash->Get(0));
        ChangeLine().dashPhase = dash->GetNumber(1);
    }
    if (const auto font = dict.FindArray(kNameFont); font && font->Get(1).GetType() == GAType::Number) {
        ChangeText().font = factory.GetResource(GOResource::Font, font->Get(0));
        ChangeText().size = font->GetNumber(1);
    }
    // OP also applies to fills, unless there is an op.
    if (dict.HasKey(kNameOP))
        ChangeTransparency().Set(kNameop, dict.Get(kNameOP));
    // An op of its own overwrites what OP has just put there: OP true with op false ends with op
    // false.
    for (const GNameAtom key : GOTransparencyState::keys)
        if (dict.HasKey(key))
            ChangeTransparency().Set(key, dict.Get(key));
}
