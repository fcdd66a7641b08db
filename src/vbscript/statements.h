#pragma once

#include "vbscript/syntax.h"

namespace vbs {

struct Assignment : Statement
{
    Flow execute(Evaluator &evaluator) const override;
    CalleePtr target;
    ExpressionPtr value;
    bool isSet = false;
};

struct CallStatement : Statement
{
    Flow execute(Evaluator &evaluator) const override;
    CalleePtr callee;
    Arguments arguments;
    bool isComplete = false; // the callee brings its arguments in brackets
};

struct ConstStatement : Statement
{
    Flow execute(Evaluator &evaluator) const override;
    QString name;
    ExpressionPtr value;
};

struct ArrayStatement : Statement
{ // ReDim, and Dim with a size
    Flow execute(Evaluator &evaluator) const override;
    QString name;
    Arguments bounds; // the highest index of each dimension
    bool preserve = false;
};

struct EraseStatement : Statement
{
    Flow execute(Evaluator &evaluator) const override;
    ExpressionPtr array;
};

struct IfStatement : Statement
{
    Flow execute(Evaluator &evaluator) const override;
    struct Branch
    {
        ExpressionPtr condition;
        Block body;
    };
    std::vector<Branch> branches;
    Block otherwise;
};

struct SelectStatement : Statement
{
    Flow execute(Evaluator &evaluator) const override;
    struct Case
    {
        Arguments values;
        Block body;
    };
    ExpressionPtr value;
    std::vector<Case> cases;
    Block otherwise;
};

struct ForStatement : Statement
{
    Flow execute(Evaluator &evaluator) const override;
    QString variable;
    ExpressionPtr from, to, step;
    Block body;
};

struct ForEachStatement : Statement
{
    Flow execute(Evaluator &evaluator) const override;
    QString variable;
    ExpressionPtr list;
    Block body;
};

struct LoopStatement : Statement
{ // Do … Loop and While … Wend
    Flow execute(Evaluator &evaluator) const override;
    struct Condition
    {
        ExpressionPtr value; // null: none at this end of the loop
        bool until = false;
        bool endsLoop(Evaluator &evaluator) const;
    };
    Condition before, after;
    Block body;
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
