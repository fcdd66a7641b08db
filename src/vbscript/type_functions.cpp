// Functions that convert values, tell their types, and measure arrays.
#include "vbscript/builtins.h"

using namespace Qt::StringLiterals;

namespace vbs {

namespace {

// Finds the name in steps: an empty object reference is "Nothing", an Object tells its own name,
// and other objects fall through to the table as "Object".
Value nameOfType(const BuiltinCall &call)
{
    static const QHash<Type, QString> names{
        {Type::Empty, u"Empty"_s},    {Type::Null, u"Null"_s},     {Type::Integer, u"Integer"_s},   {Type::Long, u"Long"_s},
        {Type::Single, u"Single"_s},  {Type::Double, u"Double"_s}, {Type::Currency, u"Currency"_s}, {Type::Date, u"Date"_s},
        {Type::String, u"String"_s},  {Type::Object, u"Object"_s}, {Type::Boolean, u"Boolean"_s},   {Type::Byte, u"Byte"_s},
        {Type::Array, u"Variant()"_s}};
    const Value &value = call.arguments[0];
    if (value.isObject()) {
        const platform::DispatchPtr &object = value.as<platform::DispatchPtr>();
        if (!object)
            return u"Nothing"_s;
        if (const auto *own = dynamic_cast<const Object *>(object.get()))
            return own->typeName();
    }
    return names.value(typeOf(value));
}

// An object with a default value has the type of that.
Value numberOfType(const BuiltinCall &call)
{
    const Value &value = call.arguments[0];
    if (value.isObject()) {
        // An object without a default value makes plainValue fail, and then counts as an object
        // itself. Interrupted is no Failure, so a request to stop still gets through.
        try {
            return qint32(typeOf(plainValue(value)));
        } catch (const Failure &) {
            return qint32(Type::Object);
        }
    }
    return qint32(typeOf(value));
}

// The target type sets rounding and range. As Integer, 2.5 becomes 2 and 3.5 becomes 4, because
// halves go to the even neighbour, while 40000 fails with an overflow.
template<Type type>
Value convertNumber(const BuiltinCall &call)
{
    return numberAs(type, call.number(0));
}

// True has all its bits set.
Value convertToByte(const BuiltinCall &call)
{
    // The default value of an object is fetched first, so that a Boolean in it is noticed too.
    // True is -1 and becomes 255 here, whereas the number -1 is out of range and fails.
    const Value value = plainValue(call.arguments[0]);
    return numberAs(Type::Byte, value.is<bool>() ? quint8(toInteger(value)) : toNumber(value));
}

// Looks only at what the value holds and not at an object's default value. An empty object
// reference therefore still counts as an object.
template<class Kind>
Value isOfKind(const BuiltinCall &call)
{
    return call.arguments[0].is<Kind>();
}

// Null, dates and objects are not numeric, but Empty is. Text is judged by readNumber, so "&HFF"
// and "1,234" pass, while "true" does not, although toNumber accepts it.
Value isNumeric(const BuiltinCall &call)
{
    const Value &value = call.arguments[0];
    return value.is<Empty>() || value.is<bool>() || value.is<qint32>() || value.is<double>() ||
           (value.is<QString>() && readNumber(value.as<QString>()));
}

Value isDate(const BuiltinCall &call)
{
    // A plain number is no date here, even though toDate would convert it.
    const Value &value = call.arguments[0];
    return value.is<Date>() || (value.is<QString>() && readDate(value.as<QString>()));
}

Value makeArray(const BuiltinCall &call)
{
    std::vector<Value> items;
    // Items go through storable, as in an assignment to a variable. A call without arguments gives
    // an empty array.
    for (const Value &item : call.arguments)
        items.push_back(storable(item));
    return ArrayData::fromValues(std::move(items));
}

// Dimensions count from 1, and the first is taken when none is given. An array without dimensions
// fails for whichever is asked. The result is a number of elements, so ubound takes one off, and a
// size of 0 gives -1.
int sizeOfDimension(const BuiltinCall &call)
{
    const std::vector<int> &sizes = call.array(0).sizes;
    const int dimension = call.integer(1, 1);
    if (dimension < 1 || dimension > int(sizes.size()))
        fail(Error::SubscriptOutOfRange);
    return sizes[size_t(dimension) - 1];
}

// Always 0, but only for a dimension that exists.
Value lowestIndex(const BuiltinCall &call)
{
    // Called only for its check; the size itself doesn't matter.
    sizeOfDimension(call);
    return numberAs(Type::Long, 0);
}

} // namespace

const BuiltinTable &typeFunctions()
{
    using Call = const BuiltinCall &;
    // The pair of numbers is the least and greatest count of arguments; SIZE_MAX leaves array
    // without an upper limit.
    static const BuiltinTable table{
        {u"array"_s, {0, SIZE_MAX, makeArray}},
        {u"cbool"_s, {1, 1, [](Call call) { return Value(toBool(call.arguments[0])); }}},
        {u"cbyte"_s, {1, 1, convertToByte}},
        {u"ccur"_s, {1, 1, convertNumber<Type::Currency>}},
        {u"cdate"_s, {1, 1, [](Call call) { return Value(toDate(call.arguments[0])); }}},
        {u"cdbl"_s, {1, 1, convertNumber<Type::Double>}},
        {u"cint"_s, {1, 1, convertNumber<Type::Integer>}},
        {u"clng"_s, {1, 1, convertNumber<Type::Long>}},
        {u"csng"_s, {1, 1, convertNumber<Type::Single>}},
        {u"cstr"_s, {1, 1, [](Call call) { return Value(call.text(0)); }}},
        {u"isarray"_s, {1, 1, isOfKind<Array>}},
        {u"isdate"_s, {1, 1, isDate}},
        {u"isempty"_s, {1, 1, isOfKind<Empty>}},
        {u"isnull"_s, {1, 1, isOfKind<Null>}},
        {u"isnumeric"_s, {1, 1, isNumeric}},
        {u"isobject"_s, {1, 1, isOfKind<platform::DispatchPtr>}},
        {u"lbound"_s, {1, 2, lowestIndex}},
        {u"typename"_s, {1, 1, nameOfType}},
        {u"ubound"_s, {1, 2, [](Call call) { return numberAs(Type::Long, sizeOfDimension(call) - 1); }}},
        {u"vartype"_s, {1, 1, numberOfType}},
    };
    return table;
}

} // namespace vbs
