#include "vbscript/statements.h"

#include "vbscript/evaluator.h"

#include <QScopeGuard>

#include <limits>

namespace vbs {

Flow Assignment::execute(Evaluator &evaluator) const
{
    Value result = value->evaluate(evaluator);
    if (!isSet)
        result = plainValue(result);
    else if (!result.is<platform::DispatchPtr>())
        fail(424);
    target->assign(evaluator, {}, std::move(result));
    return Flow::Next;
}

Flow CallStatement::execute(Evaluator &evaluator) const
{
    if (isComplete)
        callee->evaluate(evaluator);
    else
        callee->apply(evaluator, arguments);
    return Flow::Next;
}

Flow ConstStatement::execute(Evaluator &evaluator) const
{
    evaluator.declareConstant(name, value->evaluate(evaluator));
    return Flow::Next;
}

// Arrays

Flow ArrayStatement::execute(Evaluator &evaluator) const
{
    std::vector<int> sizes = evaluator.indexes(bounds);
    for (int &size : sizes)
        size = size == std::numeric_limits<int>::max() ? -1 : size + 1;
    const Cell variable = evaluator.variableForWriting(name);
    if (!preserve || !variable->is<Array>() || variable->as<Array>()->sizes.empty()) {
        *variable = ArrayData::make(std::move(sizes));
        return Flow::Next;
    }
    if (variable->as<Array>().use_count() > 1) // a loop may still walk it
        *variable = storable(*variable);
    variable->as<Array>()->resize(std::move(sizes));
    return Flow::Next;
}

Flow EraseStatement::execute(Evaluator &evaluator) const
{
    const Cell variable = array->place(evaluator);
    if (!variable || !variable->is<Array>())
        fail(13);
    *variable = ArrayData::make({});
    return Flow::Next;
}

// Branches

Flow IfStatement::execute(Evaluator &evaluator) const
{
    for (const Branch &branch : branches)
        if (evaluator.condition(*branch.condition))
            return evaluator.run(branch.body);
    return evaluator.run(otherwise);
}

Flow SelectStatement::execute(Evaluator &evaluator) const
{
    const Value wanted = value->evaluate(evaluator);
    for (const Case &choice : cases)
        for (const ExpressionPtr &candidate : choice.values) {
            const Value equal = operate(Operator::Equal, wanted, candidate->evaluate(evaluator));
            if (equal.is<bool>() && equal.as<bool>())
                return evaluator.run(choice.body);
        }
    return evaluator.run(otherwise);
}

// Loops

// Runs the body once. Empty: the loop goes on; otherwise what the loop itself ends with.
static std::optional<Flow> turn(Evaluator &evaluator, const Block &body, Flow exit)
{
    evaluator.checkStop();
    const Flow flow = evaluator.run(body);
    if (flow == Flow::Next)
        return std::nullopt;
    return flow == exit ? Flow::Next : flow;
}

Flow ForStatement::execute(Evaluator &evaluator) const
{
    const Cell counter = evaluator.variableForWriting(variable);
    const double first = toNumber(from->evaluate(evaluator)), last = toNumber(to->evaluate(evaluator));
    const double width = toNumber(step->evaluate(evaluator));
    *counter = wholeOr(first);
    while (width >= 0 ? toNumber(*counter) <= last : toNumber(*counter) >= last) {
        if (const auto end = turn(evaluator, body, Flow::ExitFor))
            return *end;
        *counter = wholeOr(toNumber(*counter) + width);
    }
    return Flow::Next;
}

// What For Each walks: the elements of an array as they are when their turn comes, or an object with `length` and `at`.
class Sequence
{
public:
    explicit Sequence(Value list) : m_list(std::move(list))
    {
        if (!m_list.is<Array>() && !m_list.is<platform::DispatchPtr>())
            fail(13);
    }
    int length() const { return m_list.is<Array>() ? int(m_list.as<Array>()->items.size()) : toInteger(ask("length", {})); }
    Value at(int index) const { return m_list.is<Array>() ? m_list.as<Array>()->items[size_t(index)] : ask("at", {index}); }

private:
    Value ask(const QString &member, const QVariantList &arguments) const
    {
        return invoke(m_list.as<platform::DispatchPtr>(), member, platform::Dispatch::Call, arguments);
    }
    const Value m_list;
};

Flow ForEachStatement::execute(Evaluator &evaluator) const
{
    const Sequence sequence(list->evaluate(evaluator));
    const Cell current = evaluator.variableForWriting(variable);
    for (int i = 0; i < sequence.length(); ++i) {
        *current = storable(sequence.at(i));
        if (const auto end = turn(evaluator, body, Flow::ExitFor))
            return *end;
    }
    return Flow::Next;
}

bool LoopStatement::Condition::endsLoop(Evaluator &evaluator) const
{
    if (!value)
        return false;
    const Value result = plainValue(value->evaluate(evaluator));
    return (!result.is<Null>() && toBool(result)) == until;
}

Flow LoopStatement::execute(Evaluator &evaluator) const
{
    while (!before.endsLoop(evaluator)) {
        if (const auto end = turn(evaluator, body, Flow::ExitDo))
            return *end;
        if (after.endsLoop(evaluator))
            break;
    }
    return Flow::Next;
}

// Others

Flow WithStatement::execute(Evaluator &evaluator) const
{
    const Value value = object->evaluate(evaluator);
    if (!value.is<platform::DispatchPtr>())
        fail(424);
    const platform::DispatchPtr outer = evaluator.currentObject();
    const auto restore = qScopeGuard([&] { evaluator.setCurrentObject(outer); });
    evaluator.setCurrentObject(value.as<platform::DispatchPtr>());
    return evaluator.run(body);
}

Flow OnErrorStatement::execute(Evaluator &evaluator) const
{
    evaluator.resumeAfterErrors(resumeNext);
    return Flow::Next;
}

} // namespace vbs
