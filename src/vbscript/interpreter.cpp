#include "vbscript/interpreter.h"

#include "vbscript/evaluator.h"

namespace vbs {

namespace {

constexpr int interruptedCode = 18;

// Runs `action`; what ends it early becomes a Problem.
template<class Action>
bool attempt(const Script &script, Problem &problem, Action action)
{
    try {
        action();
        return true;
    } catch (const Failure &failure) {
        problem = {failure.code, failure.description, script.lines.value(failure.line - 1), failure.line, failure.column};
    } catch (const Interrupted &) {
        problem = {interruptedCode, "Script was interrupted"};
    } catch (const std::bad_alloc &) {
        problem = {7, "Out of memory"};
    }
    return false;
}

} // namespace

Interpreter::Interpreter(std::shared_ptr<const Program> program)
    : m_program(std::move(program)), m_evaluator(std::make_unique<Evaluator>(*m_program->m_script))
{
}

Interpreter::~Interpreter() = default;

void Interpreter::setGlobal(const QString &name, const QVariant &value)
{
    m_evaluator->setGlobal(name.toLower(), fromVariant(value));
}

void Interpreter::setClass(const QString &name, platform::DispatchPtr functions)
{
    m_evaluator->setClass(name.toLower(), std::move(functions));
}

QVariant Interpreter::global(const QString &name) const
{
    const Cell variable = m_evaluator->findVariable(name.toLower());
    return variable ? toVariant(*variable) : QVariant();
}

void Interpreter::setObjectFactory(ObjectFactory createObject)
{
    m_evaluator->setObjectFactory(std::move(createObject));
}

bool Interpreter::run()
{
    return attempt(*m_program->m_script, m_problem, [this] {
        m_evaluator->declareGlobals();
        m_evaluator->run(m_program->m_script->main.body);
    });
}

std::optional<QVariant> Interpreter::call(const QString &procedure, const QVariantList &arguments)
{
    std::optional<QVariant> result;
    attempt(*m_program->m_script, m_problem, [&] {
        const auto found = m_evaluator->findProcedure(procedure.toLower());
        if (!found)
            fail(13, QString("Type mismatch: '%1'").arg(procedure));
        std::vector<Cell> cells;
        for (const QVariant &argument : arguments)
            cells.push_back(std::make_shared<Value>(fromVariant(argument)));
        result = toVariant(m_evaluator->call(*found, cells));
    });
    return result;
}

const Problem &Interpreter::problem() const
{
    return m_problem;
}

void Interpreter::interrupt()
{
    m_evaluator->requestStop();
}

} // namespace vbs
