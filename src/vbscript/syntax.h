// A parsed script as a tree that is walked directly. All names in it are in small letters.
#pragma once

#include "vbscript/object.h"
#include "vbscript/operators.h"

#include <QHash>
#include <QStringList>

#include <array>

namespace vbs {

class Evaluator;

struct Expression
{
    virtual ~Expression() = default;
    virtual Value evaluate(Evaluator &evaluator) const = 0;

    // The variable or element that the expression names, for passing it by reference; otherwise a temporary with its value.
    virtual Cell reference(Evaluator &evaluator) const { return temporary(evaluate(evaluator)); }

    // Where the value is stored, for use at once. Null when that cannot be found out without running code of the script.
    virtual Cell storage(Evaluator &) const { return {}; }
};
using ExpressionPtr = std::unique_ptr<const Expression>;
using Arguments = std::vector<ExpressionPtr>;

// How execution goes on after a statement.
enum class Flow { Next, ExitDo, ExitFor, ExitProcedure };

// Where something begins, from 1. Code that is made at run time has no places of its own.
struct Place
{
    int line = 0;
    int column = 0;
};

struct Statement
{
    virtual ~Statement() = default;
    virtual Flow execute(Evaluator &evaluator) const = 0;
    Place place;
};
using Block = std::vector<std::unique_ptr<Statement>>;

struct Procedure
{
    struct Parameter
    {
        QString name;
        bool byValue = false;
    };

    QString name;
    bool hasResult = false;
    bool isPublic = true;
    // True under Option Explicit.
    bool isExplicit = false;
    std::vector<Parameter> parameters;
    // The names that Dim declares, wherever it stands.
    QStringList declared;
    // Makes the constants and fixed arrays, which exist from the procedure's start on.
    Block prologue;
    Block body;
};
using ProcedurePtr = std::shared_ptr<const Procedure>;

struct ClassDefinition
{
    // A method has only the procedure for Use::Get; a property has up to three.
    using Accessors = std::array<ProcedurePtr, 3>;

    // The name as it was written.
    QString name;
    // Declares the fields as its variables; it has no body.
    Procedure fields;
    QStringList publicFields;
    QHash<QString, Accessors> members;
    QString defaultMember;
    ProcedurePtr initialize;
    ProcedurePtr terminate;
};
using ClassPtr = std::shared_ptr<const ClassDefinition>;

struct Script
{
    QStringList lines;
    QHash<QString, ProcedurePtr> procedures;
    QHash<QString, ClassPtr> classes;
    // The top-level statements.
    Procedure main;
};

} // namespace vbs
