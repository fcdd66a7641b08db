#pragma once

#include "vbscript/interpreter.h"
#include "vbscript/syntax.h"

#include <QRandomGenerator>

#include <stop_token>

namespace vbs {

class ErrorObject;
struct Interrupted
{
}; // thrown when the script has to stop; no statement catches it

// The state of one running script, and what its tree asks for while it is walked.
class Evaluator
{
public:
    explicit Evaluator(const Script &script);

    // Running
    Value call(const Procedure &procedure, const std::vector<Cell> &arguments);
    Flow run(const Block &block);
    void checkStop() const;
    void requestStop() { m_stop.request_stop(); }
    const Script &script() const { return m_script; }

    // Names
    Cell findVariable(const QString &name) const; // null when there is none; a copy for a constant
    Cell variableForWriting(const QString &name); // made when missing; errors 500 and 501
    void declareConstant(const QString &name, const Value &value);
    void setGlobal(const QString &name, const Value &value);
    void declareGlobals();
    void setClass(const QString &name, platform::DispatchPtr functions) { m_classes.insert(name, std::move(functions)); }
    platform::DispatchPtr findClass(const QString &name) const { return m_classes.value(name); }
    std::shared_ptr<const Procedure> findProcedure(const QString &name) const { return m_script.procedures.value(name); }

    // Arguments, for what they are given to
    std::vector<Cell> cells(const Arguments &arguments); // a variable or an element itself, else a temporary cell
    std::vector<Value> values(const Arguments &arguments);
    std::vector<int> indexes(const Arguments &arguments);
    QVariantList variants(const Arguments &arguments);
    Value item(const Value &container, const Arguments &arguments); // of an array, or of an object's default member

    // Errors
    bool condition(const Expression &expression); // true also when it fails and errors are passed over
    void resumeAfterErrors(bool resume);

    // Objects
    platform::DispatchPtr currentObject() const { return m_frame->with; }
    void setCurrentObject(platform::DispatchPtr object) { m_frame->with = std::move(object); }
    platform::DispatchPtr createObject(const QString &name, const QVariantList &arguments);
    void setObjectFactory(Interpreter::ObjectFactory factory) { m_createObject = std::move(factory); }

    QRandomGenerator random{1}; // the same numbers each time, until Randomize

private:
    struct Variable
    {
        Cell cell;
        bool isConstant = false;
    };
    struct Frame
    { // one running procedure, or the top-level statements
        QHash<QString, Variable> variables;
        platform::DispatchPtr with;
        bool resumesAfterErrors = false;
    };
    class EnteredFrame;

    Flow step(const Statement &statement);
    void requireStack() const;
    bool passOver(const Failure &failure);
    const Variable *find(const QString &name) const;

    const Script &m_script;
    Frame m_globals;
    QHash<QString, platform::DispatchPtr> m_classes;
    Frame *m_frame = &m_globals;
    int m_depth = 0;
    quintptr m_stackLimit;
    std::shared_ptr<ErrorObject> m_error;
    Interpreter::ObjectFactory m_createObject;
    std::stop_source m_stop;
};

} // namespace vbs
