/*
 * Interprets Type 1 and Type 2 charstrings and reports widths, stems and path segments to a
 * visitor. A decoder takes one token after another: numbers go onto the operand stack, operators
 * use them up, and subroutines run recursively on the same stack and pen. An accented character is
 * split into two glyphs, each run by a new decoder at its own origin, while visitor, budget and
 * registry stay shared. Work is paid for from the budget and nesting is limited, so a charstring
 * that calls itself still comes to an end. The same decoder also evaluates programs that just
 * compute numbers.
 */
#include "pdf/postscript/charstrings/charstring.h"

#include "pdf/postscript/charstrings/pen.h"
#include "pdf/postscript/errors.h"
#include "pdf/postscript/rounding.h"

#include <algorithm>

namespace {

// What all parts of one glyph share.
struct GlyphRun
{
    const Type1FontReferenceData &font;
    CharstringVisitor &visitor;
    CharstringBudget &budget;
    CharstringRegistry &registry;
};

// Runs one charstring with its subroutines. Each part of an accented character gets a decoder of its own.
class CharstringDecoder
{
public:
    explicit CharstringDecoder(const GlyphRun &run, GPoint origin = {}, int partDepth = 0)
        : run_(run), stack_(run.font.weightVector), pen_(run.visitor), origin_(origin), sideBearing_(origin),
          partDepth_(partDepth), draws_(run.visitor.Draws()), widthPending_(run.font.charstringType == kType2Charstrings)
    {
        // The registry is shared by the whole run, so a value that one part of a glyph stores can
        // be read by the next, although each part has its own stack.
        stack_.registry = &run.registry;
        pen_.current = origin;
    }

    void RunGlyph(std::string_view bytes)
    {
        // A return outside a subroutine is an error in a glyph. Bytes that simply run out without
        // an endchar are accepted.
        if (RunInstructions(bytes, 0))
            throw GFException(GFError::InvalidType1Font);
        pen_.Close();
    }

    CharstringResult Evaluate(std::string_view bytes)
    {
        std::string_view rest = bytes;
        // Here a return is a valid end, so the result is ignored. The bytes left in rest tell the
        // caller how far the program reached.
        RunInstructions(rest, 0);
        return {{stack_.GetOperands().begin(), stack_.GetOperands().end()}, bytes.size() - rest.size()};
    }

private:
    // Consumes the bytes that it runs. Returns true when it has stopped at a return.
    bool RunInstructions(std::string_view &bytes, int depth)
    {
        // ended_ is tested at every depth, so an endchar inside a subroutine also stops all its
        // callers.
        while (!bytes.empty() && !ended_) {
            run_.budget.Spend(1);
            const CharstringToken token = TakeCharstringToken(bytes, run_.font.charstringType);
            if (token.op == CharstringOp::Number || token.op == CharstringOp::ShortInt)
                stack_.Push(token.number, token.op);
            else if (token.op == CharstringOp::Return)
                return true;
            else if (token.op == CharstringOp::CallSubr || token.op == CharstringOp::CallGSubr)
                CallSubr(token.op, depth);
            else if (RunGlyphOperator(token.op, bytes))
                stack_.Clear();
        }
        return false;
    }

    void CallSubr(CharstringOp op, int depth)
    {
        static constexpr std::uint64_t kStepsPerCall = 10;
        stack_.Need(1, op);
        const int number = ITruncate(stack_.Pop());
        CharstringRef subr = op == CharstringOp::CallSubr ? run_.font.GetLocalSubr(number) : run_.font.GetGlobalSubr(number);
        // Depth 0 is the glyph itself. The limit protects the native stack, since each call
        // recurses; the budget alone would stop a loop too late for that.
        if (depth == kDeepestSubrCall)
            throw GFException(GFError::InvalidType1Font);
        run_.budget.Spend(kStepsPerCall);
        run_.visitor.Use(subr.id);
        // Consumes the local view only. It makes no difference whether the subroutine ends with a
        // return or at its last byte.
        RunInstructions(subr.bytes, depth + 1);
    }

    // Returns true when the operator clears the stack. One that is not known is ignored.
    bool RunGlyphOperator(CharstringOp op, std::string_view &bytes)
    {
        switch (op) {
        case CharstringOp::HStem:
        case CharstringOp::HStemHM:
        case CharstringOp::HStem3:
            DeclareStems(op, GFStemDirection::Horizontal);
            return true;
        case CharstringOp::VStem:
        case CharstringOp::VStemHM:
        case CharstringOp::VStem3:
            DeclareStems(op, GFStemDirection::Vertical);
            return true;
        case CharstringOp::HintMask:
        case CharstringOp::CntrMask:
            // Operands in front of a mask are vertical stems whose operator was left out. They
            // must be counted first, because the mask has one bit for each stem: 9 stems take (9 +
            // 7) / 8 = 2 bytes.
            DeclareStems(op, GFStemDirection::Vertical);
            bytes.remove_prefix(std::min((stemCount_ + 7) / 8, bytes.size()));
            return true;
        case CharstringOp::RMoveTo:
        case CharstringOp::HMoveTo:
        case CharstringOp::VMoveTo:
            Move(op);
            return true;
        case CharstringOp::RLineTo:
        case CharstringOp::HLineTo:
        case CharstringOp::VLineTo:
        case CharstringOp::RRCurveTo:
        case CharstringOp::RCurveLine:
        case CharstringOp::RLineCurve:
        case CharstringOp::VVCurveTo:
        case CharstringOp::HHCurveTo:
        case CharstringOp::VHCurveTo:
        case CharstringOp::HVCurveTo:
        case CharstringOp::HFlex:
        case CharstringOp::Flex:
        case CharstringOp::HFlex1:
        case CharstringOp::Flex1:
            if (draws_)
                pen_.Draw(op, stack_);
            return true;
        case CharstringOp::ClosePath:
            pen_.Close();
            return true;
        case CharstringOp::HSbW:
        case CharstringOp::SbW:
            SetMetrics(op);
            return true;
        case CharstringOp::SetCurrentPoint:
            // The operands are relative to the glyph's origin, just as EmulateOtherSubr returns
            // them after a flex.
            stack_.Need(2, op);
            pen_.SetCurrentPoint({origin_.x + Operand(0), origin_.y + Operand(1)});
            return true;
        case CharstringOp::Seac:
            stack_.Need(5, op);
            // The accent's own side bearing, Operand(0), is subtracted because its metrics
            // operator adds it again. With 20 and 120 as the first operands and a side bearing of
            // 50 here, the accent's origin is at 150.
            RunParts({Operand(1) - Operand(0) + sideBearing_.x, Operand(2) + origin_.y}, Operand(3), Operand(4));
            return false;
        case CharstringOp::EndChar:
            // The stack is left as it is, since Evaluate takes its values from there after the
            // end.
            EndChar();
            return false;
        case CharstringOp::CallOtherSubr:
            CallOtherSubr();
            return false;
        case CharstringOp::Pop:
            TakeResult();
            return false;
        default:
            stack_.Compute(op);
            return false;
        }
    }

    // Counts from the bottom of the stack.
    double Operand(std::size_t index) const { return stack_.GetOperands()[index]; }

    // The first operator of a Type 2 charstring may have the width in front of its operands. Returns the others.
    std::span<const double> TakeWidth(bool hasExtraOperand)
    {
        if (!widthPending_)
            return stack_.GetOperands();
        // Just the first operator that gets here can carry a width; an extra operand later on is
        // an error or is left alone. In an accent or its base the width is skipped but not
        // reported. With a nominal width of 500, an operand of -20 means 480.
        widthPending_ = false;
        if (partDepth_ == 0)
            run_.visitor.Metrics({}, hasExtraOperand ? run_.font.nominalWidth + Operand(0) : run_.font.defaultWidth);
        return stack_.GetOperands().subspan(hasExtraOperand ? 1 : 0);
    }

    void DeclareStems(CharstringOp op, GFStemDirection direction)
    {
        const bool isTriple = op == CharstringOp::HStem3 || op == CharstringOp::VStem3;
        if (op != CharstringOp::HintMask && op != CharstringOp::CntrMask)
            stack_.Need(isTriple ? 6 : 2, op);
        std::span<const double> operands = isTriple ? stack_.GetOperands().first(6) : TakeWidth(stack_.GetOperands().size() % 2);
        if (operands.size() % 2 != 0)
            ThrowBadArgumentCount(GetOperatorText(op));
        // Counted even when nothing is drawn, as the length of later masks depends on it.
        stemCount_ += operands.size() / 2;
        if (!draws_)
            return;

        double base = direction == GFStemDirection::Horizontal ? sideBearing_.y : sideBearing_.x;
        if (isTriple) {
            const GFStem stems[] = {
                {base + operands[0], operands[1]}, {base + operands[2], operands[3]}, {base + operands[4], operands[5]}};
            return run_.visitor.Stems(direction, stems);
        }
        // Each stem starts from the end of the one before. From base 0, the operands 10 20 30 5
        // give a stem at 10 of width 20 and one at 60 of width 5. The triple operators above
        // measure all three from the side bearing instead.
        for (; !operands.empty(); operands = operands.subspan(2)) {
            const GFStem stem{base + operands[0], operands[1]};
            run_.visitor.Stems(direction, {&stem, 1});
            base = stem.position + stem.width;
        }
    }

    void Move(CharstringOp op)
    {
        const std::size_t needed = op == CharstringOp::RMoveTo ? 2 : 1;
        // Comes before the test of draws_, so that a visitor that does not draw still learns the
        // width.
        TakeWidth(stack_.GetOperands().size() == needed + 1);
        if (!draws_)
            return;
        stack_.Need(needed, op);
        // At counts from the top of the stack, so a width at the bottom does not disturb the
        // operands.
        const double dx = op == CharstringOp::VMoveTo ? 0 : stack_.At(needed - 1);
        const double dy = op == CharstringOp::HMoveTo ? 0 : stack_.At(0);
        pen_.MoveTo({pen_.current.x + dx, pen_.current.y + dy});
    }

    void SetMetrics(CharstringOp op)
    {
        if (op == CharstringOp::HSbW && !draws_)
            return;
        stack_.Need(op == CharstringOp::SbW ? 4 : 1, op);
        double width = Operand(0);
        sideBearing_ = origin_;
        if (op == CharstringOp::SbW) {
            sideBearing_ = {origin_.x + Operand(0), origin_.y + Operand(1)};
            // The operands of sbw are the side bearing's x and y, then the width's x and y, of
            // which the last is not used. For hsbw, exactly two operands are side bearing and
            // width; otherwise the first one is the width.
            width = Operand(2);
        } else if (stack_.GetOperands().size() == 2) {
            sideBearing_.x += Operand(0);
            width = Operand(1);
        }
        // The first relative move of the outline starts from the side bearing point.
        pen_.MoveTo(sideBearing_);
        if (partDepth_ == 0)
            run_.visitor.Metrics(sideBearing_, width);
    }

    void EndChar()
    {
        const std::size_t count = stack_.GetOperands().size();
        // The four optional operands describe an accented character, so a count of 1 or 5 means
        // that a width stands in front. Unlike seac, they contain no side bearing, and the accent
        // is placed straight from the origin.
        const std::span<const double> operands = TakeWidth(count == 1 || count == 5);
        if (run_.font.charstringType == kType2Charstrings && operands.size() == 4)
            RunParts({origin_.x + operands[0], origin_.y + operands[1]}, operands[2], operands[3]);
        ended_ = true;
    }

    void RunParts(GPoint accentOrigin, double baseCode, double accentCode)
    {
        static constexpr std::uint64_t kStepsPerPart = 50;
        // A part may itself be an accented character, even the same one again, and this ends such
        // a chain.
        if (partDepth_ == kDeepestSubrCall)
            throw GFException(GFError::InvalidType1Font);
        pen_.Close();
        for (const auto &[code, origin] : {std::pair(baseCode, origin_), std::pair(accentCode, accentOrigin)}) {
            const CharstringRef part = run_.font.GetStandardGlyph(ITruncate(code));
            run_.budget.Spend(kStepsPerPart);
            run_.visitor.Use(part.id);
            // The stems of one part must not act on the outline of the next.
            run_.visitor.ResetHints();
            CharstringDecoder(run_, origin, partDepth_ + 1).RunGlyph(part.bytes);
        }
        ended_ = true;
    }

    void CallOtherSubr()
    {
        stack_.Need(2, CharstringOp::CallOtherSubr);
        const int number = ITruncate(stack_.Pop());
        // A negative count turns into a huge one, -1 into 4294967295, which the stack cannot hold.
        const std::size_t count = static_cast<std::uint32_t>(ITruncate(stack_.Pop()));
        stack_.Need(count, CharstringOp::CallOtherSubr);
        if (EmulateOtherSubr(number, count))
            stack_.Drop(count);
        else if (!stack_.ComputeOtherSubr(number, count))
            throw GFPostScriptException(PSError::InvalidFont, "CALLOTHERSUBR not supported");
        run_.visitor.Use({GFSubr::Other, number});
    }

    // Returns false for a number or count that it does not handle, which leaves the operands for
    // ComputeOtherSubr. Handled ones are dropped by the caller, so they can still be read here.
    bool EmulateOtherSubr(int number, std::size_t count)
    {
        if (number == kBeginFlex && count == 0) {
            pen_.BeginFlex();
        } else if (number == kAddFlexPoint && count == 0) {
            pen_.AddFlexPoint();
        } else if (number == kEndFlex && count == 3) {
            // The flex height lies below the two coordinates of the end point. The results are set
            // even without drawing, because the charstring pops them in either case.
            if (draws_)
                pen_.EndFlex(stack_.At(2));
            // The font passes the end point for its setcurrentpoint, but the point that was really reached is more exact.
            stack_.results = {pen_.current.y - origin_.y, pen_.current.x - origin_.x};
        } else if (number == kReplaceHints && count == 1) {
            run_.visitor.ResetHints();
            // The operand is the number of the subroutine with the new hints. The charstring pops
            // it back and calls it.
            stack_.results = {stack_.At(0)};
        } else {
            return number == kCounterHints || number == kCounterHintsContinued;
        }
        return true;
    }

    void TakeResult()
    {
        if (stack_.results.empty())
            throw GFPostScriptException(PSError::InvalidFont, "POP in type1font not supported");
        // Results come off the back. After a flex, y was stored before x, so two pops put x below
        // y, the order in which setcurrentpoint reads them.
        stack_.Push(stack_.results.back(), CharstringOp::Pop);
        stack_.results.pop_back();
    }

    const GlyphRun &run_;
    CharstringCalculator stack_;
    CharstringPen pen_;
    GPoint origin_;
    // In the same coordinates as origin_, which it includes. Stems are measured from here.
    GPoint sideBearing_;
    int partDepth_;
    std::size_t stemCount_ = 0;
    bool draws_;
    bool widthPending_;
    bool ended_ = false;
};

struct OutlineCollector : CharstringVisitor
{
    void Segment(const GPathSegment &segment) override { AppendSegment(outline.path, segment); }
    void Metrics(GPoint, double width) override { outline.width = width; }

    GFOutline outline;
};

} // namespace

// Draws a flex as two ordinary curves that meet in points[4], for visitors that do not treat it in
// a special way. The first two points belong to neither curve.
void CharstringVisitor::Flex(const GFFlexPoints &points, double)
{
    Segment({GPathSegment::CurveTo, {points[2], points[3], points[4]}});
    Segment({GPathSegment::CurveTo, {points[5], points[6], points[7]}});
}

void RunCharstring(std::string_view bytes, const Type1FontReferenceData &font, CharstringVisitor &visitor,
                   CharstringBudget &budget)
{
    CharstringRegistry registry;
    // The weights open the registry, and a longer vector is cut to the space there. The registry
    // is new for each glyph, so no stored value reaches the next one.
    std::copy_n(font.weightVector.begin(), std::min(font.weightVector.size(), CharstringRegistry::kItemSize),
                registry.values.begin());
    budget.AllowOneMoreGlyph();
    // The decoder keeps a reference to this temporary GlyphRun, which lives until the end of the
    // statement. A decoder stored in a variable would outlive it.
    CharstringDecoder({font, visitor, budget, registry}).RunGlyph(bytes);
}

CharstringResult EvaluateCharstring(std::string_view bytes, int charstringType, CharstringRegistry &registry,
                                    CharstringBudget &budget, std::vector<double> weights)
{
    static constexpr std::uint64_t kStepsPerProgram = 50;
    Type1FontReferenceData noFont;
    noFont.charstringType = charstringType;
    noFont.weightVector = std::move(weights);
    CharstringVisitor ignored;
    // A fixed price, so that a great number of tiny programs is not almost free.
    budget.Spend(kStepsPerProgram);
    return CharstringDecoder({noFont, ignored, budget, registry}).Evaluate(bytes);
}

void AppendSegment(GPathData &path, const GPathSegment &segment)
{
    static constexpr std::size_t kMostSegments = 500'000;
    // Checked before adding, so a path may reach 500,000 segments and the next one throws.
    if (path.size() == kMostSegments)
        throw GFPostScriptException(PSError::LimitCheck, "char string");
    path.push_back(segment);
}

GFOutline GetOutline(std::string_view bytes, const Type1FontReferenceData &font)
{
    OutlineCollector collector;
    // Stands if the charstring ends without reporting a width, for example when it is empty.
    collector.outline.width = font.defaultWidth;
    CharstringBudget budget;
    RunCharstring(bytes, font, collector, budget);
    return std::move(collector.outline);
}

// The price of a new entry keeps the set small enough for the limit on memory.
void GFUsage::Use(const GFSubr &subr)
{
    static constexpr std::uint64_t kStepsPerEntry = 100;
    // Just a new entry costs steps; using the same subroutine again is free here.
    if (used_.insert(subr).second)
        budget_.Spend(kStepsPerEntry);
}
