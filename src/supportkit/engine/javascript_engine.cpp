/*
 * Runs a script in a helper process and serves it while it runs. Each public operation becomes one
 * request to ask, which sends it and then loops over the runner's messages: requests of the script
 * are answered by serve, while Done or Failed ends the loop. Objects stay in this process:
 * toRunner keeps them in m_objects and sends a numbered reference, which fromRunner turns back
 * into the object. The stop flag may be set by another thread, so the wait for a message keeps
 * checking it. Once the runner is lost, it is dropped with all objects, and later requests fail
 * with a report.
 */
#include "supportkit/engine/javascript_engine.h"

#include "scriptrunner/protocol/runner_message.h"
#include "supportkit/base/framework_object.h"
#include "supportkit/engine/class_table.h"
#include "supportkit/engine/qobject_dispatch.h"
#include "supportkit/engine/script_run.h"
#include "supportkit/io/file.h"

#include <QMetaMethod>

using namespace Qt::StringLiterals;
using platform::AutomationError;
using platform::DispatchPtr;
using platform::HelperProcess;
using Kind = RunnerMessage::Kind;

namespace {

// Setting the stop flag wakes nobody, so the wait for the runner is cut into pieces of this
// length.
constexpr std::chrono::milliseconds betweenStopChecks{50};

// Some built-in functions, such as the search for a regular expression, never notice an interrupt.
constexpr std::chrono::seconds timeToStop{3};

QString describeEnd(HelperProcess::End end)
{
    switch (end) {
    case HelperProcess::End::Crashed:
        return u"The script has crashed the JavaScript engine, most likely by overflowing the call stack"_s;
    case HelperProcess::End::OutOfMemory:
        return scriptNeedsTooMuchMemory;
    case HelperProcess::End::Killed:
        break;
    }
    return u"The process that ran the script was killed"_s;
}

// Of the overloads that default arguments give a function, the runner learns the longest.
QVariantMap describeMembers(const QMetaObject &type)
{
    QVariantMap members;
    // Qt numbers inherited members first, so counting from the base's total skips what every
    // script object has.
    for (int i = FrameworkObject::staticMetaObject.methodCount(); i < type.methodCount(); ++i) {
        const QMetaMethod method = type.method(i);
        if (method.attributes() & QMetaMethod::Cloned)
            continue;
        QStringList parameters;
        for (const QByteArray &parameter : method.parameterTypes())
            parameters.append(QString::fromLatin1(parameter));
        members.insert(QString::fromLatin1(method.name()), parameters);
    }
    // A property has an invalid value where a function has a list, so it differs even from a
    // function without parameters.
    for (int i = FrameworkObject::staticMetaObject.propertyCount(); i < type.propertyCount(); ++i)
        members.insert(QString::fromLatin1(type.property(i).name()), {});
    return members;
}

} // namespace

// This may wait while a runner gets ready. When none can be had, the engine is still made, and its
// first request reports the failure.
JavaScriptEngine::JavaScriptEngine(std::shared_ptr<BaseFrameworkEnvironment> environment)
    : ScriptEngine(std::move(environment)), m_runner(RunnerPool::take())
{
}

JavaScriptEngine::~JavaScriptEngine()
{
    // The pool only wants a runner that waits for a request. That holds here, because ask ends
    // with an answer, sends nothing, or drops the runner.
    if (m_runner)
        RunnerPool::giveBack(std::move(m_runner));
}

void JavaScriptEngine::setObject(const QString &name, FrameworkObject &object)
{
    setVariable(name, QVariant::fromValue(wrapForScript(object)));
}

bool JavaScriptEngine::load(const QString &script, const QString &name)
{
    // Kept beyond this request, because errors in later calls are reported under this name too.
    m_scriptName = name;
    return ask({Kind::Load, {script, name}}).has_value();
}

QVariant JavaScriptEngine::evaluate(const QString &expression, const QString &name)
{
    m_scriptName = name;
    return ask({Kind::Evaluate, {expression, name}}).value_or(QVariant());
}

QVariant JavaScriptEngine::call(const QString &function, const QVariantList &arguments)
{
    QVariantList values;
    for (const QVariant &argument : arguments) {
        // Anything but a FrameworkObject gives null here and travels unchanged.
        auto *object = qobject_cast<FrameworkObject *>(argument.value<QObject *>());
        values.append(object ? toRunner(QVariant::fromValue(wrapForScript(*object)), object->objectName()) : argument);
    }
    return ask({Kind::Call, {function, QVariant(values)}}).value_or(QVariant());
}

QVariant JavaScriptEngine::variable(const QString &name)
{
    return ask({Kind::GetVariable, {name}}).value_or(QVariant());
}

void JavaScriptEngine::setVariable(const QString &name, const QVariant &value)
{
    // The answer carries nothing of use, but it must be read, or the next request would take it
    // for its own.
    ask({Kind::SetVariable, {name, toRunner(value)}});
}

// An idle runner says nothing, so there is only something to read when it has ended.
bool JavaScriptEngine::isLost() const
{
    // The pool has already read the runner's word that it is ready, so that can't be mistaken for
    // an end.
    return !m_runner || m_runner->channel().waitForMessage({});
}

// The conversation with the runner

std::optional<QVariant> JavaScriptEngine::ask(const RunnerMessage &request)
{
    // Cleared before Run begins, so that a flag found set afterwards means a stop that belongs to
    // this request.
    m_isInterrupted = false;
    m_killTime.reset();
    const Run run(*this);
    // Nothing has been sent yet, so the runner stays idle and fit for the next request.
    if (m_isInterrupted)
        return std::nullopt;
    for (bool isSent = send(request); isSent;) {
        const std::optional<RunnerMessage> message = receive();
        if (!message)
            break;
        if (message->kind == Kind::Done) {
            // The result is resolved before the ids are released, because it may refer to one of
            // those objects and would otherwise become null.
            const QVariant result = fromRunner(message->items.value(0));
            for (const QVariant &id : message->items.value(1).toList())
                m_objects.remove(id.toLongLong());
            // A result that comes after the stop is dropped, but the runner has answered and can
            // be kept.
            return m_isInterrupted ? std::nullopt : std::optional(result);
        }
        if (message->kind == Kind::Failed) {
            // Without a second item the line becomes 0, which stands for no line.
            report({message->items.value(0).toString(), m_scriptName, message->items.value(1).toInt()});
            return std::nullopt;
        }
        isSent = send(serve(*message));
    }
    reportLostRunner();
    return std::nullopt;
}

bool JavaScriptEngine::send(const RunnerMessage &message)
{
    if (!m_runner)
        return false;
    if (m_isInterrupted)
        m_runner->interrupt();
    return m_runner->channel().send(message.toBytes());
}

// Returns nothing when the runner has ended, or has not stopped in time.
std::optional<RunnerMessage> JavaScriptEngine::receive()
{
    do {
        // In a do loop, continue goes to the condition: without a stop, each pass is just one wait
        // of 50 ms.
        if (!m_isInterrupted)
            continue;
        const auto now = std::chrono::steady_clock::now();
        // Set at the first check after the stop and kept until the next ask, so a script that goes
        // on sending requests gains no time.
        m_killTime = m_killTime.value_or(now + timeToStop);
        if (now > *m_killTime)
            return std::nullopt;
        m_runner->interrupt();
    } while (!m_runner->channel().waitForMessage(betweenStopChecks));
    const std::optional<QByteArray> bytes = m_runner->channel().receive();
    // A wait also ends when the runner has ended; then there are no bytes to read.
    if (!bytes)
        return std::nullopt;
    return RunnerMessage::fromBytes(*bytes);
}

void JavaScriptEngine::reportLostRunner()
{
    // The end is asked for before reset deletes the runner. A runner that never started counts as
    // killed.
    const HelperProcess::End end = m_runner ? m_runner->finish() : HelperProcess::End::Killed;
    const QString reason = m_runner ? describeEnd(end) : u"The program NevaroScriptRunner can't be started, or was killed"_s;
    if (end == HelperProcess::End::Killed)
        platform::countLostAnswer();
    m_runner.reset();
    m_objects.clear();
    // Comes last, so that isLost is already true when onError is called.
    report({reason, m_scriptName});
}

// Requests of the script

RunnerMessage JavaScriptEngine::serve(const RunnerMessage &request)
{
    // Describe is still answered after a stop, since it only lists members.
    if (m_isInterrupted && request.kind != Kind::Describe)
        return {Kind::Throw, {u"The script was stopped"_s}};
    try {
        return {Kind::Reply, {toRunner(carryOut(request))}};
    } catch (const AutomationError &error) {
        // The script is waiting for an answer, so the error goes back as a message. Only its
        // description crosses, not its code.
        return {Kind::Throw, {error.description}};
    } catch (const std::bad_alloc &) {
        return {Kind::Throw, {u"Out of memory"_s}};
    }
}

QVariant JavaScriptEngine::carryOut(const RunnerMessage &request)
{
    const QVariant first = request.items.value(0);
    if (request.kind == Kind::Construct) {
        const ScriptClass *known = findScriptClass(first.toString());
        const QVariantList arguments = fromRunner(request.items.value(1)).toList();
        const DispatchPtr object = known ? createForScript(*known, environment(), arguments) : nullptr;
        // An unknown class, a class without a constructor and unsuitable arguments all end here.
        if (!object)
            throw AutomationError{vbUserError, {}, u"Can't create object '%1'"_s.arg(first.toString())};
        return QVariant::fromValue(object);
    }
    const DispatchPtr target = findTarget(first);
    if (request.kind == Kind::Invoke)
        return target->invoke(request.items.value(1).toString(), platform::Dispatch::Call,
                              fromRunner(request.items.value(2)).toList());
    // Null when the object has been destroyed; the answers below are then empty.
    QObject *const described = wrappedObject(QVariant::fromValue(target));
    if (request.kind == Kind::ReadLines) {
        auto *file = qobject_cast<ScriptFile *>(described);
        return file ? file->readLines() : QString();
    }
    return described ? describeMembers(*described->metaObject()) : QVariantMap();
}

// The object for a class's static functions is made for each use, so that it belongs to the call that runs now.
DispatchPtr JavaScriptEngine::findTarget(const QVariant &target) const
{
    // An id that has been released gives null and goes on to the class lookup.
    if (const DispatchPtr object = fromRunner(target).value<DispatchPtr>())
        return object;
    const ScriptClass *known = findScriptClass(target.toString());
    if (!known || !known->makeStatics)
        throw AutomationError{vbUserError, {}, u"The function was called without its object"_s};
    return wrapForScript(known->makeStatics(environment()));
}

QVariant JavaScriptEngine::toRunner(const QVariant &value, const QString &variable)
{
    if (value.metaType() != QMetaType::fromType<DispatchPtr>())
        return value;
    const QObject *object = wrappedObject(value);
    // A wrapper that is empty or has outlived its object reaches the script as null.
    if (!object)
        return QVariant::fromValue(nullptr);
    // Each crossing gets a new id, even for the same object. If a job went over as 1 and 2,
    // releasing 1 leaves 2 valid. Ids are not used again, so an old one can't reach another
    // object.
    m_objects.insert(++m_lastObjectId, value.value<DispatchPtr>());
    return QVariant::fromValue(ObjectReference{m_lastObjectId, QString::fromLatin1(object->metaObject()->className()), variable});
}

QVariant JavaScriptEngine::fromRunner(const QVariant &value) const
{
    if (value.metaType() == QMetaType::fromType<ObjectReference>())
        return QVariant::fromValue(m_objects.value(value.value<ObjectReference>().id));
    if (value.typeId() != QMetaType::QVariantList)
        return value;
    QVariantList items = value.toList();
    // Lists are followed to any depth, so a reference in a list within a list is resolved too.
    for (QVariant &item : items)
        item = fromRunner(item);
    return items;
}
