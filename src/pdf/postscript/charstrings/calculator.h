#pragma once

#include "pdf/postscript/charstrings/syntax.h"

#include <array>
#include <optional>
#include <random>
#include <span>
#include <vector>

// The steps that charstrings may take together before they fail with a timeout: GLimits::scriptSteps, and a little more for
// each glyph, so that the largest real fonts still pass whole.
class CharstringBudget
{
public:
    CharstringBudget();

    void AllowOneMoreGlyph() { stepsLeft_ += kStepsPerGlyph; }

    void Spend(std::uint64_t steps)
    {
        if (steps > stepsLeft_)
            ThrowTimeout();
        stepsLeft_ -= steps;
    }

private:
    static constexpr std::uint64_t kStepsPerGlyph = 500;

    [[noreturn]] static void ThrowTimeout();

    std::uint64_t stepsLeft_;
};

// The vectors that the operators store and load reach.
struct CharstringRegistry
{
    enum Item { kWeights, kNormalizedDesign, kUserDesign, kItemCount };
    static constexpr std::size_t kItemSize = 16;

    std::span<double> GetItem(Item item) { return std::span(values).subspan(item * kItemSize, kItemSize); }

    std::array<double, kItemCount * kItemSize> values{};
};

// Throws GFError::BadArgumentCount for the operator with this text.
[[noreturn]] void ThrowBadArgumentCount(const std::string &operatorText);

// The operand stack of a charstring, and all the operators that only compute. Failures are GFException.
class CharstringCalculator
{
public:
    // The weights are those of a Multiple Master instance, or empty. They must outlive the calculator.
    explicit CharstringCalculator(std::span<const double> weights) : weights_(weights) {}

    // The operator is the one that an error names.
    void Push(double value, CharstringOp op = CharstringOp::Number);
    void Need(std::size_t count, CharstringOp op) const;

    // These two rely on Need. Depth 0 is the top.
    double Pop() { return stack_[--size_]; }
    double At(std::size_t depth) const { return stack_[size_ - 1 - depth]; }

    // The bottom of the stack comes first.
    std::span<const double> GetOperands() const { return {stack_.data(), size_}; }
    void Clear() { size_ = 0; }
    void Drop(std::size_t count) { size_ -= count; }

    // Runs an arithmetic, storage or blend operator. Returns false for any other.
    bool Compute(CharstringOp op);

    // Runs one of the OtherSubrs of Multiple Master fonts on that many operands, which must be there.
    // Returns false, and changes nothing, when it cannot.
    bool ComputeOtherSubr(int number, std::size_t count);

    // What OtherSubrs have left for the pop operator. The last one is taken first.
    std::vector<double> results;

    // For store and load, which do nothing without it.
    CharstringRegistry *registry = nullptr;

private:
    static constexpr std::size_t kStackSize = 48;
    static constexpr std::size_t kTransientSize = 32;

    template<std::size_t count>
    std::array<double, count> Take(CharstringOp op);
    bool ComputeValue(CharstringOp op);
    void Roll();
    void Exchange(bool stores);
    void Put(double index, double value);
    std::optional<double> Get(double index) const;
    void BlendInPlace(std::size_t count);
    bool ComputeWithStorage(int number, std::span<const double> arguments);

    std::span<const double> weights_;
    std::array<double, kStackSize> stack_;
    std::size_t size_ = 0;
    std::array<std::optional<double>, kTransientSize> transient_;

    // Its fixed seed makes a glyph use the same subroutines when it is subset and when it is drawn.
    std::minstd_rand random_;
};
