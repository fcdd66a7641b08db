#include "supportkit/engine/javascript_engine.h"

#include "supportkit/base/framework_object.h"
#include "supportkit/engine/class_table.h"
#include "supportkit/engine/script_run.h"
#include "supportkit/environment/framework_environment.h"

#include <QCoreApplication>
#include <QJSValueIterator>
#include <QRegularExpression>

namespace {

// `new File(a, b)` asks the factory; static functions go to the object that has them.
const QString classMaker = QStringLiteral(R"((function (factory, name, statics, functions) {
    const make = function () { return factory.create(name, Array.prototype.slice.call(arguments)); };
    functions.forEach(f => { make[f] = function () { return statics[f].apply(statics, arguments); }; });
    return make;
}))");

// Qt counts calls against endless recursion only where a function of a script takes part. Without these, an array that holds
// itself ends the process as soon as it is written as text.
const QString countedArrayFunctions = QStringLiteral(R"((function () {
    const own = Array.prototype;
    const join = own.join, toLocaleString = own.toLocaleString;
    const counted = {
        join: function (separator) { return join.call(this, separator); },
        toLocaleString: function () { return toLocaleString.call(this); },
        flat: function (depth = 1) {
            return this.reduce((all, item) => all.concat(Array.isArray(item) && depth >= 1 ? item.flat(depth - 1) : [item]), []);
        }
    };
    for (const name in counted)
        Object.defineProperty(own, name, { value: counted[name], writable: true, configurable: true });
})())");

// What a function throws may be anything, so its result and what it threw come back apart.
const QString callerText = QStringLiteral(R"((function (f, list) {
    try { return { value: f.apply(null, list) }; } catch (thrown) { return { thrown: thrown }; }
}))");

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
        QVariantList values;
        for (quint32 i = 0; i < arguments.property(QStringLiteral("length")).toUInt(); ++i)
            values.append(arguments.property(i).toVariant());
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
    m_engine.evaluate(countedArrayFunctions);
    addClasses();
}

JavaScriptEngine::~JavaScriptEngine()
{
    m_caller = {};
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
        throwError(QStringLiteral("Can't create object '%1'").arg(name));
    return object.release(); // the script's from now on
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
    bool succeeded = false;
    evaluateReporting(script, name, succeeded);
    return succeeded;
}

QVariant JavaScriptEngine::evaluate(const QString &expression, const QString &name)
{
    bool succeeded = false;
    const QVariant value = evaluateReporting(expression, name, succeeded).toVariant();
    deleteReleasedObjects();
    return succeeded ? value : QVariant();
}

QVariant JavaScriptEngine::call(const QString &name, const QVariantList &arguments)
{
    m_engine.setInterrupted(false);
    const QJSValue function = find(name);
    if (!function.isCallable()) {
        report({QStringLiteral("Function '%1' is not defined").arg(name), m_scriptName});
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
        if (result.hasProperty(QStringLiteral("thrown")) || result.isError())
            reportThrown(result.isError() ? result : result.property(QStringLiteral("thrown")), m_scriptName);
        else
            value = result.property(QStringLiteral("value")).toVariant();
    }
    deleteReleasedObjects();
    return value;
}

// Packages are accepted whatever the letter case of their functions.
QJSValue JavaScriptEngine::find(const QString &function) const
{
    const QJSValue exact = m_engine.evaluate(QStringLiteral("typeof %1 === 'function' ? %1 : undefined").arg(function));
    if (exact.isCallable())
        return exact;
    for (QJSValueIterator entry(m_engine.globalObject()); entry.next();)
        if (entry.name().compare(function, Qt::CaseInsensitive) == 0)
            return entry.value();
    return {};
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
    static const QRegularExpression address(QStringLiteral("\\(0x[0-9a-f]+(, \"[^\"]*\")?\\)")); // of one of our objects
    const QJSValue place = thrown.property(QStringLiteral("lineNumber"));
    report({thrown.toString().remove(address), script, place.isNumber() ? place.toInt() : line});
}

// Variables

QVariant JavaScriptEngine::variable(const QString &name) const
{
    return m_engine.evaluate(QStringLiteral("typeof %1 === 'undefined' ? undefined : %1").arg(name)).toVariant();
}

void JavaScriptEngine::setVariable(const QString &name, const QVariant &value)
{
    m_engine.globalObject().setProperty(name, m_engine.toScriptValue(value));
}

#include "javascript_engine.moc"
