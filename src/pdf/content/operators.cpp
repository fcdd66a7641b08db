/*
 * Interprets page contents operator by operator. Run pulls an operation from the lexer into
 * operation_, Execute looks it up in a shared table and checks its operands, and the function
 * found there changes state_ or emits an element. Path segments and text moves collect in path_
 * and nextText_ until a later operator uses them. What cannot be run is carried through as raw
 * text after the pending path and text, which keeps the order of the contents. A marked sequence
 * waits in openSequences_ for its EMC or the end of the stream.
 */
#include "pdf/content/operators.h"

#include "pdf/content/image.h"
#include "pdf/content/path_operators.h"
#include "pdf/document/errors.h"
#include "pdf/objects/containers.h"
#include "pdf/objects/syntax.h"

#include <algorithm>

GOContentInterpreter::GOContentInterpreter(std::string_view text, GOResourceManager &resources, GOVisitor &visitor,
                                           const GOProcessingContext &context, GOGraphicState state)
    : lexer_(text), resources_(resources), visitor_(visitor), context_(context), state_(std::move(state))
{
    state_.textObject = 0;
}

void GOContentInterpreter::Run()
{
    while (lexer_.Next(operation_))
        Execute();
    // With a count left over, EndMarkedSequence would emit an EMC and leave the real sequence
    // open. Cleared, the loop ends one sequence per turn, so the visitor gets the missing End
    // calls.
    excessSequences_ = 0;
    while (!openSequences_.empty())
        EndMarkedSequence();
}

void GOContentInterpreter::Execute()
{
    const auto row = GetOperators().find(operation_.name);
    if (operation_.fault)
        return Reject(*operation_.fault);
    if (row == GetOperators().end())
        return compatibilityDepth_ > 0 ? CarryThrough(operation_.text) : Reject(GError::UnexpectedToken);
    DropStrayOperands(row->second.operands);
    if (!HasOperands(row->second.operands))
        return Reject(GError::WrongOperands);
    // After a rejected use, the value in state_ may differ from the one a reader has. So a later
    // good use is written out as it stands and also run: a bad `rg` makes a following `1 0 0 rg`
    // go through as text and set the fill.
    if (row->second.setsParameter && rejected_.contains(operation_.name))
        CarryThrough(operation_.text);
    row->second.run(*this);
}

// Readers take the operands next to the operator and ignore those in front of them.
void GOContentInterpreter::DropStrayOperands(std::string_view types)
{
    std::vector<GAObject> &operands = operation_.operands;
    // With `nnn` and the operands 9 1 0 0, the size 4 is cut to 3 from the front, which leaves 1 0
    // 0. Too few operands stay as they are, for HasOperands to turn down.
    if (types != "*" && operands.size() > types.size())
        operands.erase(operands.begin(), operands.end() - std::ssize(types));
}

static bool isOperandOfType(const GAObject &operand, char type)
{
    // The order must match the letters in the string below, since the position of a letter picks
    // the type: `(` is at 2, which gives String.
    constexpr GAType types[] = {GAType::Number, GAType::Name, GAType::String, GAType::Array};
    return operand.GetType() == types[std::string_view("n/([").find(type)];
}

bool GOContentInterpreter::HasOperands(std::string_view types) const
{
    return types == "*" || std::ranges::equal(operation_.operands, types, isOperandOfType);
}

GMatrix GOContentInterpreter::GetMatrix() const
{
    return {GetNumber(0), GetNumber(1), GetNumber(2), GetNumber(3), GetNumber(4), GetNumber(5)};
}

// Gives nothing for an array with a reference, which contents may not hold.
static std::optional<std::vector<GAObject>> getOperandElements(const GAObject &array)
{
    for (int i = 0; i < GAArray(array).GetCount(); ++i)
        if (GAArray(array).GetReference(i))
            return std::nullopt;
    return GetElements(array);
}

GOResourcePtr GOContentInterpreter::Resolve(GOResource::Kind kind, GNameAtom name, GError missing)
{
    GOResourcePtr &resource = resolved_[{kind, name.GetIndex()}];
    if (!resource)
        visitor_.Attempt([&] {
            resource = resources_.Find(kind, name);
            if (!resource)
                throw GOSimpleException(missing);
        });
    if (!resource) {
        resource = kind == GOResource::ColorSpace ? std::make_shared<GOColorSpace>(GOColorSpace::DeviceGray, GAObject())
                                                  : std::make_shared<GOResource>(kind, GAObject());
        resource->unresolvedName = name;
    }
    return resource;
}

// For elements that hold no others, so End follows Begin directly. The element is given state_ as
// it is now: callers change the state before or after the call depending on whether the element
// should show it.
void GOContentInterpreter::Emit(decltype(GOElement::what) what)
{
    const GOElement element{state_, std::move(what), {}};
    visitor_.Begin(element, context_);
    visitor_.End(element, context_);
}

// The operator may belong to the path or the text around it, so what is pending must go first.
void GOContentInterpreter::CarryThrough(std::string_view text)
{
    constexpr int mostPieces = 50'000;
    // Bytes with so many unknown pieces are no page contents. The rest is carried through as one piece.
    if (++carriedPieces_ == mostPieces)
        text = lexer_.TakeRestFrom(operation_);
    // Of `0 0 m`, an unknown operator and `9 9 l S`, the first segment goes out as an unfinished
    // path, then the unknown text, then a path with the line alone.
    if (!path_.empty())
        Emit(GOPath{.path = std::exchange(path_, {}), .isUnfinished = true});
    // Makes Paint emit even an empty path. Otherwise, with the unknown operator right before `S`,
    // the segments would be out already and the operator that paints them would be lost.
    isPathInterrupted_ = true;
    if (!nextText_.moves.empty())
        ShowText({});
    Emit(GOUnknownObject{std::string(text)});
}

void GOContentInterpreter::Reject(GError error)
{
    visitor_.Failed(GOSimpleException(error));
    rejected_.insert(operation_.name);
    CarryThrough(operation_.text);
}

const GOContentInterpreter::OperatorTable &GOContentInterpreter::GetOperators()
{
    // Built on first use and shared by all interpreters, so the functions in it take the
    // interpreter as an argument and must not hold on to one.
    static const OperatorTable operators = [] {
        OperatorTable table;
        for (const auto add : {AddStateOperators, AddColorOperators, AddPathOperators, AddTextOperators, AddObjectOperators})
            add(table);
        return table;
    }();
    return operators;
}

// ---- Graphics state

void GOContentInterpreter::AddStateOperators(OperatorTable &table)
{
    table["q"] = {"", &Self::Save};
    table["Q"] = {"", &Self::Restore};
    table["cm"] = {"nnnnnn", [](Self &self) { self.state_.Concat(self.GetMatrix()); }};
    table["d"] = {"[n", &Self::SetDash, true};
    table["ri"] = {"/", [](Self &self) { self.state_.ChangeTransparency().Set(kNameRI, self.operation_.operands[0]); }, true};
    table["gs"] = {"/", [](Self &self) {
                       const GOResourcePtr resource =
                           self.Resolve(GOResource::ExtGState, self.operation_.operands[0].GetName(), GError::ExtGStateMissing);
                       self.visitor_.Attempt([&] { self.state_.Apply(resource, self.resources_.GetFactory()); });
                   }};
    for (const GOLineParameter &parameter : lineParameters)
        table[parameter.name] = {
            "n", [&parameter](Self &self) { self.state_.ChangeLine().*parameter.member = self.GetNumber(0); }, true};
}

void GOContentInterpreter::Save()
{
    // The limit throws instead of calling Failed, and Execute does not catch it, so Run ends here
    // and savedStates_ cannot grow further.
    constexpr std::size_t mostSaves = 30'000;
    if (savedStates_.size() == mostSaves)
        throw GOSimpleException(GError::UnexpectedToken);
    // Some readers save the text position together with the graphics state.
    if (state_.textObject != 0)
        ShowText({});
    savedStates_.push_back(state_);
    state_.NoteSave();
}

void GOContentInterpreter::Restore()
{
    // Without a saved state there is nothing to go back to, so the `Q` is reported but, unlike in
    // Reject, not carried through.
    if (savedStates_.empty())
        return visitor_.Failed(GOSimpleException(GError::UnexpectedToken));
    if (!nextText_.moves.empty())
        ShowText({});
    // A `Q` does not end a text object: after `q BT Q` the text goes on in the object that BT
    // opened, not in the saved 0.
    savedStates_.back().textObject = state_.textObject;
    state_ = std::move(savedStates_.back());
    savedStates_.pop_back();
}

void GOContentInterpreter::SetDash()
{
    const auto lengths = getOperandElements(operation_.operands[0]);
    if (!lengths || GetNumbers(operation_.operands[0]).size() != lengths->size())
        return Reject(GError::BadInlineArray);
    state_.ChangeLine().dash = GetNumbers(operation_.operands[0]);
    state_.ChangeLine().dashPhase = GetNumber(1);
}

// ---- Colour

void GOContentInterpreter::AddColorOperators(OperatorTable &table)
{
    const auto add = [&table](std::string_view stroking, std::string_view filling, std::string_view operands, auto run) {
        table[stroking] = {operands, [run](Self &self) { run(self, &GOColorState::stroke); }, true};
        table[filling] = {operands, [run](Self &self) { run(self, &GOColorState::fill); }, true};
    };
    const auto inSpace = [](GOColorSpace::Family family) {
        return [family](Self &self, auto paint) { self.SetColor(paint, GOObjectFactory::GetBuiltInSpace(family)); };
    };
    const auto inCurrentSpace = [](Self &self, auto paint) { self.SetColor(paint, (self.state_.Color().*paint).space); };
    add("CS", "cs", "/", std::mem_fn(&Self::SetColorSpace));
    add("SC", "sc", "*", inCurrentSpace);
    add("SCN", "scn", "*", inCurrentSpace);
    add("G", "g", "n", inSpace(GOColorSpace::DeviceGray));
    add("RG", "rg", "nnn", inSpace(GOColorSpace::DeviceRGB));
    add("K", "k", "nnnn", inSpace(GOColorSpace::DeviceCMYK));
}

void GOContentInterpreter::SetColorSpace(GOPaint GOColorState::*paint)
{
    const GNameAtom name = operation_.operands[0].GetName();
    GOColorSpacePtr space;
    if (name == kNamePattern)
        space = GOObjectFactory::GetBuiltInSpace(GOColorSpace::Pattern);
    else if (name == kNameDeviceGray || name == kNameDeviceRGB || name == kNameDeviceCMYK)
        space = resources_.GetFactory().GetColorSpace(name);
    else
        space = std::static_pointer_cast<GOColorSpace>(Resolve(GOResource::ColorSpace, name, GError::ColorSpaceMissing));
    // Readers keep the current colour when the space is unknown. Carrying the operator through makes the generator write that
    // colour first.
    if (space->unresolvedName)
        CarryThrough(operation_.text);
    // Assigned after CarryThrough, which emits with state_ as it is and so still shows the old
    // colour.
    state_.ChangeColor().*paint = {.space = space, .value = space->GetInitialColor()};
}

void GOContentInterpreter::SetColor(GOPaint GOColorState::*paint, const GOColorSpacePtr &space)
{
    std::span<const GAObject> numbers = operation_.operands;
    const bool hasPattern = !numbers.empty() && numbers.back().GetType() == GAType::Name;
    numbers = numbers.first(numbers.size() - hasPattern);
    if (operation_.operands.empty() ||
        !std::ranges::all_of(numbers, [](const GAObject &operand) { return isOperandOfType(operand, 'n'); }))
        return Reject(GError::WrongOperands);
    if (!hasPattern && std::ssize(numbers) != space->GetComponentCount()) // some readers go on with the colour that they had
        CarryThrough(operation_.text);
    // The space may be a reference into state_, so the new paint is built apart and assigned last.
    // Its components are those of the operands, even when their count does not fit.
    GOPaint chosen{.space = space, .value = {space->GetInitialColor().kind, {}}, .isInitial = false};
    for (const GAObject &number : numbers)
        chosen.value.components.push_back(number.GetReal());
    if (hasPattern) {
        chosen.pattern = Resolve(GOResource::Pattern, operation_.operands.back().GetName(), GError::PatternMissing);
        chosen.patternChoice = ++patternChoices_;
    }
    state_.ChangeColor().*paint = std::move(chosen);
}

// ---- Paths

void GOContentInterpreter::AddPathOperators(OperatorTable &table)
{
    for (const GOSegmentOperator &row : segmentOperators) {
        const std::string_view operands = std::string_view("nnnnnn").substr(0, 2 * GPathSegment{row.kind}.GetPoints().size());
        table[row.name] = {operands, [&row](Self &self) { self.AddSegment(row.kind); }};
    }
    for (const GOPaintOperator &row : paintOperators)
        table[row.name] = {"", [&row](Self &self) {
                               if (row.closes)
                                   self.AddSegment(GPathSegment::ClosePath);
                               self.Paint(row.strokes, row.fillRule);
                           }};
    table["W"] = {"", [](Self &self) { self.clipRule_ = GOFillRule::NonZero; }};
    table["W*"] = {"", [](Self &self) { self.clipRule_ = GOFillRule::EvenOdd; }};
}

void GOContentInterpreter::AddSegment(GPathSegment::Kind kind)
{
    GPathSegment &segment = path_.emplace_back(GPathSegment{kind});
    for (std::size_t i = 0; i < segment.GetPoints().size(); ++i)
        segment.points[i] = GetPoint(2 * i);
}

// Ends the current path: path_, clipRule_ and isPathInterrupted_ are taken and reset, whether or
// not an element goes out. So `n` on an uninterrupted path without a clip leaves nothing behind.
void GOContentInterpreter::Paint(bool stroked, GOFillRule fillRule)
{
    GPathData path = std::exchange(path_, {});
    const GOFillRule clipRule = std::exchange(clipRule_, GOFillRule::None);
    const bool isPainted = stroked || fillRule != GOFillRule::None;
    const bool wasInterrupted = std::exchange(isPathInterrupted_, false);
    if (clipRule == GOFillRule::None) {
        if ((isPainted && !path.empty()) || wasInterrupted)
            Emit(GOPath{std::move(path), stroked, fillRule});
        return;
    }
    // The clip starts after this path, so the path is emitted under the old state_, with the
    // clip's step beside it. An uninterrupted `W n` emits nothing and just changes the state.
    GOGraphicState clipped = state_;
    clipped.AddClip({path, clipRule});
    if (isPainted || wasInterrupted)
        Emit(GOPath{std::move(path), stroked, fillRule, false, clipped.GetLastStep()});
    state_ = std::move(clipped);
}

// ---- Text

void GOContentInterpreter::AddTextOperators(OperatorTable &table)
{
    for (const GOTextParameter &parameter : textParameters)
        table[parameter.name] = {
            "n", [&parameter](Self &self) { self.state_.ChangeText().*parameter.member = self.GetNumber(0) / parameter.scale; },
            true};
    table["BT"] = {"", &Self::BeginText};
    table["ET"] = {"", &Self::EndText};
    table["Tf"] = {"/n",
                   [](Self &self) {
                       const GOResourcePtr font =
                           self.Resolve(GOResource::Font, self.operation_.operands[0].GetName(), GError::FontMissing);
                       self.state_.ChangeText().font = font;
                       self.state_.ChangeText().size = self.GetNumber(1);
                   },
                   true};
    table["Tm"] = {"nnnnnn", [](Self &self) { self.MoveText(self.GetMatrix()); }};
    table["Td"] = {"nn", [](Self &self) { self.MoveText(self.GetPoint(0)); }};
    table["TD"] = {"nn", [](Self &self) {
                       self.state_.ChangeText().leading = -self.GetNumber(1);
                       self.MoveText(self.GetPoint(0));
                   }};
    table["T*"] = {"", [](Self &self) { self.MoveText(GPoint{0, -self.state_.Text().leading}); }};
    table["Tj"] = {"(", [](Self &self) { self.ShowText(self.operation_.operands); }};
    table["'"] = {"(", &Self::ShowOnNextLine};
    table["\""] = {"nn(", [](Self &self) {
                       self.state_.ChangeText().wordSpacing = self.GetNumber(0);
                       self.state_.ChangeText().charSpacing = self.GetNumber(1);
                       self.ShowOnNextLine();
                   }};
    table["TJ"] = {"[", [](Self &self) {
                       const auto pieces = getOperandElements(self.operation_.operands[0]);
                       const auto isPiece = [](const GAObject &piece) {
                           return isOperandOfType(piece, '(') || isOperandOfType(piece, 'n');
                       };
                       if (!pieces || !std::ranges::all_of(*pieces, isPiece))
                           return self.Reject(GError::BadInlineArray);
                       self.ShowText(*pieces);
                   }};
}

void GOContentInterpreter::BeginText()
{
    state_.textObject = ++textObjects_;
    nextText_ = {};
}

// Moves after the last shown text affect nothing and are dropped. Text in a clipping mode becomes
// one clip here, not with each string, so the rest of the same text object is not clipped by it.
void GOContentInterpreter::EndText()
{
    state_.textObject = 0;
    nextText_.moves.clear();
    if (std::exchange(hasClippingText_, false))
        state_.AddClip({.isText = true});
}

void GOContentInterpreter::MoveText(const GOText::Move &move)
{
    nextText_.matrix = GOText::ApplyMove(nextText_.matrix, move);
    nextText_.moves.push_back(move);
}

void GOContentInterpreter::ShowText(std::span<const GAObject> pieces)
{
    constexpr int firstClippingMode = 4;
    // The matrix is read before the exchange: the element leaves with its moves, and the next text
    // has the same matrix without any. Showing does not advance it, so a following Td counts from
    // the line's start.
    GOText text = std::exchange(nextText_, {.matrix = nextText_.matrix});
    for (const GAObject &piece : pieces) {
        if (piece.GetType() == GAType::Number)
            text.pieces.emplace_back(piece.GetReal());
        else
            text.pieces.emplace_back(GAString(piece).GetBytes());
    }
    hasClippingText_ |= !pieces.empty() && state_.Text().renderingMode >= firstClippingMode;
    Emit(std::move(text));
}

void GOContentInterpreter::ShowOnNextLine()
{
    MoveText(GPoint{0, -state_.Text().leading});
    ShowText(std::span(operation_.operands).last(1));
}

// ---- Objects and marks

void GOContentInterpreter::AddObjectOperators(OperatorTable &table)
{
    const auto place = [](GOResource::Kind kind, GError missing) {
        return [=](Self &self) { self.Emit(GOPlaced{self.Resolve(kind, self.operation_.operands[0].GetName(), missing)}); };
    };
    table["Do"] = {"/", place(GOResource::XObject, GError::XObjectMissing)};
    table["sh"] = {"/", place(GOResource::Shading, GError::ShadingMissing)};
    table["BI"] = {"", &Self::ReadInlineImage};
    table["MP"] = {"/", [](Self &self) { self.Mark(true, false); }};
    table["DP"] = {"*", [](Self &self) { self.Mark(true, true); }};
    table["BMC"] = {"/", [](Self &self) { self.Mark(false, false); }};
    table["BDC"] = {"*", [](Self &self) { self.Mark(false, true); }};
    table["EMC"] = {"", &Self::EndMarkedSequence};
    const auto carryThrough = [](int depthChange) {
        return [depthChange](Self &self) {
            // A stray EX at depth 0 gives max(-1, 0) = 0, so it cannot cancel a later BX.
            self.compatibilityDepth_ = std::max(self.compatibilityDepth_ + depthChange, 0);
            self.CarryThrough(self.operation_.text);
        };
    };
    table["BX"] = {"", carryThrough(1)};
    table["EX"] = {"", carryThrough(-1)};
    table["d0"] = {"nn", carryThrough(0)};
    table["d1"] = {"nnnnnn", carryThrough(0)};
}

static bool canBeWrittenInline(const GAObject &object)
{
    try {
        std::string text;
        WriteInline(object, text);
        return true;
    } catch (const GAException &) { // it holds a reference
        return false;
    }
}

void GOContentInterpreter::Mark(bool isPoint, bool hasProperties)
{
    const std::vector<GAObject> &operands = operation_.operands;
    const bool isNamed = HasOperands("//");
    const bool isInline =
        operands.size() == 2 && isOperandOfType(operands[0], '/') && operands[1].IsDict() && canBeWrittenInline(operands[1]);
    // EMC closes the innermost sequence, so once one is carried through, those opened inside it
    // must be too. Otherwise the next EMC would be matched to the wrong one.
    const bool isTooDeep = excessSequences_ > 0 || std::ssize(openSequences_) >= GLimits::Get().nesting;
    if (hasProperties && !isNamed && !isInline) {
        // A rejected BDC still goes out as text, and so must its EMC. The count keeps that EMC
        // from closing the sequence around it. A DP has no end and adds 0.
        excessSequences_ += !isPoint;
        return Reject(GError::WrongOperands);
    }
    if (isTooDeep && !isPoint) {
        ++excessSequences_;
        return CarryThrough(operation_.text);
    }
    GOMarked marked{.tag = operands[0].GetName(), .isPoint = isPoint};
    if (isNamed)
        marked.resource = Resolve(GOResource::Properties, operands[1].GetName(), GError::PropertiesMissing);
    else if (isInline)
        marked.properties = GADict(operands[1]);
    if (isPoint)
        return Emit(std::move(marked));
    // Kept in openSequences_, so that End gets the element that Begin got. The reference is good
    // until the next sequence opens, as the vector may then move its elements.
    visitor_.Begin(openSequences_.emplace_back(GOElement{state_, std::move(marked), {}}), context_);
}

void GOContentInterpreter::EndMarkedSequence()
{
    if (excessSequences_ > 0) {
        --excessSequences_;
        return CarryThrough("EMC");
    }
    if (openSequences_.empty())
        return Reject(GError::UnexpectedToken);
    // State changes inside the sequence outlast it, so the element also keeps the state at its
    // end.
    std::get<GOMarked>(openSequences_.back().what).endState = std::make_shared<GOGraphicState>(state_);
    visitor_.End(openSequences_.back(), context_);
    openSequences_.pop_back();
}

static std::optional<GADict> makeImageDictionary(const GOOperation &entries)
{
    // The lexer gives the entries as operands of ID: `/W 8 /H 4 ID` has four, which makes two
    // entries. An odd count leaves a key without a value.
    if (entries.name != "ID" || entries.operands.size() % 2 != 0)
        return std::nullopt;
    GADict dict;
    for (std::size_t i = 0; i < entries.operands.size(); i += 2) {
        if (!isOperandOfType(entries.operands[i], '/') || !canBeWrittenInline(entries.operands[i + 1]))
            return std::nullopt;
        dict.Put(entries.operands[i].GetName(), entries.operands[i + 1]);
    }
    return dict;
}

void GOContentInterpreter::ReadInlineImage()
{
    // Read apart from operation_, which must go on standing for the BI: if the image is bad, the
    // rest of the contents is taken from there.
    GOOperation entries;
    lexer_.Next(entries);
    std::optional<std::string_view> data;
    GOInlineImage image;
    if (const auto dict = makeImageDictionary(entries)) {
        image.dictionary = *dict;
        const GAObject space = GetImageEntry(*dict, kNameColorSpace, kNameCS);
        if (isOperandOfType(space, '/') && !resources_.GetFactory().GetColorSpace(space))
            image.colorSpace = Resolve(GOResource::ColorSpace, space.GetName(), GError::ColorSpaceMissing);
        const GAObject filters = GetImageEntry(*dict, kNameFilter, kNameF);
        // The stored bytes are in the coding of the first filter. Without a filter, the dictionary
        // can tell their length; otherwise the lexer has to find the end. ASCII85 text may itself
        // contain the letters EI, so the lexer is told of it.
        const GAObject first = filters.IsArray() ? GAArray(filters).Get(0) : filters;
        const auto length = first.IsNull() ? FindInlineImageSize(image, resources_.GetFactory()) : std::nullopt;
        data = lexer_.TakeImageData(length, first == kNameA85 || first == kNameASCII85Decode);
    }
    // Without the end of the data, nothing tells where the operators go on.
    if (!data) {
        // Reject carries operation_.text through, so this must be set first to keep the image and
        // what follows it.
        operation_.text = lexer_.TakeRestFrom(operation_);
        return Reject(GError::BadInlineImage);
    }
    image.data = *data;
    Emit(std::move(image));
}
