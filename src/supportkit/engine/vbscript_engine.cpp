/*
 * Runs VBScript through a vbs::Interpreter that load() makes from the parsed program. Variables
 * and wrapped objects collect in m_globals and enter the interpreter before its first run; later
 * ones go to both. Each entry into script code, in load(), call() and finish(), happens under a
 * Run, which ties the script to the stop token of its environment. Problems end up in report()
 * with the name of the script.
 */
#include "supportkit/engine/vbscript_engine.h"

#include "supportkit/base/framework_object.h"
#include "supportkit/engine/class_table.h"
#include "supportkit/engine/qobject_dispatch.h"
#include "supportkit/engine/script_run.h"
#include "supportkit/environment/framework_environment.h"

using namespace Qt::StringLiterals;

using platform::DispatchPtr;

VBScriptEngine::VBScriptEngine(std::shared_ptr<BaseFrameworkEnvironment> environment) : ScriptEngine(std::move(environment)) {}

VBScriptEngine::~VBScriptEngine() = default;

void VBScriptEngine::setObject(const QString &name, FrameworkObject &object)
{
    setVariable(name, QVariant::fromValue(wrapForScript(object)));
}

bool VBScriptEngine::load(const QString &script, const QString &name)
{
    m_scriptName = name;
    vbs::Problem problem;
    const auto program = vbs::Program::parse(script, problem);
    if (!program) {
        report({problem.text(), m_scriptName, problem.line, problem.code, problem.lineText, true});
        return false;
    }
    m_interpreter = std::make_unique<vbs::Interpreter>(program);
    m_interpreter->setObjectFactory(
        [this](const QString &className, const QVariantList &arguments) { return createObject(className, arguments); });
    for (const ScriptClass &entry : scriptClasses())
        if (entry.makeStatics)
            m_interpreter->setClass(entry.name, wrapForScript(entry.makeStatics(environment())));
    // The run below already executes the script's top-level code, so all globals have to be there
    // first.
    for (auto global = m_globals.begin(); global != m_globals.end(); ++global)
        m_interpreter->setGlobal(global.key(), global.value());
    const Run run(*this);
    const bool succeeded = m_interpreter->run();
    if (!succeeded)
        reportProblem(m_interpreter->problem());
    return succeeded;
}

QVariant VBScriptEngine::evaluate(const QString &, const QString &name)
{
    report({u"Expressions are written in JavaScript"_s, name});
    return {};
}

QVariant VBScriptEngine::call(const QString &function, const QVariantList &arguments)
{
    if (!m_interpreter)
        return {};
    QVariantList values;
    for (const QVariant &argument : arguments) {
        auto *object = qobject_cast<FrameworkObject *>(argument.value<QObject *>());
        // The object also becomes a global under its object name, so the script can reach it
        // without the parameter, even after this call.
        if (object)
            setObject(object->objectName(), *object);
        values.append(object ? QVariant::fromValue(wrapForScript(*object)) : argument);
    }
    const Run run(*this);
    const auto result = m_interpreter->call(function, values);
    if (!result)
        reportProblem(m_interpreter->problem());
    return result.value_or(QVariant());
}

void VBScriptEngine::finish()
{
    const Run run(*this);
    if (!m_interpreter->finish())
        reportProblem(m_interpreter->problem());
}

QVariant VBScriptEngine::variable(const QString &name)
{
    // Once loaded, the interpreter has the current value, as the script may have assigned a new
    // one that m_globals doesn't get.
    return m_interpreter ? m_interpreter->global(name) : m_globals.value(name);
}

void VBScriptEngine::setVariable(const QString &name, const QVariant &value)
{
    // Kept even when an interpreter exists, because the next load() fills a new one from here.
    m_globals.insert(name, value);
    if (m_interpreter)
        m_interpreter->setGlobal(name, value);
}

// Run calls this through a stop callback, perhaps from another thread, or at once in its
// constructor when the stop was requested earlier. So m_interpreter has to exist before a Run is
// made.
void VBScriptEngine::interrupt()
{
    m_interpreter->interrupt();
}

DispatchPtr VBScriptEngine::createObject(const QString &name, const QVariantList &arguments)
{
    // Classes from the script class table win over those of the platform with the same name.
    const ScriptClass *known = findScriptClass(name);
    if (!known)
        return platform::createObject(name, environment()->stopToken());
    return createForScript(*known, environment(), arguments);
}

void VBScriptEngine::reportProblem(const vbs::Problem &problem) const
{
    report({problem.description, m_scriptName, problem.line, problem.code, problem.lineText});
}
