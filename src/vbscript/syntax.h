// A parsed script as a tree that is walked directly.
#pragma once

#include "vbscript/value.h"

#include <QHash>
#include <QStringList>

namespace vbs {

class Evaluator;
struct Expression;
struct Statement;
using ExpressionPtr = std::unique_ptr<const Expression>;
using Arguments = std::vector<ExpressionPtr>;
using Block = std::vector<std::unique_ptr<Statement>>;

enum class Flow { Next, ExitDo, ExitFor, ExitProcedure };
enum class Operator {
    Imp,
    Eqv,
    Xor,
    Or,
    And,
    Equal,
    Unequal,
    Less,
    Greater,
    LessEqual,
    GreaterEqual,
    Is,
    Join,
    Plus,
    Minus,
    Mod,
    IntDivide,
    Times,
    Divide,
    Power,
    Not,
    Negate
};

Value operate(Operator sign, const Value &left, const Value &right);
Value operate(Operator sign, const Value &operand);

struct Expression
{
    virtual ~Expression() = default;
    virtual Value evaluate(Evaluator &evaluator) const = 0;
    virtual Cell place(Evaluator &) const { return {}; } // where it is stored; null: it is only a value
};

struct Literal : Expression
{
    explicit Literal(Value value) : value(std::move(value)) {}
    Value evaluate(Evaluator &) const override { return value; }
    const Value value;
};

// "(x)": the value of x, never x itself, so that a procedure cannot change it.
struct Group : Expression
{
    explicit Group(ExpressionPtr inner) : inner(std::move(inner)) {}
    Value evaluate(Evaluator &evaluator) const override { return inner->evaluate(evaluator); }
    const ExpressionPtr inner;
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

// What can be called, take arguments and be assigned to.
struct Callee : Expression
{
    virtual Value apply(Evaluator &evaluator, const Arguments &arguments) const = 0;
    virtual void assign(Evaluator &evaluator, const Arguments &arguments, Value value) const = 0;
};
using CalleePtr = std::unique_ptr<const Callee>;

struct Name : Callee
{
    explicit Name(QString name) : name(std::move(name)) {}
    Value evaluate(Evaluator &evaluator) const override;
    Cell place(Evaluator &evaluator) const override;
    Value apply(Evaluator &evaluator, const Arguments &arguments) const override;
    void assign(Evaluator &evaluator, const Arguments &arguments, Value value) const override;
    const QString name;
};

struct Member : Callee
{
    Member(CalleePtr object, QString name) : object(std::move(object)), name(std::move(name)) {}
    Value evaluate(Evaluator &evaluator) const override { return apply(evaluator, {}); }
    Value apply(Evaluator &evaluator, const Arguments &arguments) const override;
    void assign(Evaluator &evaluator, const Arguments &arguments, Value value) const override;
    const CalleePtr object; // null: the object of the With around it
    const QString name;
};

struct Application : Callee
{ // "a(1)", "object.member(1, 2)"
    Application(CalleePtr target, Arguments arguments) : target(std::move(target)), arguments(std::move(arguments)) {}
    Value evaluate(Evaluator &evaluator) const override { return target->apply(evaluator, arguments); }
    Cell place(Evaluator &evaluator) const override;
    Value apply(Evaluator &evaluator, const Arguments &further) const override;
    void assign(Evaluator &evaluator, const Arguments &further, Value value) const override;
    const CalleePtr target;
    const Arguments arguments;
};

struct Statement
{
    virtual ~Statement() = default;
    virtual Flow execute(Evaluator &evaluator) const = 0;
    int line = 0, column = 0;
};

struct Procedure
{
    QString name;
    bool isFunction = false;
    struct Parameter
    {
        QString name;
        bool byValue;
    };
    std::vector<Parameter> parameters;
    QStringList declared; // by Dim, wherever it stands
    Block body;
};

struct Script
{
    QStringList lines;
    bool isExplicit = false;
    QHash<QString, std::shared_ptr<const Procedure>> procedures;
    Procedure main; // the top-level statements
};

} // namespace vbs
