/*
 * Evaluates the expression tree with the help of an Evaluator, which supplies variables,
 * procedures, classes and the With object. A node can be asked for its value (evaluate), for a
 * cell to pass to a procedure (reference) or for existing storage (storage), which may be an empty
 * cell. Application passes its arguments on to its target through apply, applyForReference or
 * assign, and the target decides whether they are indexes or the arguments of a call. Assignments
 * hand over the new value as the last cell, behind the indexes.
 */
#include "vbscript/expressions.h"

#include "vbscript/builtins.h"
#include "vbscript/evaluator.h"
#include "vbscript/instance.h"

namespace vbs {

namespace {

Cells references(Evaluator &evaluator, const Arguments &arguments)
{
    Cells cells;
    // The extra place is for the value that referencesAndValue appends.
    cells.reserve(arguments.size() + 1);
    for (const ExpressionPtr &argument : arguments)
        cells.push_back(argument->reference(evaluator));
    return cells;
}

// For "a(1, 2) = 5" the cells are 1, 2, 5 in that order.
Cells referencesAndValue(Evaluator &evaluator, const Arguments &arguments, Value value)
{
    Cells cells = references(evaluator, arguments);
    cells.push_back(temporary(std::move(value)));
    return cells;
}

// Builtins receive values and not cells, so they have no way to change a variable of the caller
// through an argument.
std::vector<Value> valuesOf(Evaluator &evaluator, const Arguments &arguments)
{
    std::vector<Value> values;
    values.reserve(arguments.size());
    for (const ExpressionPtr &argument : arguments)
        values.push_back(argument->evaluate(evaluator));
    return values;
}

Cell referenceToItem(Evaluator &evaluator, const Cell &holder, const Arguments &arguments)
{
    const Cells indexes = references(evaluator, arguments);
    // Checked after the indexes are evaluated, since they may run script code that changes the
    // holder. An item that does not come from an array is returned in a temporary cell.
    if (!holder->is<Array>())
        return temporary(useItem(*holder, Use::Get, indexes));
    const Array array = holder->as<Array>();
    // "a()" stands for the whole array.
    return indexes.empty() ? holder : elementOf(array, indexes);
}

// The variable whose items "name(…)" selects. Inside a function, its own name with brackets is a recursive call instead.
Cell containerNamed(Evaluator &evaluator, const QString &name)
{
    const Variable *variable = evaluator.findVariable(name);
    if (!variable || variable->kind == Variable::Kind::Result)
        return {};
    // A variable with any other content does not hide a function of the same name: with left = 5,
    // "left(s, 2)" still calls the function.
    return variable->cell->is<Array>() || variable->cell->isObject() ? variable->cell : Cell();
}

// The meaning of a name that is no variable; nothing when it has none.
std::optional<Value> applyOtherName(Evaluator &evaluator, const QString &name, const Arguments &arguments)
{
    // The order decides which meaning wins: a member of the current class, then a procedure, a
    // builtin, a constant and last a host class.
    if (Instance *me = evaluator.instanceWithMember(name))
        return me->useFromInside(name, Use::Get, references(evaluator, arguments));
    if (const ProcedurePtr procedure = evaluator.findProcedure(name))
        return evaluator.call(*procedure, references(evaluator, arguments));
    if (const Builtin *builtin = findBuiltin(name))
        return callBuiltin(*builtin, evaluator, valuesOf(evaluator, arguments));
    // Constants and host classes take no arguments. The caller decides what no result means:
    // evaluate and reference turn to a variable, while apply fails.
    if (!arguments.empty())
        return std::nullopt;
    if (const Value *constant = findConstant(name))
        return *constant;
    if (const platform::DispatchPtr functions = evaluator.findHostClass(name))
        return functions;
    return std::nullopt;
}

[[noreturn]] void failForItemsOf(Evaluator &evaluator, const QString &name)
{
    // With x = 5, "x(1)" is a type mismatch. The name is called undefined only when declarations
    // are required and no such variable exists.
    const bool isUndeclared = evaluator.requiresDeclarations() && !evaluator.findVariable(name);
    fail(isUndeclared ? Error::UndefinedVariable : Error::TypeMismatch, name);
}

platform::DispatchPtr objectOf(Evaluator &evaluator, const Callee &expression)
{
    const Value value = expression.evaluate(evaluator);
    if (value.isObject())
        return value.as<platform::DispatchPtr>();
    // Letter case is ignored, so in "File.size(file)" a variable would hide the class.
    const auto *name = dynamic_cast<const Name *>(&expression);
    if (!name)
        fail(Error::ObjectRequired);
    const platform::DispatchPtr functions = evaluator.findHostClass(name->name);
    if (!functions)
        fail(Error::ObjectRequired, name->name);
    return functions;
}

Cell storageInObject(const Cell &owner, const QString &member, const Cells &arguments)
{
    if (!owner || !owner->isObject())
        return {};
    // The cast gives null for Nothing and for objects that do not derive from Object; neither
    // offers storage.
    auto *const object = dynamic_cast<Object *>(owner->as<platform::DispatchPtr>().get());
    return object ? object->storage(member, arguments) : Cell();
}

} // namespace

Value Unary::evaluate(Evaluator &evaluator) const
{
    return operate(sign, operand->evaluate(evaluator));
}

Value Operations::evaluate(Evaluator &evaluator) const
{
    Value result = first->evaluate(evaluator);
    // All operands are evaluated, even for And and Or, so "x is nothing or x.y" still reads x.y.
    // Applying the signs in turn makes "10 - 4 - 3" equal to 3.
    for (const auto &[sign, operand] : rest)
        result = operate(sign, result, operand->evaluate(evaluator));
    return result;
}

Value NewObject::evaluate(Evaluator &evaluator) const
{
    return evaluator.newObject(className);
}

Value Me::evaluate(Evaluator &evaluator) const
{
    return evaluator.me() ? platform::DispatchPtr(evaluator.me()) : evaluator.globalObject();
}

Value WithObject::evaluate(Evaluator &evaluator) const
{
    // The parser accepts ".name" anywhere, so its use outside of With is found only here.
    if (evaluator.withObject().is<Empty>())
        fail(Error::UnqualifiedReference);
    return evaluator.withObject();
}

// Items

Value Callee::apply(Evaluator &evaluator, const Arguments &arguments) const
{
    // Evaluated in a statement of its own, because C++ does not fix the order in which the
    // arguments of a call are computed. The container must come before its indexes.
    Value container = evaluate(evaluator);
    return useItem(std::move(container), Use::Get, references(evaluator, arguments));
}

Cell Callee::applyForReference(Evaluator &evaluator, const Arguments &arguments) const
{
    return referenceToItem(evaluator, reference(evaluator), arguments);
}

void Callee::assign(Evaluator &evaluator, const Arguments &arguments, Use how, Value value) const
{
    // Reached by targets without storage of their own, such as "(x) = 1" or "Me = 1".
    if (arguments.empty())
        fail(Error::IllegalAssignment);
    Value container = evaluate(evaluator);
    useItem(std::move(container), how, referencesAndValue(evaluator, arguments, std::move(value)));
}

void Application::assign(Evaluator &evaluator, const Arguments &further, Use how, Value value) const
{
    // For "a(1) = 5", a receives the index 1. For "a(1)(2) = 5", the outer node passes 2 on to the
    // inner one, which then has further arguments: it evaluates a(1) and assigns to item 2 of the
    // result.
    if (further.empty())
        target->assign(evaluator, arguments, how, std::move(value));
    else
        Callee::assign(evaluator, further, how, std::move(value));
}

Cell Application::storage(Evaluator &evaluator) const
{
    const Cell holder = target->storage(evaluator);
    Cells indexes;
    for (const ExpressionPtr &argument : arguments) {
        indexes.push_back(argument->storage(evaluator));
        // An index without storage, or one that is an object, makes the whole lookup give up with
        // an empty cell.
        if (!indexes.back() || indexes.back()->isObject())
            return {};
    }
    if (holder && holder->is<Array>())
        return elementOf(holder->as<Array>(), indexes);
    return storageInObject(holder, {}, indexes);
}

// Names

Cell Name::storage(Evaluator &evaluator) const
{
    // Unlike reference, this does not ask for a variable when the name is unknown, and it gives
    // out no cell of a constant.
    const Variable *const variable = evaluator.findVariable(name);
    return variable && variable->kind != Variable::Kind::Constant ? variable->cell : Cell();
}

Value Name::evaluate(Evaluator &evaluator) const
{
    if (const Variable *variable = evaluator.findVariable(name))
        return *variable->cell;
    if (std::optional<Value> value = applyOtherName(evaluator, name, {}))
        return std::move(*value);
    // A name without any meaning is treated as a variable, just as if it were written to.
    return *evaluator.variableForWriting(name);
}

Cell Name::reference(Evaluator &evaluator) const
{
    if (const Variable *variable = evaluator.findVariable(name))
        return variable->kind == Variable::Kind::Constant ? temporary(*variable->cell) : variable->cell;
    if (std::optional<Value> value = applyOtherName(evaluator, name, {}))
        return temporary(std::move(*value));
    return evaluator.variableForWriting(name);
}

Value Name::apply(Evaluator &evaluator, const Arguments &arguments) const
{
    if (const Cell container = containerNamed(evaluator, name)) {
        // The indexes come first because they may run script code that changes the variable; its
        // content is read afterwards.
        const Cells cells = references(evaluator, arguments);
        return useItem(*container, Use::Get, cells);
    }
    std::optional<Value> result = applyOtherName(evaluator, name, arguments);
    if (!result)
        failForItemsOf(evaluator, name);
    return std::move(*result);
}

Cell Name::applyForReference(Evaluator &evaluator, const Arguments &arguments) const
{
    if (const Cell container = containerNamed(evaluator, name))
        return referenceToItem(evaluator, container, arguments);
    return temporary(apply(evaluator, arguments));
}

void Name::assign(Evaluator &evaluator, const Arguments &arguments, Use how, Value value) const
{
    const Variable *const variable = evaluator.findVariable(name);
    // A variable, such as a local one, takes precedence over a member of the class with the same
    // name.
    if (Instance *me = variable ? nullptr : evaluator.instanceWithMember(name)) {
        me->useFromInside(name, how, referencesAndValue(evaluator, arguments, std::move(value)));
        return;
    }
    if (arguments.empty()) {
        *evaluator.variableForWriting(name) = storable(std::move(value));
        return;
    }
    if (!variable)
        failForItemsOf(evaluator, name);
    // The cell is taken before the arguments run, so the variable pointer is not needed after
    // script code may have changed the set of variables.
    const Cell container = variable->cell;
    const Cells cells = referencesAndValue(evaluator, arguments, std::move(value));
    useItem(*container, how, cells);
}

// Members

Cell Member::storage(Evaluator &evaluator) const
{
    return storageInObject(object->storage(evaluator), name, {});
}

Value Member::apply(Evaluator &evaluator, const Arguments &arguments) const
{
    // The owner is determined before the arguments are evaluated; assign keeps the same order.
    const platform::DispatchPtr owner = objectOf(evaluator, *object);
    return useMember(owner, name, Use::Get, references(evaluator, arguments));
}

Cell Member::applyForReference(Evaluator &evaluator, const Arguments &arguments) const
{
    // A procedure that changes this argument changes only the temporary cell, not the member.
    return temporary(apply(evaluator, arguments));
}

void Member::assign(Evaluator &evaluator, const Arguments &arguments, Use how, Value value) const
{
    const platform::DispatchPtr owner = objectOf(evaluator, *object);
    useMember(owner, name, how, referencesAndValue(evaluator, arguments, std::move(value)));
}

} // namespace vbs
