#include "scriptrunner/session.h"

#include "platform/helper_process.h"

#include <QCoreApplication>
#include <QJSValueIterator>
#include <QRegularExpression>

#include <atomic>
#include <cmath>

using namespace Qt::StringLiterals;
using Kind = RunnerMessage::Kind;

namespace {

// Compiled when the program is built, because each script begins with a new engine.
const QString preludeName = u"prelude.mjs"_s;

// Appended to every script. What a script declares with let or const is visible only from inside its own text, and under "use
// strict" not for the eval() of a plain function.
const QString lookUpText = u"\n;new Function('return eval(arguments[0])')"_s;

const QString handleName = u"object of the server"_s;
const QString valueTooComplex = u"The value is nested too deeply or has too many items"_s;

std::atomic<QJSEngine *> runningEngine = nullptr;

// The hidden part of a stand-in. The garbage collector deletes it when no value refers to the stand-in any more.
class ObjectHandle : public QObject
{
public:
    ObjectHandle(const ObjectReference &reference, QVariantList &released) : reference(reference), m_released(released) {}
    ~ObjectHandle() override { m_released.append(reference.id); }

    const ObjectReference reference;

private:
    QVariantList &m_released;
};

// As a double, a whole number such as the size of a large file would be written with an exponent.
QVariant numberForServer(double number)
{
    constexpr double largestExactWhole = 1LL << std::numeric_limits<double>::digits;
    if (number == std::trunc(number) && std::abs(number) <= largestExactWhole)
        return qint64(number);
    return number;
}

// Turns one value of a script into one for the server, which must not be made to exhaust its own stack or memory.
class ValueReader
{
public:
    // Returns nothing for a value that is too large, or that holds itself.
    std::optional<QVariant> read(const QJSValue &value)
    {
        QVariant result = readAt(value, 0);
        if (m_itemsLeft < 0)
            return std::nullopt;
        return result;
    }

private:
    static constexpr int deepestValue = 100;
    static constexpr qint64 mostItems = 1'000'000;

    QVariant readAt(const QJSValue &value, int depth)
    {
        if (depth > deepestValue)
            m_itemsLeft = 0;
        if (--m_itemsLeft < 0 || value.isCallable())
            return {};
        if (value.isNumber())
            return numberForServer(value.toNumber());
        if (value.isString() || value.isBool() || value.isNull() || value.isDate())
            return value.toVariant();
        if (!value.isObject())
            return {};
        if (value.isArray())
            return readItems(value, depth + 1);
        if (const auto *handle = dynamic_cast<ObjectHandle *>(value.property(handleName).toQObject()))
            return QVariant::fromValue(handle->reference);
        if (value.isError() || value.isRegExp())
            return value.toString();
        // What "new String(text)" makes is an object that stands for the text.
        if (const QJSValue plain = value.property(u"valueOf"_s).callWithInstance(value);
            plain.isString() || plain.isNumber() || plain.isBool())
            return readAt(plain, depth + 1);
        return readProperties(value, depth + 1);
    }

    QVariantList readItems(const QJSValue &array, int depth)
    {
        QVariantList items;
        const quint32 length = array.property(u"length"_s).toUInt();
        for (quint32 i = 0; i < length && m_itemsLeft >= 0; ++i)
            items.append(readAt(array.property(i), depth));
        return items;
    }

    QVariantMap readProperties(const QJSValue &object, int depth)
    {
        QVariantMap properties;
        for (QJSValueIterator property(object); m_itemsLeft >= 0 && property.next();)
            properties.insert(property.name(), readAt(property.value(), depth));
        return properties;
    }

    qint64 m_itemsLeft = mostItems;
};

// The innermost line of the script itself on an error's stack, whose lines read "function@file:line"; 0 when there is none.
int lineInScript(const QJSValue &error)
{
    for (const QString &frame : error.property(u"stack"_s).toString().split(u'\n')) {
        const int line = frame.section(u':', -1).toInt();
        if (line > 0 && !frame.section(u':', 0, -2).endsWith(preludeName))
            return line;
    }
    return 0;
}

} // namespace

void Server::send(const RunnerMessage &message)
{
    if (!m_channel.send(message.toBytes()))
        std::_Exit(EXIT_SUCCESS);
}

RunnerMessage Server::receive()
{
    const std::optional<QByteArray> bytes = m_channel.receive();
    if (!bytes)
        std::_Exit(EXIT_SUCCESS);
    return RunnerMessage::fromBytes(*bytes);
}

Session::Session(Server &server) : m_server(server)
{
    QJSEngine::setObjectOwnership(this, QJSEngine::CppOwnership);
    m_prelude = m_engine.importModule(u":/"_s + preludeName)
                    .property(u"default"_s)
                    .call({m_engine.newQObject(this), m_engine.globalObject(), toScript(server.classes), handleName});
    for (const QString &type : server.usualTypes)
        m_prototypes.insert(type, makePrototype(type, server.descriptions.value(type)));
    runningEngine = &m_engine;
}

Session::~Session()
{
    m_server.usualTypes = m_prototypes.keys();
    runningEngine = nullptr;
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}

void Session::interrupt()
{
    if (QJSEngine *engine = runningEngine)
        engine->setInterrupted(true);
}

// Requests of the server

void Session::run()
{
    m_server.send({Kind::Ready, {}});
    for (RunnerMessage request = m_server.receive(); request.kind != Kind::Reset; request = m_server.receive()) {
        m_engine.setInterrupted(false);
        m_server.send(answer(request));
    }
}

RunnerMessage Session::answer(const RunnerMessage &request)
{
    const QString first = request.items.value(0).toString();
    const QVariant second = request.items.value(1);
    if (request.kind == Kind::Load)
        return load(first, second.toString());
    if (request.kind == Kind::Call)
        return call(first, second.toList());
    if (request.kind == Kind::GetVariable)
        return done(lookUp(first));
    if (request.kind == Kind::SetVariable) {
        m_engine.globalObject().setProperty(first, toScript(second));
        return done({});
    }
    QJSValue result;
    return evaluate(first, second.toString(), result);
}

RunnerMessage Session::load(const QString &text, const QString &name)
{
    m_scriptText = text;
    // An element may keep it from one call to the next. An expression, which is not loaded, has no such variable.
    m_engine.globalObject().setProperty(u"persistent"_s, u""_s);
    return evaluate(text + lookUpText, name, m_lookUp);
}

RunnerMessage Session::evaluate(const QString &text, const QString &name, QJSValue &result)
{
    QStringList trace;
    result = m_engine.evaluate(text, name, 1, &trace);
    if (result.isError() || !trace.isEmpty())
        return failed(result, trace.value(0).section(u':', 1, 1).toInt());
    return done(result);
}

RunnerMessage Session::call(const QString &name, const QVariantList &arguments)
{
    const QJSValue function = findFunction(name);
    if (!function.isCallable())
        return {Kind::Failed, {u"Function '%1' is not defined"_s.arg(name), 0}};
    const QJSValue result = m_prelude.property(u"call"_s).call({function, toScript(arguments)});
    if (result.isError())
        return failed(result);
    if (result.hasOwnProperty(u"thrown"_s))
        return failed(result.property(u"thrown"_s));
    return done(result.property(u"value"_s));
}

// Packages are accepted whatever the letter case of their functions.
QJSValue Session::findFunction(const QString &name)
{
    if (const QJSValue exact = lookUp(name); exact.isCallable())
        return exact;
    for (const QRegularExpressionMatch &spelling :
         QRegularExpression(name, QRegularExpression::CaseInsensitiveOption).globalMatch(m_scriptText))
        if (const QJSValue value = lookUp(spelling.captured()); value.isCallable())
            return value;
    return {};
}

QJSValue Session::lookUp(const QString &name)
{
    return m_lookUp.call({u"typeof %1 === 'undefined' ? undefined : %1"_s.arg(name)});
}

RunnerMessage Session::done(const QJSValue &result)
{
    const std::optional<QVariant> value = ValueReader().read(result);
    if (!value)
        return {Kind::Failed, {valueTooComplex, 0}};
    // The garbage collector leaves the deletion of handles to an event loop, and the runner has none.
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    return {Kind::Done, {*value, QVariant(std::exchange(m_released, {}))}};
}

RunnerMessage Session::failed(const QJSValue &thrown, int line) const
{
    if (const QJSValue place = thrown.property(u"lineNumber"_s); place.isNumber())
        line = place.toInt();
    if (thrown.property(u"fileName"_s).toString().endsWith(preludeName))
        line = lineInScript(thrown);
    // A script that breaks off fails in the line that was appended to it.
    if (!m_scriptText.isEmpty())
        line = qMin(line, int(m_scriptText.count(u'\n')) + 1);
    return {Kind::Failed, {thrown.toString(), line}};
}

// Requests of the script

QJSValue Session::construct(const QString &className, const QJSValue &arguments)
{
    return askServer(Kind::Construct, {className}, arguments);
}

QJSValue Session::invoke(const QJSValue &target, const QString &member, const QJSValue &arguments)
{
    return askServer(Kind::Invoke, {ValueReader().read(target).value_or(QVariant()), member}, arguments);
}

QJSValue Session::readLines(const QJSValue &file)
{
    return askServer(Kind::ReadLines, {ValueReader().read(file).value_or(QVariant())}, {});
}

QJSValue Session::staticParameters(const QString &className, const QString &function)
{
    return toScript(describe(className + u" class"_s, className).value(function));
}

QJSValue Session::askServer(Kind kind, QVariantList items, const QJSValue &arguments)
{
    const std::optional<QVariant> values = ValueReader().read(arguments);
    if (!values)
        return throwError(valueTooComplex);
    items.append(*values);
    m_server.send({kind, items});
    const RunnerMessage reply = m_server.receive();
    if (reply.kind == Kind::Throw)
        return throwError(reply.items.value(0).toString());
    return toScript(reply.items.value(0));
}

QJSValue Session::throwError(const QString &message)
{
    m_engine.throwError(message);
    return {};
}

const QVariantMap &Session::describe(const QString &type, const QVariant &target)
{
    QVariantMap &members = m_server.descriptions[type];
    if (members.isEmpty()) {
        m_server.send({Kind::Describe, {target}});
        members = m_server.receive().items.value(0).toMap();
    }
    return members;
}

QJSValue Session::toScript(const QVariant &value)
{
    if (value.metaType() == QMetaType::fromType<ObjectReference>())
        return makeStandIn(value.value<ObjectReference>());
    if (value.typeId() == QMetaType::QVariantList || value.typeId() == QMetaType::QStringList) {
        QJSValue array = m_engine.newArray();
        for (quint32 index = 0; const QVariant &item : value.toList())
            array.setProperty(index++, toScript(item));
        return array;
    }
    if (value.typeId() == QMetaType::QVariantMap) {
        QJSValue object = m_engine.newObject();
        const QVariantMap properties = value.toMap();
        for (const auto &[name, item] : properties.asKeyValueRange())
            object.setProperty(name, toScript(item));
        return object;
    }
    return m_engine.toScriptValue(value);
}

QJSValue Session::makeStandIn(const ObjectReference &reference)
{
    QJSValue prototype = m_prototypes.value(reference.type);
    if (!prototype.isObject() || prototype.isError()) {
        prototype = makePrototype(reference.type, describe(reference.type, QVariant::fromValue(reference)));
        m_prototypes.insert(reference.type, prototype);
    }
    const QJSValue handle = m_engine.newQObject(new ObjectHandle(reference, m_released));
    const QJSValue standIn = m_prelude.property(u"makeStandIn"_s).call({prototype, handle});
    if (!reference.variable.isEmpty())
        m_engine.globalObject().setProperty(reference.variable, standIn);
    return standIn;
}

QJSValue Session::makePrototype(const QString &type, const QVariantMap &members)
{
    return m_prelude.property(u"makePrototype"_s).call({type, toScript(members)});
}
