#include "vbscript/evaluator.h"

#include "vbscript/builtins.h"
#include "vbscript/error_object.h"
#include "vbscript/global_object.h"
#include "vbscript/instance.h"
#include "vbscript/stop_scope.h"

#include <QScopedValueRollback>

#include <pthread.h>

using namespace Qt::StringLiterals;

namespace vbs {

namespace {

// The last quarter of the thread's stack is left for the parser and the host.
quintptr lowestAllowedStackAddress()
{
    pthread_attr_t attributes;
    void *lowest = nullptr;
    size_t size = 0;
    if (pthread_getattr_np(pthread_self(), &attributes) == 0) {
        pthread_attr_getstack(&attributes, &lowest, &size);
        pthread_attr_destroy(&attributes);
    }
    return quintptr(lowest) + size / 4;
}

const Variable *variableIn(const Variables &variables, const QString &name)
{
    const auto found = variables.constFind(name);
    return found == variables.constEnd() ? nullptr : &*found;
}

} // namespace

class Evaluator::EnteredFrame
{
public:
    EnteredFrame(Evaluator &evaluator, Frame &frame) : m_frame(evaluator.m_frame, &frame) { evaluator.requireStack(); }

private:
    const QScopedValueRollback<Frame *> m_frame;
};

Evaluator::Evaluator()
    : m_instances(std::make_shared<Instances>(m_self)), m_stackLimit(lowestAllowedStackAddress()),
      m_error(std::make_shared<ErrorObject>()), m_globalObject(std::make_shared<GlobalObject>(m_self))
{
    m_createObject = [this](const QString &name, const QVariantList &) {
        return platform::createObject(name, m_stop.get_token());
    };
    declareConstant(u"err"_s, platform::DispatchPtr(m_error));
}

Evaluator::~Evaluator()
{
    m_instances->abandonAll();
}

Evaluator &runningEvaluator(const std::weak_ptr<Evaluator> &evaluator)
{
    if (evaluator.expired())
        throw Failure{int(Error::ObjectNotSet), u"The object belongs to a call that has ended"_s};
    return *evaluator.lock();
}

// Running

void Evaluator::execute(const Script &script, Scope scope)
{
    m_procedures.insert(script.procedures);
    m_classes.insert(script.classes);
    Frame &frame = scope == Scope::Global ? m_globals : *m_frame;
    const EnteredFrame entered(*this, frame);
    const QScopedValueRollback isExplicit(frame.isExplicit, script.main.isExplicit);
    const QScopedValueRollback resumes(frame.resumesAfterErrors, false);
    declare(script.main);
    run(script.main.body);
}

Value Evaluator::evaluate(const Expression &expression)
{
    stopIfRequested();
    const EnteredFrame entered(*this, *m_frame);
    return expression.evaluate(*this);
}

Value Evaluator::call(const Procedure &procedure, const Cells &arguments, std::shared_ptr<Instance> me)
{
    if (arguments.size() != procedure.parameters.size())
        fail(Error::WrongArgumentCount, procedure.name);
    Value result = runProcedure(procedure, arguments, std::move(me));
    m_instances->terminateReleased();
    return result;
}

Value Evaluator::runProcedure(const Procedure &procedure, const Cells &arguments, std::shared_ptr<Instance> me)
{
    Frame frame{.me = std::move(me), .isExplicit = procedure.isExplicit};
    const auto result = std::make_shared<Value>();
    if (procedure.hasResult)
        frame.variables.insert(procedure.name, {result, Variable::Kind::Result});
    for (size_t i = 0; i < arguments.size(); ++i) {
        const auto &[name, byValue] = procedure.parameters[i];
        frame.variables.insert(name, {byValue ? temporary(*arguments[i]) : arguments[i]});
    }
    const EnteredFrame entered(*this, frame);
    declare(procedure);
    run(procedure.body);
    return std::move(*result);
}

void Evaluator::declare(const Procedure &procedure)
{
    for (const QString &name : procedure.declared)
        declareVariable(name);
    run(procedure.prologue);
}

Flow Evaluator::run(const Block &block)
{
    requireStack();
    for (const auto &statement : block)
        if (const Flow flow = step(*statement); flow != Flow::Next)
            return flow;
    return Flow::Next;
}

Flow Evaluator::step(const Statement &statement)
{
    stopIfRequested();
    Flow flow = Flow::Next;
    const bool isDone = succeeds(statement.place, [&] {
        flow = statement.execute(*this);
        m_instances->terminateReleased();
    });
    return isDone ? flow : Flow::Next;
}

void Evaluator::finish()
{
    m_instances->terminateAll();
}

void Evaluator::requireStack() const
{
    if (quintptr(__builtin_frame_address(0)) < m_stackLimit)
        fail(Error::OutOfStack);
}

// Names

const Variable *Evaluator::findVariable(const QString &name) const
{
    if (const Variable *local = variableIn(m_frame->variables, name))
        return local;
    if (const Variable *field = me() ? variableIn(me()->fields(), name) : nullptr)
        return field;
    if (instanceWithMember(name))
        return nullptr;
    return variableIn(m_globals.variables, name);
}

Cell Evaluator::variableForWriting(const QString &name)
{
    const Variable *const variable = findVariable(name);
    if (variable && variable->kind != Variable::Kind::Constant)
        return variable->cell;
    if (variable || m_procedures.contains(name) || findConstant(name))
        fail(Error::IllegalAssignment, name);
    if (m_frame->isExplicit)
        fail(Error::UndefinedVariable, name);
    return m_frame->variables.insert(name, {std::make_shared<Value>()})->cell;
}

// A global that the host has set before keeps its value.
void Evaluator::declareVariable(const QString &name)
{
    const Variable *const present = variableIn(m_frame->variables, name);
    if (!present || present->kind == Variable::Kind::Constant)
        m_frame->variables.insert(name, {std::make_shared<Value>()});
}

void Evaluator::declareConstant(const QString &name, const Value &value)
{
    m_frame->variables.insert(name, {temporary(value), Variable::Kind::Constant});
}

void Evaluator::setGlobal(const QString &name, const Value &value)
{
    m_globals.variables.insert(name, {std::make_shared<Value>(value)});
}

// Errors

bool Evaluator::passOver(const Failure &failure)
{
    if (m_frame->resumesAfterErrors)
        m_error->set(failure);
    return m_frame->resumesAfterErrors;
}

void Evaluator::resumeAfterErrors(bool resume)
{
    m_frame->resumesAfterErrors = resume;
    m_error->clear();
}

// Objects

platform::DispatchPtr Evaluator::globalObject() const
{
    return m_globalObject;
}

Value Evaluator::useGlobal(const QString &name, Use how, const Cells &arguments)
{
    const ProcedurePtr procedure = how == Use::Get ? findProcedure(name) : nullptr;
    if (procedure)
        return call(*procedure, arguments);
    const Variable *const variable = variableIn(m_globals.variables, name);
    if (!variable || (how != Use::Get && variable->kind == Variable::Kind::Constant))
        fail(Error::NoSuchMember, name);
    return useVariable(variable->cell, how, arguments);
}

Instance *Evaluator::instanceWithMember(const QString &name) const
{
    return me() && me()->hasMember(name) ? me().get() : nullptr;
}

Value Evaluator::newObject(const QString &className)
{
    if (const ClassPtr definition = m_classes.value(className)) {
        Frame fields;
        {
            const EnteredFrame entered(*this, fields);
            declare(definition->fields);
        }
        return m_instances->create(definition, std::move(fields.variables));
    }
    const platform::DispatchPtr object = className == u"regexp"_s ? makeRegularExpression() : createObject(className, {});
    if (!object)
        fail(Error::UndefinedClass, className);
    return object;
}

platform::DispatchPtr Evaluator::createObject(const QString &name, const QVariantList &arguments)
{
    try {
        return m_createObject(name, arguments);
    } catch (const platform::AutomationError &error) {
        throw Failure{error.code, error.description, error.source};
    }
}

} // namespace vbs
