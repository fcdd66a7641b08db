/*
 * Evaluates and assigns the parts of an expression tree by walking it against an Evaluator, which
 * holds the variables and procedures. Reading goes through evaluate and apply, and writing through
 * assign; place finds the cell of a variable or array element without calling script procedures
 * for the name itself. Where an array element has no such cell, Application hands the assignment
 * to its target together with its arguments, and it ends as a Set call on an object.
 */
#include "vbscript/syntax.h"

#include "vbscript/builtins.h"
#include "vbscript/evaluator.h"

namespace vbs {

Value Unary::evaluate(Evaluator &evaluator) const
{
    return operate(sign, operand->evaluate(evaluator));
}

Value Operations::evaluate(Evaluator &evaluator) const
{
    // Folds from left to right, so 10 - 3 + 2 becomes 7, then 9. Each operand is evaluated,
    // whatever the result so far.
    Value result = first->evaluate(evaluator);
    for (const auto &[sign, operand] : rest)
        result = operate(sign, result, operand->evaluate(evaluator));
    return result;
}

// Names

Value Name::evaluate(Evaluator &evaluator) const
{
    if (const Cell variable = evaluator.findVariable(name))
        return *variable;
    if (evaluator.findProcedure(name) || findBuiltin(name))
        return apply(evaluator, {});
    if (const platform::DispatchPtr functions = evaluator.findClass(name))
        return functions;
    // A name that means nothing yet is asked for as a variable, just as in an assignment.
    return *evaluator.variableForWriting(name);
}

Cell Name::place(Evaluator &evaluator) const
{
    if (const Cell variable = evaluator.findVariable(name))
        return variable;
    // A null cell tells the caller that the name stands for something that can't be stored to
    // directly.
    const bool isOther = evaluator.findProcedure(name) || findBuiltin(name) || evaluator.findClass(name);
    return isOther ? Cell() : evaluator.variableForWriting(name);
}

Value Name::apply(Evaluator &evaluator, const Arguments &arguments) const
{
    // Only an array or an object is indexed. A variable with a plain value doesn't hide a
    // procedure here: f(1) still calls f while a variable f holds a number, though evaluate gives
    // the variable.
    const Cell variable = evaluator.findVariable(name);
    if (variable && (variable->is<Array>() || variable->is<platform::DispatchPtr>()))
        return evaluator.item(*variable, arguments);
    if (const auto procedure = evaluator.findProcedure(name))
        return evaluator.call(*procedure, evaluator.cells(arguments));
    if (const Builtin *builtin = findBuiltin(name))
        return callBuiltin(*builtin, evaluator, evaluator.values(arguments));
    fail(13, QString("Type mismatch: '%1'").arg(name));
}

void Name::assign(Evaluator &evaluator, const Arguments &arguments, Value value) const
{
    if (arguments.empty()) {
        *evaluator.variableForWriting(name) = storable(std::move(value));
        return;
    }
    // Array elements are written by Application::assign, so what arrives here with arguments has
    // to be an object. Its unnamed member is set, with the new value after the arguments.
    const Cell variable = evaluator.findVariable(name);
    if (!variable || !variable->is<platform::DispatchPtr>())
        fail(13, QString("Type mismatch: '%1'").arg(name));
    invoke(variable->as<platform::DispatchPtr>(), {}, platform::Dispatch::Set, evaluator.variants(arguments) << toVariant(value));
}

// Members

static platform::DispatchPtr objectOf(Evaluator &evaluator, const CalleePtr &expression)
{
    if (!expression)
        return evaluator.currentObject();
    // Evaluated first, so a variable that holds an object wins over a class of the same name,
    // while one that holds a text gives way to the class.
    const Value value = expression->evaluate(evaluator);
    if (value.is<platform::DispatchPtr>())
        return value.as<platform::DispatchPtr>();
    const auto *name = dynamic_cast<const Name *>(expression.get()); // letter case counts for nothing in "File.size(file)"
    const platform::DispatchPtr functions = name ? evaluator.findClass(name->name) : nullptr;
    if (!functions)
        fail(424);
    return functions;
}

Value Member::apply(Evaluator &evaluator, const Arguments &arguments) const
{
    const platform::DispatchPtr owner = objectOf(evaluator, object);
    return invoke(owner, name, platform::Dispatch::Call, evaluator.variants(arguments));
}

void Member::assign(Evaluator &evaluator, const Arguments &arguments, Value value) const
{
    const platform::DispatchPtr owner = objectOf(evaluator, object);
    invoke(owner, name, platform::Dispatch::Set, evaluator.variants(arguments) << toVariant(value));
}

// Elements and results

Cell Application::place(Evaluator &evaluator) const
{
    const Cell holder = target->place(evaluator);
    if (!holder || !holder->is<Array>() || arguments.empty())
        return {};
    // This handle keeps the elements alive while the indexes are evaluated, which may run script
    // code that gives the variable another value.
    const Array array = holder->as<Array>();
    return Cell(array, &array->items[array->position(evaluator.indexes(arguments))]);
}

Value Application::apply(Evaluator &evaluator, const Arguments &further) const
{
    return evaluator.item(evaluate(evaluator), further);
}

void Application::assign(Evaluator &evaluator, const Arguments &further, Value value) const
{
    // For d(1)(2) = x with an object in d(1), the outer application finds no array cell and passes
    // (2) on to d(1), which arrives here as further.
    if (!further.empty()) {
        const Value owner = evaluate(evaluator);
        if (!owner.is<platform::DispatchPtr>())
            fail(13);
        invoke(owner.as<platform::DispatchPtr>(), {}, platform::Dispatch::Set, evaluator.variants(further) << toVariant(value));
    } else if (const Cell element = place(evaluator)) {
        *element = storable(std::move(value));
    } else {
        target->assign(evaluator, arguments, std::move(value));
    }
}

} // namespace vbs
