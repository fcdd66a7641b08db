/*
 * Drives one evaluator for the host. Values go in through fromVariant and come out through
 * toVariant, and names are put into small letters before they reach the evaluator. run, call and
 * finish do their work inside attempt, which turns the exceptions that end a script into m_problem
 * and a false or empty result. A later success does not clear m_problem, so read it only after a
 * failure.
 */
#include "vbscript/interpreter.h"

#include "vbscript/evaluator.h"
#include "vbscript/stop_scope.h"

namespace vbs {

namespace {

// Runs `action`; what ends it early becomes a Problem.
template<class Action>
bool attempt(const Evaluator &evaluator, const Script &script, Problem &problem, Action action)
{
    const StopScope scope(evaluator.stopToken());
    try {
        action();
        return true;
    } catch (const Failure &failure) {
        // QStringList::value gives an empty text for an index outside the list, so a failure whose
        // line is 0 still makes a Problem, only without the source line.
        problem = {failure.code, failure.description, script.lines.value(failure.line - 1), failure.line, failure.column};
    } catch (const Interrupted &) {
        problem = {int(Error::Interrupted), errorText(int(Error::Interrupted))};
    } catch (const std::bad_alloc &) {
        problem = {int(Error::OutOfMemory), errorText(int(Error::OutOfMemory))};
    }
    return false;
}

} // namespace

Interpreter::Interpreter(std::shared_ptr<const Program> program)
    : m_program(std::move(program)), m_evaluator(std::make_unique<Evaluator>())
{
}

Interpreter::~Interpreter() = default;

void Interpreter::setGlobal(const QString &name, const QVariant &value)
{
    m_evaluator->setGlobal(name.toLower(), fromVariant(value));
}

void Interpreter::setClass(const QString &name, platform::DispatchPtr functions)
{
    m_evaluator->setHostClass(name.toLower(), std::move(functions));
}

QVariant Interpreter::global(const QString &name) const
{
    const Variable *variable = m_evaluator->findVariable(name.toLower());
    if (!variable)
        return {};
    // An array is wrapped as it is, because toVariant would not keep its shape; the wrapped value
    // shares no cell with the variable.
    return variable->cell->is<Array>() ? QVariant::fromValue(KeptValue{*variable->cell}) : toVariant(*variable->cell);
}

void Interpreter::setObjectFactory(ObjectFactory createObject)
{
    m_evaluator->setObjectFactory(std::move(createObject));
}

bool Interpreter::run()
{
    return attempt(*m_evaluator, *m_program->m_script, m_problem,
                   [this] { m_evaluator->execute(*m_program->m_script, Evaluator::Scope::Global); });
}

std::optional<QVariant> Interpreter::call(const QString &procedure, const QVariantList &arguments)
{
    // Declared outside the action and set by its last step, so it stays empty whatever ends the
    // call early, an unknown procedure included.
    std::optional<QVariant> result;
    attempt(*m_evaluator, *m_program->m_script, m_problem, [&] {
        const auto found = m_evaluator->findProcedure(procedure.toLower());
        if (!found)
            fail(Error::TypeMismatch, procedure);
        std::vector<Cell> cells;
        // Each argument gets a new cell, so a procedure that assigns to its parameter changes that
        // cell and not the host's list.
        for (const QVariant &argument : arguments)
            cells.push_back(std::make_shared<Value>(fromVariant(argument)));
        result = toVariant(m_evaluator->call(*found, cells));
    });
    return result;
}

bool Interpreter::finish()
{
    return attempt(*m_evaluator, *m_program->m_script, m_problem, [this] { m_evaluator->finish(); });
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
