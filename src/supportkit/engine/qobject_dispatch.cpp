/*
 * Lets scripts use Qt objects through their meta-objects. A wrapper looks up a property or method
 * by name, converts the arguments to the parameter types, makes the call, and wraps an object that
 * comes back in the same way. It either borrows its object, and notices when that is destroyed, or
 * owns it. Functions leave their errors with RunningScript, from where they are taken after the
 * call and thrown.
 */
#include "supportkit/engine/qobject_dispatch.h"

#include "supportkit/base/framework_object.h"
#include "supportkit/engine/class_table.h"
#include "supportkit/environment/running_script.h"
#include "vbscript/errors.h"

#include <QMetaMethod>
#include <QPointer>

#include <array>

using namespace Qt::StringLiterals;

using platform::AutomationError;
using platform::Dispatch;
using platform::DispatchPtr;
using vbs::Error;

namespace {

// Qt passes at most this many arguments to a method.
constexpr int maxArguments = 10;

[[noreturn]] void raiseInScript(int code, const QString &description)
{
    throw AutomationError{code, u"Nevaro"_s, description};
}

[[noreturn]] void raiseInScript(Error error, const QString &description)
{
    raiseInScript(int(error), description);
}

// Must follow the call directly, or the error would be blamed on a later one.
void raiseErrorOfFunction()
{
    if (const QString error = RunningScript::takeError(); !error.isEmpty())
        raiseInScript(vbUserError, error);
}

class ObjectDispatch : public Dispatch
{
public:
    // When owned is not null, it must hold the same object as the reference.
    ObjectDispatch(FrameworkObject &object, std::unique_ptr<FrameworkObject> owned) : m_object(&object), m_owned(std::move(owned))
    {
    }
    QVariant invoke(const QString &member, Access access, const QVariantList &arguments) override;
    QObject *object() const { return m_object; }

private:
    bool findProperty(const QString &name, QMetaProperty &property) const;
    QMetaMethod findMethod(const QString &name, qsizetype arguments) const;
    QVariant call(const QMetaMethod &method, const QVariantList &arguments);

    // A persistent script may keep an object that its caller has destroyed.
    const QPointer<FrameworkObject> m_object;
    // Null for a borrowed object; otherwise the object goes with the last DispatchPtr to this
    // wrapper.
    const std::unique_ptr<FrameworkObject> m_owned;
};

// An argument as the parameter wants it; null and what was left out become its empty value.
QVariant converted(const QVariant &argument, QMetaType type)
{
    // Only what was left out is invalid: a variable without a value may stand among the values of a statement.
    if (type == QMetaType::fromType<QVariant>())
        return argument.isValid() ? argument : QVariant::fromValue(nullptr);
    // Comes before Qt's general conversion, which would write such values in its own way.
    if (type == QMetaType::fromType<QString>() && isWrittenAsInScript(argument))
        return textOf(argument);
    const auto dispatch = std::dynamic_pointer_cast<ObjectDispatch>(argument.value<DispatchPtr>());
    if (type.flags() & QMetaType::PointerToQObject) {
        // The cast gives null for an object of another class, and also for one that has been
        // destroyed; both are a mismatch. A null argument has no wrapper and arrives as a null
        // pointer.
        QObject *object = dispatch ? type.metaObject()->cast(dispatch->object()) : nullptr;
        if (dispatch && !object)
            raiseInScript(Error::TypeMismatch, u"Type mismatch"_s);
        return QVariant(type, &object);
    }
    QVariant value = argument;
    const bool isMissing = !argument.isValid() || argument.isNull();
    // A failed conversion still leaves an empty value of the wanted type, such as 0 for an int.
    // That is right for a missing argument; for others the failure is an error.
    if (!value.convert(type) && !isMissing)
        raiseInScript(Error::TypeMismatch, u"Type mismatch"_s);
    return value;
}

// Objects without a parent belong to whoever asked for them.
QVariant resultForScript(const QVariant &result)
{
    if (!(result.metaType().flags() & QMetaType::PointerToQObject))
        return result;
    auto *object = qobject_cast<FrameworkObject *>(result.value<QObject *>());
    // A null pointer ends here too, and becomes an empty wrapper.
    if (!object)
        return QVariant::fromValue(DispatchPtr());
    // A function that returns an object it means to keep must therefore give it a parent, or the
    // object is deleted with the wrapper.
    return QVariant::fromValue(object->parent() ? wrapForScript(*object)
                                                : wrapForScript(std::unique_ptr<FrameworkObject>(object)));
}

QVariant ObjectDispatch::invoke(const QString &member, Access access, const QVariantList &arguments)
{
    if (!m_object)
        raiseInScript(Error::ObjectNotSet, u"The object belongs to a call that has ended"_s);
    // VBScript asks for the value of an object in "x = job".
    if (member.isEmpty() && arguments.isEmpty())
        raiseInScript(Error::NoSuchMember, u"The object has no value of its own. Assign objects with Set"_s);
    // An access with arguments but no member is one to the default member: list(2) becomes
    // list.at(2).
    const QString name = member.isEmpty() ? u"at"_s : member;
    QMetaProperty property;
    // Properties are tried first, so one hides a method of the same name.
    if (findProperty(name, property)) {
        if (access == Call)
            return property.read(m_object);
        // A write that fails, as on a read-only property, goes on to the error for Set below.
        if (arguments.size() == 1 && property.write(m_object, arguments.first()))
            return {};
    }
    if (access == Set)
        raiseInScript(Error::NoSuchMember, u"Object doesn't support this property or method: '%1'"_s.arg(member));
    return call(findMethod(name, arguments.size()), arguments);
}

// The property is only meaningful when this returns true; otherwise it holds the last one looked
// at.
bool ObjectDispatch::findProperty(const QString &name, QMetaProperty &property) const
{
    const QMetaObject *meta = m_object->metaObject();
    for (int i = QObject::staticMetaObject.propertyCount(); i < meta->propertyCount(); ++i) {
        property = meta->property(i);
        if (name.compare(QLatin1StringView(property.name()), Qt::CaseInsensitive) == 0)
            return true;
    }
    return false;
}

QMetaMethod ObjectDispatch::findMethod(const QString &name, qsizetype arguments) const
{
    const QMetaObject *meta = m_object->metaObject();
    bool isKnown = false;
    for (int i = QObject::staticMetaObject.methodCount(); i < meta->methodCount(); ++i) {
        const QMetaMethod method = meta->method(i);
        if (name.compare(QLatin1StringView(method.name()), Qt::CaseInsensitive) != 0)
            continue;
        // Qt lists a method with default arguments once for each length, so f(a, b = 0) is found
        // with two arguments and with one. Of overloads with equal counts the first is taken.
        if (method.parameterCount() == arguments)
            return method;
        // Remembers that the name exists, so that the error can tell a wrong count from an unknown
        // member.
        isKnown = true;
    }
    if (isKnown)
        raiseInScript(Error::WrongArgumentCount, u"Wrong number of arguments: '%1'"_s.arg(name));
    raiseInScript(Error::NoSuchMember, u"Object doesn't support this property or method: '%1'"_s.arg(name));
}

QVariant ObjectDispatch::call(const QMetaMethod &method, const QVariantList &arguments)
{
    // Owns the converted arguments during the call, as the places below only point into it. A
    // mismatch throws before the function has run.
    QVariantList values;
    for (int i = 0; i < method.parameterCount(); ++i)
        values.append(converted(arguments[i], method.parameterMetaType(i)));
    const QMetaType resultType = method.returnMetaType();
    const bool isVariant = resultType == QMetaType::fromType<QVariant>();
    // Makes room of the right type for the function to write its result to.
    QVariant result = isVariant || resultType.id() == QMetaType::Void ? QVariant() : QVariant(resultType);

    // Place 0 is for the result and the arguments follow from 1. A QVariant is passed as itself,
    // any other type by the data inside its QVariant.
    std::array<void *, maxArguments + 1> places{isVariant ? &result : result.data()};
    for (int i = 0; i < method.parameterCount(); ++i) {
        const bool takesVariant = method.parameterMetaType(i) == QMetaType::fromType<QVariant>();
        places[size_t(i) + 1] = takesVariant ? static_cast<void *>(&values[i]) : values[i].data();
    }
    QMetaObject::metacall(m_object, QMetaObject::InvokeMetaMethod, method.methodIndex(), places.data());

    // Wrapped before the error is raised: if the function returned an object without a parent and
    // also failed, the wrapper deletes it when the exception leaves.
    const QVariant returned = resultForScript(result);
    raiseErrorOfFunction();
    return returned;
}

} // namespace

DispatchPtr wrapForScript(FrameworkObject &object)
{
    return std::make_shared<ObjectDispatch>(object, nullptr);
}

DispatchPtr wrapForScript(std::unique_ptr<FrameworkObject> object)
{
    // The pointer must not be null.
    FrameworkObject &target = *object;
    return std::make_shared<ObjectDispatch>(target, std::move(object));
}

DispatchPtr createForScript(const ScriptClass &type, const std::shared_ptr<BaseFrameworkEnvironment> &environment,
                            QVariantList arguments)
{
    // Constructors take plain QObject pointers, so wrappers among the arguments are opened first.
    for (QVariant &argument : arguments)
        if (QObject *object = wrappedObject(argument))
            argument = QVariant::fromValue(object);
    auto object = type.create ? type.create(environment, arguments) : nullptr;
    // A constructor that gave a reason is reported with it; only a silent refusal becomes null.
    raiseErrorOfFunction();
    return object ? wrapForScript(std::move(object)) : nullptr;
}

QObject *wrappedObject(const QVariant &value)
{
    const auto dispatch = std::dynamic_pointer_cast<ObjectDispatch>(value.value<DispatchPtr>());
    return dispatch ? dispatch->object() : nullptr;
}
