#pragma once

#include "vbscript/interpreter.h"
#include "vbscript/syntax.h"

#include <QRandomGenerator>

#include <stop_token>

namespace vbs {

class ErrorObject;
class GlobalObject;
class Instance;
class Instances;

struct Variable
{
    // The Result is the variable that has the name of the running function.
    enum class Kind { Plain, Constant, Result };

    Cell cell;
    Kind kind = Kind::Plain;
};
using Variables = QHash<QString, Variable>;

// The state of one running script, and what its tree asks for while it is walked. Errors are thrown as Failure.
class Evaluator
{
public:
    enum class Scope { Local, Global };

    Evaluator();
    ~Evaluator();
    Q_DISABLE_COPY(Evaluator)

    // Defines the script's procedures and classes, and runs its top-level statements in that scope.
    void execute(const Script &script, Scope scope);

    // Evaluates an expression that was parsed at run time.
    Value evaluate(const Expression &expression);

    Value call(const Procedure &procedure, const Cells &arguments, std::shared_ptr<Instance> me = {});
    Flow run(const Block &block);

    // Terminates the objects of the script's classes that are still alive.
    void finish();

    std::stop_token stopToken() const { return m_stop.get_token(); }

    // The only function that other threads may call.
    void requestStop() { m_stop.request_stop(); }

    // Looks in the running procedure, its object and the script. The result is valid until the next variable is made.
    const Variable *findVariable(const QString &name) const;

    // True when the running code is under Option Explicit.
    bool requiresDeclarations() const { return m_frame->isExplicit; }

    // Makes a missing variable, unless Option Explicit forbids that. Fails for constants and procedures.
    Cell variableForWriting(const QString &name);

    // Makes a variable in the running procedure, unless it has one of this name.
    void declareVariable(const QString &name);

    void declareConstant(const QString &name, const Value &value);
    void setGlobal(const QString &name, const Value &value);
    ProcedurePtr findProcedure(const QString &name) const { return m_procedures.value(name); }

    // A host class is an object with the static functions of one of the host's classes.
    void setHostClass(const QString &name, platform::DispatchPtr functions) { m_hostClasses.insert(name, std::move(functions)); }
    platform::DispatchPtr findHostClass(const QString &name) const { return m_hostClasses.value(name); }

    // Runs a statement, or the head of one. Returns false when it has failed and On Error Resume Next lets the script go on:
    // then execution continues behind it.
    template<class Action>
    bool succeeds(Place place, Action action);

    void resumeAfterErrors(bool resume);

    // The object whose method is running; null outside of classes.
    const std::shared_ptr<Instance> &me() const { return m_frame->me; }

    // What Me is outside of classes: it has the script's global variables and its procedures.
    platform::DispatchPtr globalObject() const;

    // Uses one of them.
    Value useGlobal(const QString &name, Use how, const Cells &arguments);

    // The object whose method is running, but only when its class has a method or property of this name.
    Instance *instanceWithMember(const QString &name) const;

    // The object of the innermost With statement; Empty outside of one.
    Value &withObject() { return m_frame->with; }

    Value newObject(const QString &className);

    // An object of the host or of an outside application; null when there is no such class.
    platform::DispatchPtr createObject(const QString &name, const QVariantList &arguments);

    void setObjectFactory(Interpreter::ObjectFactory factory) { m_createObject = std::move(factory); }

    // For objects that may outlive the script: the pointer expires with the evaluator.
    std::weak_ptr<Evaluator> weakPointer() const { return m_self; }

    // The state of Rnd. It gives the same numbers in every run, until Randomize is called.
    QRandomGenerator random{1};
    float lastRandom = 0;

private:
    // One running procedure, or the top-level statements.
    struct Frame
    {
        Variables variables;
        std::shared_ptr<Instance> me;
        Value with;
        bool isExplicit = false;
        bool resumesAfterErrors = false;
    };
    class EnteredFrame;

    Value runProcedure(const Procedure &procedure, const Cells &arguments, std::shared_ptr<Instance> me);
    void declare(const Procedure &procedure);
    Flow step(const Statement &statement);
    void requireStack() const;
    bool passOver(const Failure &failure);

    const std::shared_ptr<Evaluator> m_self{this, [](Evaluator *) {}};
    const std::shared_ptr<Instances> m_instances;
    QHash<QString, ProcedurePtr> m_procedures;
    QHash<QString, ClassPtr> m_classes;
    QHash<QString, platform::DispatchPtr> m_hostClasses;
    Frame m_globals;
    Frame *m_frame = &m_globals;
    const quintptr m_stackLimit;
    const std::shared_ptr<ErrorObject> m_error;
    const std::shared_ptr<GlobalObject> m_globalObject;
    Interpreter::ObjectFactory m_createObject;
    std::stop_source m_stop;
};

template<class Action>
bool Evaluator::succeeds(Place place, Action action)
{
    try {
        action();
        return true;
    } catch (Failure &failure) {
        if (failure.line == 0) {
            failure.line = place.line;
            failure.column = place.column;
        }
        if (!passOver(failure))
            throw;
        return false;
    }
}

// Locks the pointer, or fails because the script that made an object has ended.
Evaluator &runningEvaluator(const std::weak_ptr<Evaluator> &evaluator);

} // namespace vbs
