#pragma once

#include "vbscript/expressions.h"

namespace vbs {

struct Assignment : Statement
{
    Flow execute(Evaluator &evaluator) const override;
    CalleePtr target;
    ExpressionPtr value;
    Use how = Use::Let;
};

// "t = s & a & b", or "t = s + a". When the target holds the text s, that is extended where it lies instead of being copied.
struct AppendStatement : Statement
{
    Flow execute(Evaluator &evaluator) const override;
    CalleePtr target;
    std::unique_ptr<const Operations> value;
};

struct CallStatement : Statement
{
    Flow execute(Evaluator &evaluator) const override;
    CalleePtr callee;
    Arguments arguments;
    // True when the callee already has its arguments, in brackets.
    bool isComplete = false;
};

struct ConstStatement : Statement
{
    Flow execute(Evaluator &evaluator) const override;
    QString name;
    ExpressionPtr value;
};

// ReDim, and Dim with brackets.
struct ArrayStatement : Statement
{
    enum class Kind { Fixed, Dynamic, Preserving };

    Flow execute(Evaluator &evaluator) const override;
    QString name;
    // The highest index of each dimension.
    Arguments bounds;
    Kind kind = Kind::Dynamic;
};

struct EraseStatement : Statement
{
    Flow execute(Evaluator &evaluator) const override;
    ExpressionPtr array;
};

struct IfStatement : Statement
{
    struct Branch
    {
        Place place;
        ExpressionPtr condition;
        Block body;
    };

    Flow execute(Evaluator &evaluator) const override;
    std::vector<Branch> branches;
    Block otherwise;
};

struct SelectStatement : Statement
{
    struct Case
    {
        bool contains(Evaluator &evaluator, const Value &wanted) const;

        Place place;
        Arguments values;
        Block body;
    };

    Flow execute(Evaluator &evaluator) const override;
    ExpressionPtr value;
    std::vector<Case> cases;
    Block otherwise;
};

struct ForStatement : Statement
{
    Flow execute(Evaluator &evaluator) const override;
    QString variable;
    ExpressionPtr from;
    ExpressionPtr to;
    ExpressionPtr step;
    Block body;
};

struct ForEachStatement : Statement
{
    Flow execute(Evaluator &evaluator) const override;
    QString variable;
    ExpressionPtr list;
    Block body;
};

// Do … Loop and While … Wend.
struct LoopStatement : Statement
{
    struct Condition
    {
        bool endsLoop(Evaluator &evaluator) const;

        Place place;
        // Null when this end of the loop has no condition.
        ExpressionPtr value;
        bool until = false;
    };

    Flow execute(Evaluator &evaluator) const override;
    Condition before;
    Condition after;
    Block body;
    // While … Wend has no Exit of its own, and passes an Exit Do on to the loop around it.
    Flow exit = Flow::ExitDo;
};

struct WithStatement : Statement
{
    Flow execute(Evaluator &evaluator) const override;
    ExpressionPtr object;
    Block body;
};

struct ExitStatement : Statement
{
    Flow execute(Evaluator &) const override { return flow; }
    Flow flow = Flow::Next;
};

struct OnErrorStatement : Statement
{
    Flow execute(Evaluator &evaluator) const override;
    bool resumeNext = false;
};

} // namespace vbs
