#include "vbscript/statements.h"

#include "vbscript/evaluator.h"
#include "vbscript/stop_scope.h"

#include <QScopedValueRollback>

#include <limits>

using namespace Qt::StringLiterals;

namespace vbs {

Flow Assignment::execute(Evaluator &evaluator) const
{
    Value result = value->evaluate(evaluator);
    if (how == Use::Let)
        result = plainValue(std::move(result));
    else if (!result.isObject())
        fail(Error::ObjectRequired);
    target->assign(evaluator, {}, how, std::move(result));
    return Flow::Next;
}

static bool isPlainText(const Value &value)
{
    return value.is<QString>() && value.subtype == Subtype::Plain;
}

// Does nothing, and returns false, unless the place holds the very text `head`.
static bool appendInPlace(const Cell &place, Value &head, const QString &tail)
{
    if (!place || !isPlainText(*place))
        return false;
    QString &text = std::get<QString>(*place);
    if (!text.isSharedWith(head.as<QString>()))
        return false;
    requireTextLength(qint64(text.size()) + tail.size());
    head = {};
    text += tail;
    return true;
}

Flow AppendStatement::execute(Evaluator &evaluator) const
{
    Value head = value->first->evaluate(evaluator);
    const Operator sign = value->rest.front().first;
    Value tail = value->rest.front().second->evaluate(evaluator);
    for (size_t i = 1; i < value->rest.size(); ++i)
        tail = operate(Operator::Join, tail, value->rest[i].second->evaluate(evaluator));
    if (sign == Operator::Join && (tail.is<qint32>() || tail.is<double>()))
        tail = toText(tail);
    if (!isPlainText(head) || !isPlainText(tail) || !appendInPlace(target->storage(evaluator), head, tail.as<QString>()))
        target->assign(evaluator, {}, Use::Let, operate(sign, head, tail));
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
    std::vector<int> sizes;
    for (const ExpressionPtr &bound : bounds)
        sizes.push_back(qMin(toInteger(bound->evaluate(evaluator)), std::numeric_limits<int>::max() - 1) + 1);
    if (!evaluator.findVariable(name))
        evaluator.declareVariable(name);
    const Cell variable = evaluator.variableForWriting(name);
    const ArrayData *const old = variable->is<Array>() ? variable->as<Array>().get() : nullptr;
    if (old && old->isFixed && kind != Kind::Fixed)
        fail(Error::FixedArray);
    if (kind != Kind::Preserving || !old || old->sizes.empty() || sizes.empty()) {
        const Array array = ArrayData::make(std::move(sizes));
        array->isFixed = kind == Kind::Fixed;
        *variable = array;
        return Flow::Next;
    }
    // A loop may still be walking the array, or a parameter may refer to one of its elements.
    if (variable->as<Array>().use_count() > 1)
        *variable = storable(*variable);
    variable->as<Array>()->resize(std::move(sizes));
    return Flow::Next;
}

Flow EraseStatement::execute(Evaluator &evaluator) const
{
    const Cell variable = array->reference(evaluator);
    if (!variable->is<Array>())
        fail(Error::TypeMismatch);
    if (variable->as<Array>()->isFixed)
        std::ranges::fill(variable->as<Array>()->items, Value());
    else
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

// Runs the body once. Returns how execution goes on after the loop, or nothing when the loop itself goes on.
static std::optional<Flow> turn(Evaluator &evaluator, const Block &body, Flow exit)
{
    stopIfRequested();
    const Flow flow = evaluator.run(body);
    if (flow == Flow::Next)
        return std::nullopt;
    return flow == exit ? Flow::Next : flow;
}

Flow ForStatement::execute(Evaluator &evaluator) const
{
    const Cell counter = evaluator.variableForWriting(variable);
    const auto numberOf = [&evaluator](const ExpressionPtr &expression) {
        const Value value = plainValue(expression->evaluate(evaluator));
        return value.is<Date>() ? value : numberAs(arithmeticType(value), toNumber(value));
    };
    const Value first = numberOf(from);
    const double last = toNumber(numberOf(to));
    const Value width = numberOf(step);
    const double direction = toNumber(width) >= 0 ? 1 : -1;
    for (*counter = first; (last - toNumber(*counter)) * direction >= 0; *counter = operate(Operator::Plus, *counter, width))
        if (const auto end = turn(evaluator, body, Flow::ExitFor))
            return *end;
    return Flow::Next;
}

namespace {

// What For Each walks: the elements of an array as they are when their turn comes, the items of one of the language's
// collections, or an object of the host that has `length` and `at`.
class Sequence
{
public:
    explicit Sequence(Value list) : m_list(std::move(list))
    {
        if (m_list.is<Array>())
            return;
        if (!m_list.isObject() || !m_list.as<platform::DispatchPtr>())
            fail(Error::NotACollection);
        if (const auto *own = dynamic_cast<const Object *>(m_list.as<platform::DispatchPtr>().get()))
            m_list = ArrayData::fromValues(own->items());
    }

    int length() const { return m_list.is<Array>() ? int(m_list.as<Array>()->items.size()) : toInteger(ask(u"length"_s, {})); }
    Value at(int index) const
    {
        return m_list.is<Array>() ? m_list.as<Array>()->items[size_t(index)] : ask(u"at"_s, {temporary(index)});
    }

private:
    Value ask(const QString &member, const Cells &arguments) const
    {
        return useMember(m_list.as<platform::DispatchPtr>(), member, Use::Get, arguments);
    }

    Value m_list;
};

} // namespace

Flow ForEachStatement::execute(Evaluator &evaluator) const
{
    const Sequence sequence(list->evaluate(evaluator));
    const Cell current = evaluator.variableForWriting(variable);
    for (int i = 0; i < sequence.length(); ++i) {
        *current = storable(sequence.at(i));
        if (const auto end = turn(evaluator, body, Flow::ExitFor))
            return *end;
    }
    *current = {};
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
        if (const auto end = turn(evaluator, body, exit))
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
        fail(Error::ObjectRequired);
    const QScopedValueRollback withObject(evaluator.withObject(), value);
    return evaluator.run(body);
}

Flow OnErrorStatement::execute(Evaluator &evaluator) const
{
    evaluator.resumeAfterErrors(resumeNext);
    return Flow::Next;
}

} // namespace vbs
