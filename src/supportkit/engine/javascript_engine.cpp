#include "supportkit/engine/javascript_engine.h"

#include "supportkit/base/framework_object.h"
#include "supportkit/base/javascript_value.h"
#include "supportkit/engine/class_table.h"
#include "supportkit/engine/script_run.h"
#include "supportkit/environment/framework_environment.h"

#include <QCoreApplication>
#include <QRegularExpression>

using namespace Qt::StringLiterals;

namespace {

// `new File(a, b)` asks the factory; static functions go to the object that has them.
const QString classMaker = QStringLiteral(R"((function (factory, name, statics, functions) {
    const make = function () { return factory.create(name, Array.prototype.slice.call(arguments)); };
    functions.forEach(f => { make[f] = function () { return statics[f].apply(statics, arguments); }; });
    return make;
}))");

// Qt counts calls against endless recursion only where a function of a script takes part. Without these wrappers an array that
// holds itself ends the process when it is written as text, and so do a generator that delegates to itself, a bound built-in
// function that reaches itself and a long chain of proxies. The other built-in functions stay as they are: wrapping them all
// would slow down every new engine, and their errors would no longer name the script's line.
const QString countedFunctions = QStringLiteral(R"((function () {
    const { apply, construct, defineProperty, getOwnPropertyDescriptor } = Reflect;
    const create = Object.create;
    const define = (owner, name, value) => defineProperty(owner, name, { value, writable: true, configurable: true });
    const counted = own => function () {
        "use strict";
        // A tail call would leave the frame that is counted.
        const result = apply(own, this, arguments);
        return result;
    };
    const count = (owner, ...names) => names.forEach(name => { owner[name] = counted(owner[name]); });
    count(Array.prototype, "join", "toLocaleString", "toString");
    count(Date.prototype, "toJSON");
    count(Error.prototype, "toString");
    count(Function.prototype, "apply");
    count(Reflect, "apply", "construct");
    count(RegExp.prototype, "toString");
    count(Object.getPrototypeOf(function* () {}).prototype, "next");
    defineProperty(RegExp.prototype, "flags", { get: counted(getOwnPropertyDescriptor(RegExp.prototype, "flags").get) });
    define(Array.prototype, "flat", function (depth = 1) {
        return this.reduce((all, item) => all.concat(Array.isArray(item) && depth >= 1 ? item.flat(depth - 1) : [item]), []);
    });

    // A bound function calls its target through a counted frame.
    const bind = Function.prototype.bind;
    Function.prototype.bind = function () {
        const target = this;
        if (typeof target !== "function")
            throw new TypeError("Only a function can be bound");
        const forward = function () {
            "use strict";
            const result = new.target ? construct(target, arguments) : apply(target, this, arguments);
            return result;
        };
        forward.prototype = target.prototype;
        define(forward, "length", target.length);
        define(forward, "name", target.name);
        return apply(bind, forward, arguments);
    };

    // Every proxy gets all traps. Each calls the script's trap, or else does what a proxy does without one.
    const traps = create(null);
    for (const name of ["apply", "construct", "defineProperty", "deleteProperty", "get", "getOwnPropertyDescriptor",
                        "getPrototypeOf", "has", "isExtensible", "ownKeys", "preventExtensions", "set", "setPrototypeOf"]) {
        const standard = Reflect[name];
        traps[name] = function () { return apply(this.handler[name] ?? standard, this.handler, arguments); };
    }
    const withAllTraps = handler => Object(handler) === handler ? create(traps, { handler: { value: handler } }) : handler;
    const NativeProxy = Proxy;
    const revocable = Proxy.revocable;
    Proxy = function (target, handler) { return new NativeProxy(target, withAllTraps(handler)); };
    Proxy.revocable = (target, handler) => apply(revocable, NativeProxy, [target, withAllTraps(handler)]);
})())");

// Qt ends the process when the garbage collector follows a long chain of objects, or a large array is spread into arguments,
// and one of these stacks runs over. They only reserve addresses until they are used.
void enlargeEngineStacks()
{
    const QByteArray size = QByteArray::number(128 * 1024 * 1024);
    qputenv("QV4_GC_MAX_STACK_SIZE", size);
    qputenv("QV4_JS_MAX_STACK_SIZE", size);
}
Q_CONSTRUCTOR_FUNCTION(enlargeEngineStacks)

// What a function throws may be anything, so its result and what it threw come back apart.
const QString callerText = QStringLiteral(R"((function (f, list) {
    try { return { value: f.apply(null, list) }; } catch (thrown) { return { thrown: thrown }; }
}))");

// Appended to every script. What a script declares with let or const is visible only from inside its own text.
const QString lookUpText = u"\n;(function () { return eval(arguments[0]); })"_s;

// Objects that no value refers to any more wait for an event loop, which threads of jobs do not have.
void deleteReleasedObjects()
{
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}

} // namespace

// What a constructor function of a script reaches.
class ScriptObjectFactory : public QObject
{
    Q_OBJECT
public:
    explicit ScriptObjectFactory(JavaScriptEngine &engine) : m_engine(engine) {}

    Q_INVOKABLE QObject *create(const QString &name, const QJSValue &arguments)
    {
        const QVariantList values = plainVariant(QVariant::fromValue(arguments)).toList();
        if (m_engine.hasPendingError())
            return nullptr;
        return m_engine.createObject(name, values);
    }

private:
    JavaScriptEngine &m_engine;
};

JavaScriptEngine::JavaScriptEngine(std::shared_ptr<BaseFrameworkEnvironment> environment)
    : m_environment(std::move(environment)), m_factory(std::make_unique<ScriptObjectFactory>(*this)),
      m_caller(m_engine.evaluate(callerText))
{
    QJSEngine::setObjectOwnership(m_factory.get(), QJSEngine::CppOwnership);
    m_engine.evaluate(countedFunctions);
    addClasses();
}

JavaScriptEngine::~JavaScriptEngine()
{
    m_caller = {};
    m_lookUp = {};
    deleteReleasedObjects();
}

void JavaScriptEngine::addClasses()
{
    const QJSValue factory = m_engine.newQObject(m_factory.get());
    const QJSValue maker = m_engine.evaluate(classMaker);
    for (const ScriptClass &entry : scriptClasses()) {
        QJSValue statics;
        QStringList functions;
        if (entry.makeStatics) {
            auto &object = m_statics[entry.name] = entry.makeStatics(m_environment);
            QJSEngine::setObjectOwnership(object.get(), QJSEngine::CppOwnership);
            statics = m_engine.newQObject(object.get());
            functions = scriptFunctions(*entry.statics, FrameworkObject::staticMetaObject);
        }
        m_engine.globalObject().setProperty(
            entry.name, maker.call({factory, QString(entry.name), statics, m_engine.toScriptValue(functions)}));
    }
}

FrameworkObject *JavaScriptEngine::createObject(const QString &name, const QVariantList &arguments)
{
    const ScriptClass *known = findScriptClass(name);
    auto object = known && known->create ? known->create(m_environment, arguments) : nullptr;
    if (!object && !m_engine.hasError())
        throwError(u"Can't create object '%1'"_s.arg(name));
    // The script owns the object from now on.
    return object.release();
}

void JavaScriptEngine::setEnvironment(std::shared_ptr<BaseFrameworkEnvironment> environment)
{
    m_environment = std::move(environment);
    for (const auto &[name, object] : m_statics)
        object->setEnvironment(m_environment);
}

void JavaScriptEngine::setObject(const QString &name, FrameworkObject &object)
{
    QJSEngine::setObjectOwnership(&object, QJSEngine::CppOwnership);
    m_engine.globalObject().setProperty(name, m_engine.newQObject(&object));
}

// Running

QJSValue JavaScriptEngine::evaluateReporting(const QString &text, const QString &name, bool &succeeded)
{
    m_engine.setInterrupted(false);
    QStringList trace;
    const Run run(*this, m_environment);
    const QJSValue result = m_engine.evaluate(text, name, 1, &trace);
    succeeded = !result.isError() && trace.isEmpty();
    if (!succeeded)
        reportThrown(result, name, trace.value(0).section(u':', 1, 1).toInt());
    return result;
}

bool JavaScriptEngine::load(const QString &script, const QString &name)
{
    m_scriptName = name;
    m_scriptText = script;
    bool succeeded = false;
    m_lookUp = evaluateReporting(script + lookUpText, name, succeeded);
    return succeeded;
}

QVariant JavaScriptEngine::evaluate(const QString &expression, const QString &name)
{
    bool succeeded = false;
    const QJSValue result = evaluateReporting(expression, name, succeeded);
    if (!succeeded)
        return {};
    // Converting the result may call getters of the script.
    const Run run(*this, m_environment);
    return variantReporting(result);
}

QVariant JavaScriptEngine::call(const QString &name, const QVariantList &arguments)
{
    m_engine.setInterrupted(false);
    const QJSValue function = find(name);
    if (!function.isCallable()) {
        report({u"Function '%1' is not defined"_s.arg(name), m_scriptName});
        return {};
    }
    QJSValue list = m_engine.newArray(uint(arguments.size()));
    for (qsizetype i = 0; i < arguments.size(); ++i) {
        if (auto *object = qobject_cast<FrameworkObject *>(arguments[i].value<QObject *>()))
            setObject(object->objectName(), *object);
        list.setProperty(quint32(i), m_engine.toScriptValue(arguments[i]));
    }
    QVariant value;
    {
        const Run run(*this, m_environment);
        const QJSValue result = m_caller.call({function, list});
        if (result.hasProperty(u"thrown"_s) || result.isError())
            reportThrown(result.isError() ? result : result.property(u"thrown"_s), m_scriptName);
        else
            value = variantReporting(result.property(u"value"_s));
    }
    deleteReleasedObjects();
    return value;
}

// Packages are accepted whatever the letter case of their functions.
QJSValue JavaScriptEngine::find(const QString &function) const
{
    if (const QJSValue exact = lookUp(function); exact.isCallable())
        return exact;
    for (const QRegularExpressionMatch &spelling :
         QRegularExpression(function, QRegularExpression::CaseInsensitiveOption).globalMatch(m_scriptText))
        if (const QJSValue value = lookUp(spelling.captured()); value.isCallable())
            return value;
    return {};
}

QJSValue JavaScriptEngine::lookUp(const QString &name) const
{
    return m_lookUp.call({u"typeof %1 === 'undefined' ? undefined : %1"_s.arg(name)});
}

QVariant JavaScriptEngine::variantReporting(const QJSValue &value) const
{
    const std::optional<QVariant> converted = variantFromJavaScript(value);
    if (!converted)
        report({valueTooComplex, m_scriptName});
    return converted.value_or(QVariant());
}

void JavaScriptEngine::interrupt()
{
    m_engine.setInterrupted(true);
}

void JavaScriptEngine::throwError(const QString &text)
{
    m_engine.throwError(text);
}

void JavaScriptEngine::reportThrown(const QJSValue &thrown, const QString &script, int line) const
{
    if (m_engine.isInterrupted())
        return;
    // Qt puts the address of a script object into its error texts.
    static const QRegularExpression address(u"\\(0x[0-9a-f]+(, \"[^\"]*\")?\\)"_s);
    const QJSValue place = thrown.property(u"lineNumber"_s);
    if (place.isNumber())
        line = place.toInt();
    // A script that breaks off fails in the line that was appended to it.
    if (!m_scriptText.isEmpty())
        line = qMin(line, int(m_scriptText.count(u'\n')) + 1);
    report({thrown.toString().remove(address), script, line});
}

// Variables

QVariant JavaScriptEngine::variable(const QString &name) const
{
    return variantReporting(lookUp(name));
}

void JavaScriptEngine::setVariable(const QString &name, const QVariant &value)
{
    m_engine.globalObject().setProperty(name, m_engine.toScriptValue(value));
}

#include "javascript_engine.moc"
