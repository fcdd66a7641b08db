/*
 * Routes each use of a member, array element or variable to the place that can serve it. The
 * language's own objects are called directly with cells, while objects of the host get converted
 * variants. In the other direction, invoke lets the host call the language's objects. Both borders
 * also translate errors, between Failure and platform::AutomationError.
 */
#include "vbscript/object.h"

#include "vbscript/stop_scope.h"

namespace vbs {

std::vector<Value> Object::items() const
{
    fail(Error::NotACollection);
}

QVariant Object::invoke(const QString &member, Access access, const QVariantList &arguments)
{
    try {
        Cells cells;
        for (const QVariant &argument : arguments)
            cells.push_back(temporary(fromVariant(argument)));
        // A Let finds the new value in the last argument, so there must be at least one.
        if (access == Set && cells.empty())
            fail(Error::WrongArgumentCount);
        return toVariant(use(member.toLower(), access == Set ? Use::Let : Use::Get, cells));
    } catch (const Failure &failure) {
        throw platform::AutomationError{failure.code, failure.source, failure.description};
    }
}

Cell temporary(Value value)
{
    return std::make_shared<Value>(storable(std::move(value)));
}

void requireArguments(const Cells &arguments, size_t count)
{
    if (arguments.size() != count)
        fail(Error::WrongArgumentCount);
}

Value useMember(const platform::DispatchPtr &object, const QString &member, Use how, const Cells &arguments)
{
    if (!object)
        fail(Error::ObjectNotSet);
    // The cells go through as they are, so the member can still change what was passed to it.
    if (auto *own = dynamic_cast<Object *>(object.get()))
        return own->use(member, how, arguments);
    stopIfRequested();
    QVariantList variants;
    for (const Cell &argument : arguments)
        variants.append(toVariant(*argument));
    try {
        // The host knows only one way to assign, so Let and Set look the same to it.
        return fromVariant(object->invoke(member, how == Use::Get ? Object::Call : Object::Set, variants));
    } catch (const platform::AutomationError &error) {
        throw Failure{error.code, error.description, error.source};
    }
}

Value useItem(Value container, Use how, const Cells &arguments)
{
    if (container.isObject())
        return useMember(container.as<platform::DispatchPtr>(), {}, how, arguments);
    if (!container.is<Array>())
        fail(Error::TypeMismatch);
    if (how != Use::Get) {
        // "list(1, 2) = x" arrives as 1, 2, x: the last cell is the value and those before it are
        // the indexes. The container is a copy, but its array is shared, so the write reaches the
        // script's own array.
        Value value = storable(*arguments.back());
        *elementOf(container.as<Array>(), Cells(arguments.begin(), arguments.end() - 1)) = std::move(value);
        return {};
    }
    // "f list()" passes the whole list.
    if (arguments.empty())
        return container;
    return *elementOf(container.as<Array>(), arguments);
}

Value useVariable(const Cell &variable, Use how, const Cells &arguments)
{
    // Let and Set must bring at least the new value, or this subtraction wraps around.
    const size_t indexCount = how == Use::Get ? arguments.size() : arguments.size() - 1;
    if (indexCount > 0)
        return useItem(*variable, how, arguments);
    if (how == Use::Get)
        return *variable;
    *variable = storable(*arguments.back());
    return {};
}

Cell elementOf(const Array &array, const Cells &indexes)
{
    std::vector<int> numbers;
    for (const Cell &index : indexes)
        numbers.push_back(toInteger(*index));
    // The cell points into the array's items and shares ownership of the array, so the array lives
    // on while the element is in use.
    return Cell(array, &array->items[array->position(numbers)]);
}

Value plainValue(Value value)
{
    if (!value.isObject())
        return value;
    Value plain = useMember(value.as<platform::DispatchPtr>(), {}, Use::Get);
    // Only one step is taken: a default member that gives another object is an error, so callers
    // never get an object back.
    if (plain.isObject())
        fail(Error::NoSuchMember);
    return plain;
}

} // namespace vbs
