#pragma once

#include "vbscript/syntax.h"

namespace vbs {

struct Literal : Expression
{
    explicit Literal(Value value) : value(std::move(value)) {}
    Value evaluate(Evaluator &) const override { return value; }
    Cell storage(Evaluator &) const override { return temporary(value); }
    const Value value;
};

struct Unary : Expression
{
    Unary(Operator sign, ExpressionPtr operand) : sign(sign), operand(std::move(operand)) {}
    Value evaluate(Evaluator &evaluator) const override;
    const Operator sign;
    const ExpressionPtr operand;
};

// Operators of one rank, from left to right: "a & b & c" is one node, however long it is.
struct Operations : Expression
{
    Value evaluate(Evaluator &evaluator) const override;
    ExpressionPtr first;
    std::vector<std::pair<Operator, ExpressionPtr>> rest;
};

struct NewObject : Expression
{
    explicit NewObject(QString className) : className(std::move(className)) {}
    Value evaluate(Evaluator &evaluator) const override;
    const QString className;
};

// What can take arguments and be assigned to. By default the arguments select an item of its value.
struct Callee : Expression
{
    virtual Value apply(Evaluator &evaluator, const Arguments &arguments) const;

    // Like apply, but returns an element of an array itself.
    virtual Cell applyForReference(Evaluator &evaluator, const Arguments &arguments) const;

    virtual void assign(Evaluator &evaluator, const Arguments &arguments, Use how, Value value) const;
};
using CalleePtr = std::unique_ptr<const Callee>;

// "(x)" is the value of x and never x itself, so that a procedure cannot change it.
struct Group : Callee
{
    explicit Group(ExpressionPtr inner) : inner(std::move(inner)) {}
    Value evaluate(Evaluator &evaluator) const override { return inner->evaluate(evaluator); }
    const ExpressionPtr inner;
};

struct Me : Callee
{
    Value evaluate(Evaluator &evaluator) const override;
    Cell storage(Evaluator &evaluator) const override { return temporary(evaluate(evaluator)); }
};

// What stands in front of the point in ".name" inside a With statement.
struct WithObject : Callee
{
    Value evaluate(Evaluator &evaluator) const override;
    Cell storage(Evaluator &evaluator) const override { return temporary(evaluate(evaluator)); }
};

struct Name : Callee
{
    explicit Name(QString name) : name(std::move(name)) {}
    Value evaluate(Evaluator &evaluator) const override;
    Cell reference(Evaluator &evaluator) const override;
    Value apply(Evaluator &evaluator, const Arguments &arguments) const override;
    Cell applyForReference(Evaluator &evaluator, const Arguments &arguments) const override;
    void assign(Evaluator &evaluator, const Arguments &arguments, Use how, Value value) const override;
    Cell storage(Evaluator &evaluator) const override;
    const QString name;
};

struct Member : Callee
{
    Member(CalleePtr object, QString name) : object(std::move(object)), name(std::move(name)) {}
    Value evaluate(Evaluator &evaluator) const override { return apply(evaluator, {}); }
    Value apply(Evaluator &evaluator, const Arguments &arguments) const override;
    Cell applyForReference(Evaluator &evaluator, const Arguments &arguments) const override;
    void assign(Evaluator &evaluator, const Arguments &arguments, Use how, Value value) const override;
    Cell storage(Evaluator &evaluator) const override;
    const CalleePtr object;
    const QString name;
};

// Something followed by arguments in brackets: "a(1)" or "object.member(1, 2)".
struct Application : Callee
{
    Application(CalleePtr target, Arguments arguments) : target(std::move(target)), arguments(std::move(arguments)) {}
    Value evaluate(Evaluator &evaluator) const override { return target->apply(evaluator, arguments); }
    Cell reference(Evaluator &evaluator) const override { return target->applyForReference(evaluator, arguments); }
    void assign(Evaluator &evaluator, const Arguments &further, Use how, Value value) const override;
    Cell storage(Evaluator &evaluator) const override;
    const CalleePtr target;
    const Arguments arguments;
};

} // namespace vbs
