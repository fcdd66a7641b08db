/*
 * Decides whether the value of a variable meets a condition: true, false, or nothing when the
 * condition can't be judged. compare strips a negation from the operation, compareTyped chooses
 * the comparison by operation and type, and compare then turns the answer round. Against a
 * readable condition value, a missing number or date gives false, so the negated condition is
 * true. A result of nothing stays nothing under negation.
 */
#include "supportkit/base/typed_text.h"
#include "supportkit/variables/variable_text.h"

#include <QLocale>
#include <QRegularExpression>

#include <algorithm>
#include <cmath>

using namespace Qt::StringLiterals;
using ZECore::ConditionTerm;
using ZECore::VariableType;
using Operation = ZECore::VariableOperation;

namespace {

// The opposite of an operation is asked as the operation itself.
std::pair<Operation, bool> withoutNot(Operation operation)
{
    switch (operation) {
    case Operation::NotEqual:
        return {Operation::Equal, true};
    case Operation::NotContains:
        return {Operation::Contains, true};
    case Operation::NotStartsWith:
        return {Operation::StartsWith, true};
    case Operation::NotMatches:
        return {Operation::Matches, true};
    // The order operations pass through as they are. If GreaterOrEqual were asked as the opposite
    // of Less, a missing number would meet it.
    default:
        return {operation, false};
    }
}

// An invalid date isn't null for QVariant.
bool isMissing(const QVariant &operand)
{
    return operand.isNull() || (operand.typeId() == QMetaType::QDateTime && !operand.toDateTime().isValid());
}

// Both sides are compared composed, since the name of a folder may come decomposed from another system.
std::optional<bool> compareText(const QVariant &operand, const ConditionTerm &term, Operation operation)
{
    // Arguments of the variable, such as case or segment, shape the text before it is compared.
    // compareNumber works on the operand without them.
    const QString text = applyArguments(operand, term.variable.arguments).normalized(QString::NormalizationForm_C);
    const QString wanted = term.value.normalized(QString::NormalizationForm_C);
    switch (operation) {
    case Operation::Equal:
        return text == wanted;
    case Operation::Contains:
        return text.contains(wanted);
    case Operation::StartsWith:
        return text.startsWith(wanted);
    case Operation::Matches: {
        const QRegularExpression pattern(wanted);
        // The pattern may match anywhere: "b" matches "abc", so only anchors make it cover the
        // whole text. An invalid pattern gives nothing instead of false.
        return pattern.isValid() ? std::optional(pattern.match(text).hasMatch()) : std::nullopt;
    }
    default:
        return std::nullopt;
    }
}

// "0.333333333" is 1/3, but order numbers of ten digits that differ by one are two numbers.
bool isSameNumber(double one, double other)
{
    constexpr double closeness = 1e-9;
    constexpr double largestScale = 1000;
    // The tolerance grows with the wanted number between 1 and 1000: 1e-9 for 0.5, 2e-7 for 200,
    // and 1e-6 for everything from 1000 up. 1234567890 and 1234567891 differ by 1 and stay apart.
    return std::abs(one - other) <= closeness * std::clamp(std::abs(other), 1.0, largestScale);
}

// Long numbers are compared by their digits. Carriers print them with and without leading zeros.
QString digitsOf(const QVariant &number)
{
    const QString text = number.toString().trimmed();
    // "00120" becomes "120". A text of zeros becomes empty, so "0" and "000" still agree.
    return text.mid(std::ranges::find_if(text, [](QChar letter) { return letter != u'0'; }) - text.begin());
}

std::optional<bool> compareNumber(const QVariant &operand, const ConditionTerm &term, Operation operation)
{
    const auto wanted = readNumber(term.value);
    if (!wanted)
        return std::nullopt;
    const auto number = operand.isNull() ? std::nullopt : readNumber(operand);
    // The condition's value has been read by now, so only the operand is at fault, and that is an
    // answer: false.
    if (!number)
        return false;
    const bool isEqual = isSameNumber(*number, *wanted);
    switch (operation) {
    case Operation::Equal:
        // Large neighbours can share one double, as 9007199254740992 and 9007199254740993 do.
        // Where hasAllDigits denies the wanted number, the digits must agree too.
        return isEqual && (hasAllDigits(*wanted) || digitsOf(operand) == digitsOf(term.value));
    case Operation::Less:
        // Leaving out close numbers keeps Less and Equal from both being true: 0.333333333 isn't
        // less than 1/3.
        return *number < *wanted && !isEqual;
    case Operation::LessOrEqual:
        return *number < *wanted || isEqual;
    case Operation::Greater:
        return *number > *wanted && !isEqual;
    case Operation::GreaterOrEqual:
        return *number > *wanted || isEqual;
    default:
        return std::nullopt;
    }
}

// What the form doesn't show is the same for all dates that are read in it.
QDateTime readInForm(const QString &text, const QString &form)
{
    const QDateTime read = QLocale::c().toDateTime(text.trimmed(), form);
    // Date and time are taken over into UTC as they were read, so the local time zone and its
    // clock changes have no part in the comparison.
    return QDateTime(read.date(), read.time(), Qt::UTC);
}

std::optional<bool> compareDate(const QVariant &operand, const ConditionTerm &term, Operation operation)
{
    TypedDate wanted = readDate(term.value);
    QDateTime time = readDate(operand).time;
    // Every evening, the time in the form "hh:mm" is later than "17:00".
    const QString form = variableArgument(term.variable, u"Format"_s).value_or(QString());
    // Writing the operand in the form and reading it back drops what the form hides: with "hh:mm",
    // 18:30:45 on any day becomes 18:30 on the same default day as the wanted 17:00. If the
    // condition's value isn't written in the form, the full dates are compared.
    if (const QDateTime inForm = readInForm(term.value, form); inForm.isValid() && !form.isEmpty()) {
        wanted = {inForm, inForm.addMSecs(1)};
        time = readInForm(time.toString(form), form);
    }
    if (!wanted.time.isValid())
        return std::nullopt;
    if (!time.isValid())
        return false;
    switch (operation) {
    case Operation::Equal:
        // The wanted date is a span that includes its start but not its end. Earlier means before
        // the start and Later means from the end on, so exactly one of Earlier, Equal and Later
        // holds.
        return time >= wanted.time && time < wanted.end;
    case Operation::Earlier:
    case Operation::Less:
        return time < wanted.time;
    case Operation::EarlierOrSame:
    case Operation::LessOrEqual:
        return time < wanted.end;
    case Operation::Later:
    case Operation::Greater:
        return time >= wanted.end;
    case Operation::LaterOrSame:
    case Operation::GreaterOrEqual:
        return time >= wanted.time;
    default:
        return std::nullopt;
    }
}

std::optional<bool> compareTyped(const QVariant &operand, const ConditionTerm &term, Operation operation)
{
    // A missing value counts as false.
    if (operation == Operation::True || operation == Operation::False)
        return operand.toBool() == (operation == Operation::True);
    const bool isText = term.valueType == VariableType::Text || term.valueType == VariableType::TextIndexed;
    // A missing value equals an empty text.
    if (!isText && term.value.isEmpty() && operation == Operation::Equal)
        return isMissing(operand);
    const bool isPattern =
        operation == Operation::Matches || operation == Operation::Contains || operation == Operation::StartsWith;
    // Contains, StartsWith and Matches work on the text of any type, so a number can be asked for
    // its first digits.
    if (isText || isPattern)
        return compareText(operand, term, operation);
    return term.valueType == VariableType::Date ? compareDate(operand, term, operation) : compareNumber(operand, term, operation);
}

} // namespace

std::optional<bool> compare(const QVariant &operand, const ConditionTerm &term)
{
    const auto [operation, isOpposite] = withoutNot(term.operation);
    const auto result = compareTyped(operand, term, operation);
    return result && isOpposite ? !*result : result;
}
