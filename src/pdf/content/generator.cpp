/*
 * Writes an element tree as content operators while it tracks the state that a reader of them
 * would have. For each element, MoveTo settles scopes, steps and the text object, WriteParameters
 * adds the parameters that still differ, and a Write overload writes the element itself. That
 * order matters, because a restore in MoveTo also takes parameters back. Whatever writes a change
 * of state must track it too, or later differences are taken against the wrong state.
 */
#include "pdf/content/generator.h"

#include "foundation/text/number_text.h"
#include "pdf/content/path_operators.h"
#include "pdf/objects/compare.h"
#include "pdf/objects/containers.h"
#include "pdf/objects/copy.h"
#include "pdf/objects/syntax.h"

#include <algorithm>

namespace {
class ContentGenerator
{
public:
    explicit ContentGenerator(GOResourceManager &resources) : resources_(resources) {}
    std::string Generate(const GOElements &elements);

private:
    // The state to which a restore returns, and the last step that had been written then.
    struct Scope
    {
        GOGraphicState state;
        std::shared_ptr<const GOStateStep> step;
    };

    void WriteElement(const GOElement &element);
    void Write(const GOPath &path);
    void Write(const GOText &text);
    void Write(const GOPlaced &placed);
    void Write(const GOInlineImage &image);
    void Write(const GOMarked &marked);
    void Write(const GOUnknownObject &unknown);

    // Gets to the steps and the text object of a state.
    void MoveTo(const GOGraphicState &target);
    void FollowSteps(const std::shared_ptr<const GOStateStep> &target);
    void WriteStep(const GOStateStep &step);
    void Save();
    void Restore();

    void WriteParameters(const GOGraphicState &target);
    void WritePaint(GOPaint GOColorState::*paint, const GOPaint &target);
    void WriteLineState(const GOLineState &target);
    void WriteTextState(const GOTextState &target);
    void WriteTransparency(const GOTransparencyState &target);

    void WriteSegments(const GPathData &path);
    void WriteNumber(double number);
    void WriteMatrix(const GMatrix &matrix, std::string_view name);
    void WriteOperand(const GAObject &operand);
    void WriteOperator(std::string_view name) { out_.append(name).push_back('\n'); }

    GOResourceManager &resources_;
    std::string out_;

    // What a reader of the output has at this point.
    GOGraphicState state_;
    // Steps are compared as pointers, so this has to be the very object that the states share.
    // Null means that none is written.
    std::shared_ptr<const GOStateStep> step_;
    std::vector<Scope> scopes_;
    int textObject_ = 0;
    // Scopes beyond this number were opened inside the current text object.
    std::size_t scopesBeforeText_ = 0;
    // The start of the current text line, not the point that the last text reached.
    GMatrix lineMatrix_;
};
} // namespace

std::string ContentGenerator::Generate(const GOElements &elements)
{
    if (elements.empty())
        return {};
    // This outermost scope lets FollowSteps undo even the first step. The loop at the end closes
    // it with the others.
    Save();
    for (const auto &element : elements)
        WriteElement(*element);
    if (textObject_ != 0)
        WriteOperator("ET");
    while (!scopes_.empty())
        Restore();
    return std::move(out_);
}

// ---- Elements

// Some readers paint the text of a text object only when a parameter changes, and show or hide it as the layer says that is
// open by then. So a change must stay on its side of a mark.
static bool endsPendingText(const GOGraphicState &state)
{
    return state.textObject != 0;
}

void ContentGenerator::WriteElement(const GOElement &element)
{
    MoveTo(element.state);
    const GOMarked *marked = std::get_if<GOMarked>(&element.what);
    // Outside a text object a mark leaves parameters to the elements that paint, so an empty
    // sequence writes none.
    if (!marked || endsPendingText(element.state))
        WriteParameters(element.state);
    std::visit([this](const auto &what) { Write(what); }, element.what);
    if (!marked || marked->isPoint)
        return;
    for (const auto &child : element.children)
        WriteElement(*child);
    // Scopes are settled before EMC. If a child ended inside a q that is not open at the end of
    // the sequence, its Q is written here and not after the mark.
    const GOGraphicState &endState = marked->endState ? *marked->endState : element.state;
    MoveTo(endState);
    if (endsPendingText(endState))
        WriteParameters(endState);
    WriteOperator("EMC");
}

void ContentGenerator::Write(const GOPath &path)
{
    WriteSegments(path.path);
    // Painting and clipping by one operator may look different from painting first and clipping then.
    if (path.clipStep && path.clipStep->previous == step_) {
        // The clip joins this path only when it is the very next step and has the same segments.
        // Otherwise FollowSteps writes it later as a path of its own.
        if (const GOClip &clip = std::get<GOClip>(path.clipStep->operation); clip.path == path.path) {
            WriteOperator(clip.rule == GOFillRule::EvenOdd ? "W*" : "W");
            step_ = path.clipStep;
        }
    }
    // The table needs a row for every pair of stroke and fill rule that occurs, as the result is
    // used without a test for the end.
    const auto fits = [&path](const GOPaintOperator &row) {
        return row.strokes == path.stroked && row.fillRule == path.fillRule;
    };
    // A painting operator would end the path before the next element can add its segments.
    if (!path.isUnfinished)
        WriteOperator(std::ranges::find_if(paintOperators, fits)->name);
}

void ContentGenerator::Write(const GOText &text)
{
    // Replays the moves to see whether they still lead to the matrix. From the identity, offsets
    // (10, 20) and (0, -12) reach {1, 0, 0, 1, 10, 8}; if `matrix` is that, two Td are written,
    // otherwise a single Tm.
    GMatrix reached = lineMatrix_;
    for (const GOText::Move &move : text.moves)
        reached = GOText::ApplyMove(reached, move);
    const std::vector<GOText::Move> jump{text.matrix};
    // Text that goes on in the same line has no moves and a matrix already reached, so nothing is
    // written. A Tm would send it back to the start of the line.
    for (const GOText::Move &move : reached == text.matrix ? text.moves : jump) {
        if (const GPoint *offset = std::get_if<GPoint>(&move)) {
            WriteNumber(offset->x);
            WriteNumber(offset->y);
            WriteOperator("Td");
        } else {
            WriteMatrix(std::get<GMatrix>(move), "Tm");
        }
    }
    lineMatrix_ = text.matrix;

    if (text.pieces.empty())
        return;
    const bool isOneString = text.pieces.size() == 1 && std::holds_alternative<std::string>(text.pieces[0]);
    if (!isOneString)
        out_ += '[';
    for (const auto &piece : text.pieces) {
        if (const double *adjustment = std::get_if<double>(&piece))
            WriteNumber(*adjustment);
        else
            WriteOperand(GAString(std::get<std::string>(piece)));
    }
    WriteOperator(isOneString ? "Tj" : "] TJ");
}

void ContentGenerator::Write(const GOPlaced &placed)
{
    WriteOperand(resources_.Add(placed.resource));
    WriteOperator(placed.resource->kind == GOResource::Shading ? "sh" : "Do");
}

void ContentGenerator::Write(const GOInlineImage &image)
{
    WriteOperator("BI");
    GNameAtom key;
    GAObject value;
    for (GADictIterator entries(image.dictionary); entries.Next(key, value);) {
        // The name can stand under the full or the short key. Add gives the one that holds in the
        // resources of the output.
        const bool namesResource = image.colorSpace && (key == kNameCS || key == kNameColorSpace);
        WriteOperand(key);
        WriteOperand(namesResource ? resources_.Add(image.colorSpace) : value);
    }
    // One white space has to follow ID, and the encoded bytes start right after it. The newline
    // before EI keeps the operator apart from the last byte.
    out_.append("ID ").append(image.data);
    WriteOperator("\nEI");
}

void ContentGenerator::Write(const GOMarked &marked)
{
    WriteOperand(marked.tag);
    if (!marked.resource && !marked.properties)
        return WriteOperator(marked.isPoint ? "MP" : "BMC");
    WriteOperand(marked.resource ? GAObject(resources_.Add(marked.resource)) : GAObject(*marked.properties));
    WriteOperator(marked.isPoint ? "DP" : "BDC");
}

void ContentGenerator::Write(const GOUnknownObject &unknown)
{
    WriteOperator(unknown.text);
}

// ---- Scopes and steps

static std::size_t countSteps(const std::shared_ptr<const GOStateStep> &last)
{
    return last ? last->count : 0;
}

// Returns true when the steps up to the target begin with these.
static bool leadsTo(const std::shared_ptr<const GOStateStep> &step, std::shared_ptr<const GOStateStep> target)
{
    // Walks back to the depth of `step` and compares there: with counts 5 and 3, two links back. A
    // null step leads to every target.
    while (countSteps(target) > countSteps(step))
        target = target->previous;
    return target == step;
}

// The order is restores, ET, steps, BT. Steps between two text objects therefore stand outside
// both, while those within one text object are written inside it.
void ContentGenerator::MoveTo(const GOGraphicState &target)
{
    const bool changesTextObject = target.textObject != textObject_;
    if (changesTextObject && textObject_ != 0) {
        // Text clips what follows its text object, but no longer than the scopes last that are open when the object ends. Some
        // producers open and close scopes inside it.
        while (scopes_.size() > scopesBeforeText_ && !leadsTo(step_, target.GetLastStep()))
            Restore();
        WriteOperator("ET");
    }
    FollowSteps(target.GetLastStep());
    textObject_ = target.textObject;
    if (changesTextObject && textObject_ != 0) {
        WriteOperator("BT");
        // Counted after the steps, so that scopes which FollowSteps has just opened do not pass
        // for scopes inside the text.
        scopesBeforeText_ = scopes_.size();
        lineMatrix_ = {};
    }
}

// Restores until the steps written lead to the target, and then writes the missing ones.
void ContentGenerator::FollowSteps(const std::shared_ptr<const GOStateStep> &target)
{
    std::vector<std::shared_ptr<const GOStateStep>> missing;
    // A longer target is followed back, and an equal or shorter one forces a restore, until both
    // meet. Say A, S, B are written, S being a save, and A, S, C are wanted. C and B both have
    // count 3, so a restore returns to A; then C and S are collected and written in reverse.
    for (auto step = target; step != step_;) {
        if (countSteps(step) > countSteps(step_)) {
            missing.push_back(step);
            step = step->previous;
            continue;
        }
        Restore();
        // The outermost scope has just been closed. It is opened again with the same state, so
        // that the next restore has one to close.
        if (scopes_.empty())
            Save();
    }
    for (auto step = missing.rbegin(); step != missing.rend(); ++step) {
        WriteStep(**step);
        // Set after the writing, so that the scope which a save step opens remembers the step
        // before it. A restore then returns to the point before the save.
        step_ = *step;
    }
}

void ContentGenerator::WriteStep(const GOStateStep &step)
{
    if (const GMatrix *matrix = std::get_if<GMatrix>(&step.operation)) {
        WriteMatrix(*matrix, "cm");
    } else if (const GOClip *clip = std::get_if<GOClip>(&step.operation)) {
        // A text clip has no path and gets no operator: the text itself has already made it, and
        // the step only counts as done.
        WriteSegments(clip->path);
        if (!clip->isText)
            WriteOperator(clip->rule == GOFillRule::EvenOdd ? "W* n" : "W n");
    } else if (const auto *extGState = std::get_if<GOStateStep::ExtGState>(&step.operation)) {
        // The contents of the mask may inherit the parameters in force at gs, so these are written
        // first.
        if (extGState->softMaskState)
            WriteParameters(*extGState->softMaskState);
        WriteOperand(resources_.Add(extGState->resource));
        WriteOperator("gs");
        // Takes over the entries as a reader does at gs. Without this, WriteParameters would
        // compare with outdated values.
        state_.Apply(extGState->resource, resources_.GetFactory());
    } else {
        // Written outside the new scope, these parameters survive its restore, and later scopes
        // need not repeat them.
        WriteParameters(*std::get<GOStateStep::Save>(step.operation).state);
        Save();
    }
}

void ContentGenerator::Save()
{
    WriteOperator("q");
    scopes_.push_back({state_, step_});
}

// Needs an open scope. Parameters written since its q are forgotten with the state, so
// WriteParameters writes them again where they are still wanted.
void ContentGenerator::Restore()
{
    WriteOperator("Q");
    state_ = std::move(scopes_.back().state);
    step_ = std::move(scopes_.back().step);
    scopes_.pop_back();
}

// ---- Parameters

void ContentGenerator::WriteParameters(const GOGraphicState &target)
{
    WriteTransparency(target.Transparency());
    WritePaint(&GOColorState::fill, target.Color().fill);
    WritePaint(&GOColorState::stroke, target.Color().stroke);
    WriteLineState(target.Line());
    WriteTextState(target.Text());
}

void ContentGenerator::WritePaint(GOPaint GOColorState::*paint, const GOPaint &target)
{
    // Indexed by colour space family and by stroke, so the three device families must come first,
    // in this order.
    constexpr std::string_view deviceOperators[][2] = {{"g", "G"}, {"rg", "RG"}, {"k", "K"}};
    const GOPaint &current = state_.Color().*paint;
    if (current == target)
        return;
    const bool strokes = paint == &GOColorState::stroke;
    const GOColorSpace &space = *target.space;
    // A device operator sets space and colour at once, so it needs exactly as many components as
    // the space has, as in 1 0 0 rg.
    const bool isDeviceColor = space.family <= GOColorSpace::DeviceCMYK && !space.unresolvedName && !target.pattern &&
                               std::ssize(target.value.components) == space.GetComponentCount();
    // Choosing a space also sets its initial colour. A paint that is still initial and has that
    // value therefore needs only cs or CS.
    const bool setsValue = !target.isInitial || !target.value.Equals(space.GetInitialColor(), 0);
    if (!setsValue || (!isDeviceColor && current.space != target.space)) {
        WriteOperand(resources_.Add(target.space));
        WriteOperator(strokes ? "CS" : "cs");
    }
    if (setsValue) {
        // An uncoloured pattern takes the components of its colour first and its name last.
        for (const double component : target.value.components)
            WriteNumber(component);
        if (target.pattern)
            WriteOperand(resources_.Add(target.pattern));
        const std::string_view general = strokes ? "SCN" : "scn";
        WriteOperator(isDeviceColor ? deviceOperators[space.family][strokes] : general);
    }
    state_.ChangeColor().*paint = target;
}

void ContentGenerator::WriteLineState(const GOLineState &target)
{
    for (const GOLineParameter &parameter : lineParameters) {
        if (state_.Line().*parameter.member == target.*parameter.member)
            continue;
        state_.ChangeLine().*parameter.member = target.*parameter.member;
        WriteNumber(target.*parameter.member);
        WriteOperator(parameter.name);
    }
    if (state_.Line().dash != target.dash || state_.Line().dashPhase != target.dashPhase) {
        WriteOperand(MakeNumberArray(target.dash));
        WriteNumber(target.dashPhase);
        WriteOperator("d");
        // The numbers above match by now, so only the dash still changes.
        state_.ChangeLine() = target;
    }
}

void ContentGenerator::WriteTextState(const GOTextState &target)
{
    for (const GOTextParameter &parameter : textParameters) {
        if (state_.Text().*parameter.member == target.*parameter.member)
            continue;
        state_.ChangeText().*parameter.member = target.*parameter.member;
        // Horizontal scaling is kept as a fraction: 0.5 is written as 50 Tz.
        WriteNumber(target.*parameter.member * parameter.scale);
        WriteOperator(parameter.name);
    }
    // Tf cannot be written without a font, so a size alone is left out.
    if (target.font && (state_.Text().font != target.font || state_.Text().size != target.size)) {
        WriteOperand(resources_.Add(target.font));
        WriteNumber(target.size);
        WriteOperator("Tf");
        state_.ChangeText() = target;
    }
}

// What was parsed has come with the steps. Only a rendering intent, and what a caller has changed, can still differ.
void ContentGenerator::WriteTransparency(const GOTransparencyState &target)
{
    // Stays empty while nothing differs, so that no gs is written. Otherwise the changes share one
    // resource.
    std::optional<GADict> changes;
    for (const GNameAtom key : GOTransparencyState::keys) {
        const GAObject &value = target.Get(key);
        if (value.IsNull() || IsEquivalent(value, state_.Transparency().Get(key)))
            continue;
        state_.ChangeTransparency().Set(key, value);
        if (key == kNameRI && value.GetType() == GAType::Name) {
            WriteOperand(value);
            WriteOperator("ri");
            continue;
        }
        if (!changes)
            changes.emplace();
        changes->Put(key, CopyToDocument(value, resources_.GetFactory().GetDocument()));
    }
    if (!changes)
        return;
    // Without op, readers apply OP to fills as well.
    if (changes->HasKey(kNameOP) && !changes->HasKey(kNameop))
        changes->Put(kNameop, target.Get(kNameop).IsNull() ? GAObject(false) : target.Get(kNameop));
    WriteOperand(resources_.Add(std::make_shared<GOResource>(GOResource::ExtGState, *changes)));
    WriteOperator("gs");
}

// ---- Operands

void ContentGenerator::WriteSegments(const GPathData &path)
{
    for (const GPathSegment &segment : path) {
        for (const GPoint point : segment.GetPoints()) {
            WriteNumber(point.x);
            WriteNumber(point.y);
        }
        // Each kind that occurs needs a row in the table, since the result is not tested.
        WriteOperator(std::ranges::find(segmentOperators, segment.kind, &GOSegmentOperator::kind)->name);
    }
}

void ContentGenerator::WriteOperand(const GAObject &operand)
{
    WriteInline(operand, out_);
    // Keeps an operator on one line with its operands.
    if (out_.back() == '\n')
        out_.back() = ' ';
}

// Every digit is kept, since a rounded number can move an edge into the next pixel.
void ContentGenerator::WriteNumber(double number)
{
    out_.append(GNumberText::Shortest(number)).push_back(' ');
}

void ContentGenerator::WriteMatrix(const GMatrix &matrix, std::string_view name)
{
    for (const double number : {matrix.a, matrix.b, matrix.c, matrix.d, matrix.e, matrix.f})
        WriteNumber(number);
    WriteOperator(name);
}

std::string GenerateContent(const GOElements &elements, GOResourceManager &resources)
{
    // A new generator starts from the default state, so what differs from the defaults is written
    // before its first use.
    return ContentGenerator(resources).Generate(elements);
}
