/*
 * Carries out what charstrings compute on their operand stack: arithmetic, reordering, the
 * transient array, the registry and the blending of Multiple Master values. Compute handles the
 * operators that move, store or blend and hands the others to ComputeValue, whose false means that
 * the operator is not one of these. ComputeOtherSubr does similar work under the numbers of
 * OtherSubrs, but leaves its values in `results` instead of on the stack. New values reach the
 * stack through Push, so its size and the range of numbers are checked in one place.
 */
#include "pdf/postscript/charstrings/calculator.h"

#include "foundation/errors/limits.h"
#include "pdf/postscript/errors.h"
#include "pdf/postscript/rounding.h"

#include <algorithm>
#include <cmath>
#include <functional>

// The limit is copied here once. Glyphs that are allowed later add to this copy.
CharstringBudget::CharstringBudget() : stepsLeft_(GLimits::Get().scriptSteps) {}

void CharstringBudget::ThrowTimeout()
{
    throw GFPostScriptException(PSError::Timeout, "char string");
}

void ThrowBadArgumentCount(const std::string &operatorText)
{
    throw GFException(GFError::BadArgumentCount, GFDetail::BadArgumentCount, {operatorText});
}

// No later step has to cope with infinity or NaN, because a result that no font could mean ends the run here.
void CharstringCalculator::Push(double value, CharstringOp op)
{
    if (size_ == kStackSize)
        throw GFException(GFError::StackOverflow, GFDetail::StackOverflow, {GetOperatorText(op)});
    // The comparison is negated because NaN compares false with everything: asking whether the
    // value is greater than the maximum would let NaN through.
    if (!(std::abs(value) <= std::numeric_limits<float>::max()))
        throw GFException(GFError::NumberOutOfRange);
    stack_[size_++] = value;
}

void CharstringCalculator::Need(std::size_t count, CharstringOp op) const
{
    if (size_ < count)
        throw GFException(GFError::StackUnderflow, GFDetail::StackUnderflow, {GetOperatorText(op)});
}

// Returns the operands in the order in which they were pushed: `10 4 sub` gives {10, 4}. Need
// comes first, so a stack that is too short is left as it was.
template<std::size_t count>
std::array<double, count> CharstringCalculator::Take(CharstringOp op)
{
    Need(count, op);
    size_ -= count;
    std::array<double, count> operands;
    std::copy_n(stack_.begin() + size_, count, operands.begin());
    return operands;
}

bool CharstringCalculator::Compute(CharstringOp op)
{
    switch (op) {
    case CharstringOp::Drop:
        Take<1>(op);
        return true;
    case CharstringOp::Exch:
        Need(2, op);
        std::swap(stack_[size_ - 1], stack_[size_ - 2]);
        return true;
    case CharstringOp::Roll:
        Roll();
        return true;
    case CharstringOp::Put: {
        const auto [value, index] = Take<2>(op);
        Put(index, value);
        return true;
    }
    case CharstringOp::Store:
    case CharstringOp::Load:
        Exchange(op == CharstringOp::Store);
        return true;
    case CharstringOp::Blend: {
        Need(2, op);
        if (weights_.empty())
            throw GFException(GFError::IllegalBlend);
        const std::int64_t count = ITruncate(Pop());
        // Each master brings `count` values, so with 2 masters a count of 3 needs 6 operands below
        // it. BlendInPlace relies on this check and on the weights not being empty.
        if (count < 0 || count * weights_.size() > size_)
            ThrowBadArgumentCount("blend\n");
        BlendInPlace(count);
        return true;
    }
    default:
        return ComputeValue(op);
    }
}

// Dividing by zero gives 0. Infinity or NaN would make Push end the run.
static double quotient(double dividend, double divisor)
{
    return divisor == 0 ? 0 : dividend / divisor;
}

// The operators that leave one new value.
bool CharstringCalculator::ComputeValue(CharstringOp op)
{
    static constexpr unsigned kRandomSteps = 32767;
    // The operands are taken before the result is pushed, so these operators also work on a full
    // stack.
    const auto unary = [&](auto function) { Push(function(Take<1>(op)[0]), op); };
    const auto binary = [&](auto function) { Push(std::apply(function, Take<2>(op)), op); };
    switch (op) {
    case CharstringOp::And:
        binary(std::logical_and());
        break;
    case CharstringOp::Or:
        binary(std::logical_or());
        break;
    case CharstringOp::Not:
        unary(std::logical_not());
        break;
    case CharstringOp::Abs:
        unary([](double value) { return std::abs(value); });
        break;
    case CharstringOp::Add:
        binary(std::plus());
        break;
    case CharstringOp::Sub:
        binary(std::minus());
        break;
    case CharstringOp::Mul:
        binary(std::multiplies());
        break;
    case CharstringOp::Div:
        binary(quotient);
        break;
    case CharstringOp::Neg:
        unary(std::negate());
        break;
    case CharstringOp::Eq:
        binary(std::equal_to());
        break;
    case CharstringOp::Sqrt:
        // A negative operand counts as 0, since its root would be NaN, which Push rejects.
        unary([](double value) { return std::sqrt(std::max(value, 0.0)); });
        break;
    case CharstringOp::Get:
        // An index outside the array and an element that was never set both read as 0.
        unary([this](double index) { return Get(index).value_or(0); });
        break;
    case CharstringOp::IfElse: {
        const auto [first, second, left, right] = Take<4>(op);
        // `5 7 1 2 ifelse` leaves 5, because 1 <= 2.
        Push(left <= right ? first : second, op);
        break;
    }
    case CharstringOp::Random:
        // The remainder is 0 to 32766, so the result is above 0 and at most 1.
        Push((random_() % kRandomSteps + 1.0) / kRandomSteps, op);
        break;
    case CharstringOp::Dup:
        Need(1, op);
        Push(At(0), op);
        break;
    case CharstringOp::Index:
        // The index itself is already off the stack here, so depth 0 is the entry that lay below
        // it. A negative index also copies that entry.
        unary([&](double index) {
            const std::size_t depth = std::max(ITruncate(index), 0);
            Need(depth + 1, op);
            return At(depth);
        });
        break;
    default:
        return false;
    }
    return true;
}

// A positive shift moves the entries toward the top.
void CharstringCalculator::Roll()
{
    const auto [countOperand, shift] = Take<2>(CharstringOp::Roll);
    const int count = ITruncate(countOperand);
    if (count < 1)
        return;
    Need(count, CharstringOp::Roll);
    const auto end = stack_.begin() + size_;
    // The remainder may be negative, so `count` is added before the second one. With the entries a
    // b c, a shift of 1 gives c a b, and a shift of -1 becomes 2 and gives b c a.
    std::rotate(end - count, end - (ITruncate(shift) % count + count) % count, end);
}

// Copies between the transient array and the registry, and skips what lies outside either.
void CharstringCalculator::Exchange(bool stores)
{
    if (stores)
        Need(4, CharstringOp::Store);
    else
        Need(3, CharstringOp::Load);
    // The operands come off in reverse: count, first transient index, for store also an offset
    // within the item, and last the item. They are popped even without a registry, so that the
    // stack ends up the same.
    const std::int64_t count = ITruncate(Pop());
    const std::int64_t first = ITruncate(Pop());
    const std::int64_t offset = stores ? ITruncate(Pop()) : 0;
    const std::int64_t start = ITruncate(Pop()) * std::int64_t{CharstringRegistry::kItemSize} + offset;
    if (!registry)
        return;
    for (std::int64_t index = std::max<std::int64_t>(first, 0); index < std::min(first + count, std::ssize(transient_));
         ++index) {
        // With item 1, offset 2, first 5 and count 3, store copies the elements 5 to 7 to the
        // places 18 to 20. When `first` is negative, the loop starts at 0 but the places still
        // count from `first`.
        const std::int64_t place = start + index - first;
        if (place < 0 || place >= std::ssize(registry->values))
            continue;
        if (stores)
            registry->values[place] = transient_[index].value_or(0);
        else
            transient_[index] = registry->values[place];
    }
}

void CharstringCalculator::Put(double index, double value)
{
    // Too high an index is an error, while a negative one is ignored. Get returns nothing for
    // both.
    if (index >= kTransientSize)
        throw GFException(GFError::InvalidType1Font);
    if (ITruncate(index) >= 0)
        transient_[ITruncate(index)] = value;
}

std::optional<double> CharstringCalculator::Get(double index) const
{
    if (ITruncate(index) < 0 || index >= kTransientSize)
        return {};
    return transient_[ITruncate(index)];
}

// The stack ends in the values of the first master, followed for each value by its differences for the other masters.
void CharstringCalculator::BlendInPlace(std::size_t count)
{
    const std::size_t first = size_ - count * weights_.size();
    std::size_t difference = first + count;
    // The results overwrite the first master's values. Each slot is read before Push fills it
    // again, and the differences lie above all of them, so none is lost before its use. With the
    // weights 0.4 and 0.6, the stack 10 20 5 10 becomes 13 26: 10 + 0.6 * 5 and 20 + 0.6 * 10.
    size_ = first;
    for (std::size_t index = first; index < first + count; ++index) {
        double value = stack_[index];
        for (const double weight : weights_.subspan(1))
            value += weight * stack_[difference++];
        Push(value);
    }
}

bool CharstringCalculator::ComputeOtherSubr(int number, std::size_t count)
{
    if (weights_.empty() || number < kBlendOneValue)
        return false;
    if (number > kBlendSixValues) {
        // The arguments are a view of the stack itself, so they are dropped only after the work is
        // done.
        if (!ComputeWithStorage(number, GetOperands().last(count)))
            return false;
        Drop(count);
        return true;
    }
    // The numbers from kBlendOneValue on stand for 1, 2, 3 and so on values, except that
    // kBlendSixValues stands for 6.
    const std::size_t valueCount = number == kBlendSixValues ? 6 : number - kBlendOneValue + 1;
    if (count != valueCount * weights_.size())
        return false;
    BlendInPlace(valueCount);
    // Popping reverses the values: 13 26 is stored as {26, 13}. As the last result is taken first,
    // the pop operators bring back 13 and then 26, the original order.
    results.clear();
    while (results.size() < valueCount)
        results.push_back(Pop());
    return true;
}

bool CharstringCalculator::ComputeWithStorage(int number, std::span<const double> arguments)
{
    const auto is = [&](OtherSubr wanted, std::size_t count) { return number == wanted && arguments.size() == count; };
    if (is(kStoreWeights, 1)) {
        for (std::size_t master = 0; master < weights_.size(); ++master)
            Put(arguments[0] + static_cast<double>(master), weights_[master]);
    } else if (is(kAddValues, 2)) {
        results = {arguments[0] + arguments[1]};
    } else if (is(kSubtractValues, 2)) {
        results = {arguments[0] - arguments[1]};
    } else if (is(kMultiplyValues, 2)) {
        results = {arguments[0] * arguments[1]};
    } else if (is(kDivideValues, 2)) {
        results = {quotient(arguments[0], arguments[1])};
    } else if (is(kStoreValue, 2)) {
        Put(arguments[1], arguments[0]);
    } else if (is(kLoadValue, 1) && Get(arguments[0])) {
        // Unlike the get operator, this refuses an element that was never set instead of reading
        // it as 0.
        results = {*Get(arguments[0])};
    } else if (is(kChooseValue, 4)) {
        results = {arguments[2] <= arguments[3] ? arguments[0] : arguments[1]};
    } else if (is(kRandomValue, 0)) {
        ComputeValue(CharstringOp::Random);
        results = {Pop()};
    } else {
        return false;
    }
    return true;
}
