#include "vbscript/evaluator.h"

#include "vbscript/builtins.h"
#include "vbscript/error_object.h"

#include <pthread.h>

namespace vbs {

namespace {

constexpr int maxCalls = 500;
constexpr size_t stackReserve = 256 * 1024; // for what is called outside the interpreter

quintptr lowestStackAddress()
{
    pthread_attr_t attributes;
    void *lowest = nullptr;
    size_t size = 0;
    if (pthread_getattr_np(pthread_self(), &attributes) == 0) {
        pthread_attr_getstack(&attributes, &lowest, &size);
        pthread_attr_destroy(&attributes);
    }
    return quintptr(lowest);
}

} // namespace

class Evaluator::EnteredFrame
{
public:
    EnteredFrame(Evaluator &evaluator, Frame &frame) : m_evaluator(evaluator), m_outer(evaluator.m_frame)
    {
        if (++evaluator.m_depth > maxCalls) {
            --evaluator.m_depth;
            fail(28);
        }
        evaluator.m_frame = &frame;
    }
    ~EnteredFrame()
    {
        m_evaluator.m_frame = m_outer;
        --m_evaluator.m_depth;
    }
    Q_DISABLE_COPY(EnteredFrame)

private:
    Evaluator &m_evaluator;
    Frame *const m_outer;
};

Evaluator::Evaluator(const Script &script)
    : m_script(script), m_stackLimit(lowestStackAddress() + stackReserve), m_error(std::make_shared<ErrorObject>())
{
    m_createObject = [this](const QString &name, const QVariantList &) {
        return platform::createObject(name, m_stop.get_token());
    };
    for (auto constant = constants().begin(); constant != constants().end(); ++constant)
        declareConstant(constant.key(), constant.value());
    declareConstant("err", platform::DispatchPtr(m_error));
}

// Running

Value Evaluator::call(const Procedure &procedure, const std::vector<Cell> &arguments)
{
    if (arguments.size() != procedure.parameters.size())
        fail(450);
    Frame frame;
    const auto result = std::make_shared<Value>();
    if (procedure.isFunction)
        frame.variables.insert(procedure.name, {result});
    for (const QString &name : procedure.declared)
        frame.variables.insert(name, {std::make_shared<Value>()});
    for (size_t i = 0; i < arguments.size(); ++i) {
        const auto &[name, byValue] = procedure.parameters[i];
        frame.variables.insert(name, {byValue ? std::make_shared<Value>(storable(*arguments[i])) : arguments[i]});
    }
    const EnteredFrame entered(*this, frame);
    run(procedure.body);
    return std::move(*result);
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
    checkStop();
    try {
        return statement.execute(*this);
    } catch (Failure &failure) {
        if (failure.line == 0)
            std::tie(failure.line, failure.column) = std::tie(statement.line, statement.column);
        if (!passOver(failure))
            throw;
        return Flow::Next;
    }
}

void Evaluator::checkStop() const
{
    if (m_stop.stop_requested())
        throw Interrupted();
}

void Evaluator::requireStack() const
{
    if (quintptr(__builtin_frame_address(0)) < m_stackLimit)
        fail(28);
}

// Names

const Evaluator::Variable *Evaluator::find(const QString &name) const
{
    for (const Frame *frame : {static_cast<const Frame *>(m_frame), &m_globals})
        if (const auto found = frame->variables.constFind(name); found != frame->variables.constEnd())
            return &*found;
    return nullptr;
}

Cell Evaluator::findVariable(const QString &name) const
{
    const Variable *variable = find(name);
    if (!variable)
        return {};
    return variable->isConstant ? std::make_shared<Value>(*variable->cell) : variable->cell;
}

Cell Evaluator::variableForWriting(const QString &name)
{
    if (const Variable *variable = find(name)) {
        if (variable->isConstant)
            fail(501, QString("Illegal assignment: '%1'").arg(name));
        return variable->cell;
    }
    if (m_script.procedures.contains(name))
        fail(501, QString("Illegal assignment: '%1'").arg(name));
    if (m_script.isExplicit)
        fail(500, QString("Variable is undefined: '%1'").arg(name));
    return m_frame->variables.insert(name, {std::make_shared<Value>()})->cell;
}

void Evaluator::declareConstant(const QString &name, const Value &value)
{
    m_frame->variables.insert(name, {std::make_shared<Value>(value), true});
}

void Evaluator::setGlobal(const QString &name, const Value &value)
{
    m_globals.variables.insert(name, {std::make_shared<Value>(value)});
}

void Evaluator::declareGlobals() // a value that the host has set before stays
{
    for (const QString &name : m_script.main.declared)
        if (const Variable *variable = find(name); !variable || variable->isConstant)
            setGlobal(name, Empty{});
}

// Arguments

std::vector<Cell> Evaluator::cells(const Arguments &arguments)
{
    std::vector<Cell> cells;
    for (const ExpressionPtr &argument : arguments) {
        const Cell place = argument->place(*this);
        cells.push_back(place ? place : std::make_shared<Value>(storable(argument->evaluate(*this))));
    }
    return cells;
}

std::vector<Value> Evaluator::values(const Arguments &arguments)
{
    std::vector<Value> values;
    for (const ExpressionPtr &argument : arguments)
        values.push_back(argument->evaluate(*this));
    return values;
}

std::vector<int> Evaluator::indexes(const Arguments &arguments)
{
    std::vector<int> indexes;
    for (const ExpressionPtr &argument : arguments)
        indexes.push_back(toInteger(argument->evaluate(*this)));
    return indexes;
}

QVariantList Evaluator::variants(const Arguments &arguments)
{
    QVariantList variants;
    for (const ExpressionPtr &argument : arguments)
        variants.append(toVariant(argument->evaluate(*this)));
    return variants;
}

Value Evaluator::item(const Value &container, const Arguments &arguments)
{
    if (container.is<platform::DispatchPtr>())
        return invoke(container.as<platform::DispatchPtr>(), {}, platform::Dispatch::Call, variants(arguments));
    if (!container.is<Array>())
        fail(13);
    if (arguments.empty()) // "f list()" hands over the whole list
        return container;
    const Array array = container.as<Array>();
    return array->items[array->position(indexes(arguments))];
}

// Errors

bool Evaluator::condition(const Expression &expression)
{
    try {
        const Value value = plainValue(expression.evaluate(*this));
        return !value.is<Null>() && toBool(value);
    } catch (const Failure &failure) {
        if (!passOver(failure))
            throw;
        return true;
    }
}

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

platform::DispatchPtr Evaluator::createObject(const QString &name, const QVariantList &arguments)
{
    try {
        if (const platform::DispatchPtr object = m_createObject(name, arguments))
            return object;
    } catch (const platform::AutomationError &error) {
        throw Failure{error.code, error.description, error.source};
    }
    fail(429, QString("Can't create object: '%1'").arg(name));
}

} // namespace vbs
