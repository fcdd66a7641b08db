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

// Branches. Under On Error Resume Next, the statement after a head that fails is the first one of the body that follows it.

static bool isTrue(Evaluator &evaluator, const Expression &condition)
{
    const Value value = plainValue(condition.evaluate(evaluator));
    return !value.is<Null>() && toBool(value);
}

Flow IfStatement::execute(Evaluator &evaluator) const
{
    for (const Branch &branch : branches) {
        bool isChosen = false;
        if (!evaluator.succeeds(branch.place, [&] { isChosen = isTrue(evaluator, *branch.condition); }) || isChosen)
            return evaluator.run(branch.body);
    }
    return evaluator.run(otherwise);
}

bool SelectStatement::Case::contains(Evaluator &evaluator, const Value &wanted) const
{
    return std::ranges::any_of(values, [&](const ExpressionPtr &candidate) {
        const Value equal = operate(Operator::Equal, wanted, candidate->evaluate(evaluator));
        return equal.is<bool>() && equal.as<bool>();
    });
}

Flow SelectStatement::execute(Evaluator &evaluator) const
{
    Value wanted;
    bool isChosen = !evaluator.succeeds(place, [&] { wanted = value->evaluate(evaluator); });
    for (const Case &choice : cases)
        if (isChosen || !evaluator.succeeds(choice.place, [&] { isChosen = choice.contains(evaluator, wanted); }) || isChosen)
            return evaluator.run(choice.body);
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

// For whose head has failed under On Error Resume Next: the body runs, and its Next fails in turn.
static Flow runUninitialized(Evaluator &evaluator, const Block &body)
{
    if (const auto end = turn(evaluator, body, Flow::ExitFor))
        return *end;
    fail(Error::LoopNotInitialized);
}

Flow ForStatement::execute(Evaluator &evaluator) const
{
    const auto numberOf = [&evaluator](const ExpressionPtr &expression) {
        const Value value = plainValue(expression->evaluate(evaluator));
        return value.is<Date>() ? value : numberAs(arithmeticType(value), toNumber(value));
    };
    Cell counter;
    double last = 0;
    Value width;
    const bool isInitialized = evaluator.succeeds(place, [&] {
        counter = evaluator.variableForWriting(variable);
        const Value first = numberOf(from);
        last = toNumber(numberOf(to));
        width = numberOf(step);
        *counter = first;
    });
    if (!isInitialized)
        return runUninitialized(evaluator, body);
    const double direction = toNumber(width) >= 0 ? 1 : -1;
    for (; (last - toNumber(*counter)) * direction >= 0; *counter = operate(Operator::Plus, *counter, width))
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
        else
            length(); // An object that is no list fails here, and not only at Next.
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
    std::optional<Sequence> sequence;
    Cell current;
    const bool isInitialized = evaluator.succeeds(place, [&] {
        sequence.emplace(list->evaluate(evaluator));
        current = evaluator.variableForWriting(variable);
    });
    if (!isInitialized)
        return runUninitialized(evaluator, body);
    for (int i = 0; i < sequence->length(); ++i) {
        *current = storable(sequence->at(i));
        if (const auto end = turn(evaluator, body, Flow::ExitFor))
            return *end;
    }
    *current = {};
    return Flow::Next;
}

bool LoopStatement::Condition::endsLoop(Evaluator &evaluator) const
{
    return value && isTrue(evaluator, *value) == until;
}

// A first condition that fails under On Error Resume Next leads into the body, each time anew; a last one leads out of the loop.
Flow LoopStatement::execute(Evaluator &evaluator) const
{
    for (;;) {
        bool isOver = false;
        evaluator.succeeds(before.place, [&] { isOver = before.endsLoop(evaluator); });
        if (isOver)
            return Flow::Next;
        if (const auto end = turn(evaluator, body, exit))
            return *end;
        if (!evaluator.succeeds(after.place, [&] { isOver = after.endsLoop(evaluator); }) || isOver)
            return Flow::Next;
    }
}

// Others

Flow WithStatement::execute(Evaluator &evaluator) const
{
    // After an expression that fails under On Error Resume Next, each ".name" in the body fails as well.
    Value value = Null{};
    evaluator.succeeds(place, [&] {
        const Value result = object->evaluate(evaluator);
        if (!result.isObject())
            fail(Error::ObjectRequired);
        value = result;
    });
    const QScopedValueRollback withObject(evaluator.withObject(), value);
    return evaluator.run(body);
}

Flow OnErrorStatement::execute(Evaluator &evaluator) const
{
    evaluator.resumeAfterErrors(resumeNext);
    return Flow::Next;
}

} // namespace vbs
