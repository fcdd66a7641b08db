#include "pdf/postscript/multiplemaster/charstring_blending.h"

#include "pdf/postscript/charstrings/charstring.h"
#include "pdf/postscript/errors.h"
#include "pdf/postscript/rounding.h"

#include <cmath>

namespace Facet {
namespace {

// Writes a Type 1 charstring. Each coordinate makes up for the rounding of those before it, so errors don't add up.
class CharstringEncoder
{
public:
    void Write(std::span<const double> operands, CharstringOp op)
    {
        // With fewer operands than usual, a subroutine or a caller gives the others, and it is unknown which is which.
        std::string_view axes = AxesOf(op);
        if (axes.size() != operands.size())
            axes = {};
        for (std::size_t index = 0; index < operands.size(); ++index) {
            if (axes.empty()) {
                WriteNumber(operands[index]);
                continue;
            }
            double &error = axes[index] == 'x' ? error_.x : error_.y;
            error += operands[index];
            error -= WriteNumber(error);
        }
        AppendOperator(bytes, op);
    }

    std::string bytes;

private:
    static constexpr int kPrecision = 5;

    static std::string_view AxesOf(CharstringOp op)
    {
        switch (op) {
        case CharstringOp::HMoveTo:
        case CharstringOp::HLineTo:
            return "x";
        case CharstringOp::VMoveTo:
        case CharstringOp::VLineTo:
            return "y";
        case CharstringOp::RMoveTo:
        case CharstringOp::RLineTo:
            return "xy";
        case CharstringOp::RRCurveTo:
            return "xyxyxy";
        case CharstringOp::VHCurveTo:
            return "yxyx";
        case CharstringOp::HVCurveTo:
            return "xxyy";
        default:
            return {};
        }
    }

    // Returns the value that a reader will get.
    double WriteNumber(double value)
    {
        const std::int32_t parts = IFloor(value * kPrecision + 0.5);
        if (parts % kPrecision == 0) {
            AppendType1Integer(bytes, parts / kPrecision);
        } else {
            AppendType1Integer(bytes, parts);
            AppendType1Integer(bytes, kPrecision);
            AppendOperator(bytes, CharstringOp::Div);
        }
        return static_cast<double>(parts) / kPrecision;
    }

    // The true position less the written one.
    GPoint error_;
};

// What the charstrings of one font share while they are rewritten.
class FontBlender
{
public:
    FontBlender(const Type1Font &font, std::span<const double> weights) : font(font), weights(weights) {}

    // Returns the rewritten subroutine, or null when it depends on its caller.
    const std::string *GetBlendedSubr(int number, int depth);

    const Type1Font &font;
    std::span<const double> weights;
    CharstringBudget budget;

private:
    std::map<int, std::optional<std::string>> blendedSubrs_;
};

// Rewrites one glyph or subroutine. The stack holds the operands that are known and not yet written.
class CharstringBlender
{
public:
    enum class Mode { Subr, Glyph, GlyphWithoutCalls };

    CharstringBlender(FontBlender &blender, Mode mode) : blender_(blender), mode_(mode), stack_(blender.weights) {}

    // Returns nothing when a blend needs values that are not known here.
    std::optional<std::string> Rewrite(std::string_view bytes, int depth)
    {
        Run(bytes, depth);
        if (state_ == State::Failed || (mode_ == Mode::Subr && !stack_.results.empty()))
            return {};
        if (state_ == State::Running)
            Emit(mode_ == Mode::Subr ? CharstringOp::Return : CharstringOp::EndChar);
        return std::move(encoder_.bytes);
    }

private:
    enum class State { Running, Ended, Failed };

    void Run(std::string_view bytes, int depth)
    {
        // A step writes up to nine bytes, and the price keeps the output far below the limit on memory.
        static constexpr std::uint64_t kStepsPerToken = 8;
        while (!bytes.empty() && state_ == State::Running) {
            blender_.budget.Spend(kStepsPerToken);
            const auto [op, number] = TakeCharstringToken(bytes, 1);
            const std::size_t known = stack_.GetOperands().size();
            if (op == CharstringOp::Return)
                return;
            if (op == CharstringOp::Number || op == CharstringOp::ShortInt)
                stack_.Push(number, op);
            else if (op == CharstringOp::CallSubr && known >= 1)
                CallSubr(depth);
            else if (op == CharstringOp::Div && known >= 2)
                stack_.Compute(op);
            else if (op == CharstringOp::CallOtherSubr)
                CallOtherSubr();
            else if (op == CharstringOp::Pop)
                TakeResult();
            else
                Emit(op);
        }
    }

    void Emit(CharstringOp op)
    {
        encoder_.Write(stack_.GetOperands(), op);
        stack_.Clear();
        if (op == CharstringOp::EndChar || op == CharstringOp::Seac)
            state_ = State::Ended;
    }

    // The glyph ends at the call of a subroutine that the font does not have.
    void CallSubr(int depth)
    {
        const int number = ITruncate(stack_.At(0));
        const std::vector<std::optional<std::string>> &subrs = blender_.font.subrs;
        if (number < 0 || number >= std::ssize(subrs) || !subrs[number]) {
            stack_.Clear();
            return Emit(CharstringOp::EndChar);
        }
        if (depth == kDeepestSubrCall)
            throw GFException(GFError::InvalidType1Font);
        const bool mayStay = mode_ != Mode::GlyphWithoutCalls || number < kReservedSubrs;
        if (mayStay && blender_.GetBlendedSubr(number, depth + 1)) {
            Emit(CharstringOp::CallSubr);
            return;
        }
        stack_.Pop();
        Run(*subrs[number], depth + 1);
    }

    void CallOtherSubr()
    {
        const std::size_t known = stack_.GetOperands().size();
        const int number = known > 0 ? ITruncate(stack_.At(0)) : kBlendOneValue;
        if (number < kBlendOneValue || number > kRandomValue) {
            stack_.results.clear();
            expectsResults_ = true;
            return Emit(CharstringOp::CallOtherSubr);
        }
        // What a subroutine stores must reach its caller, so it cannot stand alone.
        const bool stores = number == kStoreWeights || number == kStoreValue;
        const std::size_t count = known > 1 ? static_cast<std::uint32_t>(ITruncate(stack_.At(1))) : 0;
        if (known < count + 2 || (stores && mode_ == Mode::Subr)) {
            state_ = State::Failed;
            return;
        }
        stack_.Drop(2);
        expectsResults_ = false;
        if (!stack_.ComputeOtherSubr(number, count))
            state_ = State::Failed;
    }

    void TakeResult()
    {
        if (!stack_.results.empty()) {
            stack_.Push(stack_.results.back());
            stack_.results.pop_back();
        } else if (expectsResults_) {
            Emit(CharstringOp::Pop);
        } else {
            state_ = State::Failed;
        }
    }

    FontBlender &blender_;
    Mode mode_;
    State state_ = State::Running;
    CharstringCalculator stack_;
    CharstringEncoder encoder_;

    // True after a call of an OtherSubr that stays in the charstring, and whose results the reader will pop.
    bool expectsResults_ = false;
};

// A subroutine that calls itself finds no value here, is written out in itself, and so runs into the limit on calls.
const std::string *FontBlender::GetBlendedSubr(int number, int depth)
{
    const auto [entry, isNew] = blendedSubrs_.try_emplace(number);
    if (isNew && font.subrs[number])
        entry->second = CharstringBlender(*this, CharstringBlender::Mode::Subr).Rewrite(*font.subrs[number], depth);
    return entry->second ? &*entry->second : nullptr;
}

// Rewrites subroutines as the rewritten glyphs ask for them. That finds those too which only hint replacement calls.
class BlendedSubrs : public Type1FontReferenceData
{
public:
    explicit BlendedSubrs(FontBlender &blender) : blender_(blender) {}

    // Hints that cannot be blended on their own are dropped.
    CharstringRef GetLocalSubr(int number) const override
    {
        static constexpr char kReturn = static_cast<char>(CharstringOp::Return);
        if (number < 0 || number >= kMostSubrs)
            throw GFException(GFError::UnknownType1Subr, GFDetail::UnknownType1Subr, {std::to_string(number)});
        const std::string *subr = number < std::ssize(blender_.font.subrs) ? blender_.GetBlendedSubr(number, 1) : nullptr;
        return {{GFSubr::Local, number}, subr ? std::string_view(*subr) : std::string_view(&kReturn, 1)};
    }

    // The parts of accented characters are glyphs, and get their own turn.
    CharstringRef GetStandardGlyph(int code) const override { return {{GFSubr::Glyph, code}, {}}; }

private:
    FontBlender &blender_;
};

std::string blendGlyph(FontBlender &blender, const Glyph &glyph)
{
    blender.budget.AllowOneMoreGlyph();
    for (const auto mode : {CharstringBlender::Mode::Glyph, CharstringBlender::Mode::GlyphWithoutCalls})
        if (std::optional<std::string> blended = CharstringBlender(blender, mode).Rewrite(glyph.charstring, 0))
            return std::move(*blended);
    throw GFPostScriptException(PSError::InvalidFont, "could not fully interpolate " + glyph.name);
}

} // namespace

void BlendCharstrings(Type1Font &font, std::span<const double> weights)
{
    FontBlender blender(font, weights);
    const BlendedSubrs blended(blender);
    GFUsage usage;
    for (Glyph &glyph : font.glyphs) {
        glyph.charstring = blendGlyph(blender, glyph);
        usage.AddGlyph(glyph.charstring, blended);
    }

    std::vector<std::optional<std::string>> subrs;
    const auto keep = [&](int number) {
        subrs.resize(std::max<std::size_t>(subrs.size(), number + 1), std::string(1, static_cast<char>(CharstringOp::Return)));
        subrs[number] = blended.GetLocalSubr(number).bytes;
    };
    for (int number = 0; number < std::min<int>(kReservedSubrs, std::ssize(font.subrs)); ++number)
        keep(number);
    for (const GFSubr &used : usage.GetUsed())
        if (used.kind == GFSubr::Local)
            keep(used.number);
    font.subrs = std::move(subrs);
}

} // namespace Facet
