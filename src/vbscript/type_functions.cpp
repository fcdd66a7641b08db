#include "vbscript/builtins.h"

#include "vbscript/evaluator.h"

namespace vbs {

namespace {

struct TypeOf
{
    QString name;
    qint32 number;
};

TypeOf typeOf(const Value &value)
{
    if (value.is<Empty>())
        return {"Empty", 0};
    if (value.is<Null>())
        return {"Null", 1};
    if (value.is<bool>())
        return {"Boolean", 11};
    if (value.is<qint32>())
        return qAbs(qint64(value.as<qint32>())) < 32768 ? TypeOf{"Integer", 2} : TypeOf{"Long", 3};
    if (value.is<double>())
        return {"Double", 5};
    if (value.is<Date>())
        return {"Date", 7};
    if (value.is<QString>())
        return {"String", 8};
    if (value.is<Array>())
        return {"Variant()", 8192 + 12};
    return {value.as<platform::DispatchPtr>() ? "Object" : "Nothing", 9};
}

Value toByte(const BuiltinCall &call)
{
    const qint32 number = call.integer(0);
    if (number < 0 || number > 255)
        fail(6);
    return number;
}

Value isNumeric(const BuiltinCall &call)
{
    const Value &value = call.arguments[0];
    return value.is<Empty>() || value.is<bool>() || value.is<qint32>() || value.is<double>() ||
           (value.is<QString>() && readNumber(value.as<QString>()));
}

Value isDate(const BuiltinCall &call)
{
    const Value &value = call.arguments[0];
    return value.is<Date>() || (value.is<QString>() && readDate(value.as<QString>()));
}

Value highestIndex(const BuiltinCall &call)
{
    const std::vector<int> &sizes = call.array(0).sizes;
    const int dimension = call.integer(1, 1);
    if (dimension < 1 || dimension > int(sizes.size()))
        fail(9);
    return sizes[size_t(dimension) - 1] - 1;
}

Value createObjectByName(const BuiltinCall &call)
{
    static const QHash<QString, platform::DispatchPtr (*)()> ownObjects{{"scripting.dictionary", makeDictionary},
                                                                        {"vbscript.regexp", makeRegularExpression},
                                                                        {"regexp", makeRegularExpression}}; // "New RegExp"
    if (const auto make = ownObjects.value(call.text(0).toLower()))
        return make();
    QVariantList arguments;
    for (size_t i = 1; i < call.arguments.size(); ++i)
        arguments.append(toVariant(call.arguments[i]));
    return call.evaluator.createObject(call.text(0), arguments);
}

} // namespace

const BuiltinTable &typeFunctions()
{
    using Call = const BuiltinCall &;
    constexpr size_t any = 1000;
    static const BuiltinTable table{
        {"array",
         {0, any,
          [](Call call) {
              std::vector<Value> items;
              for (const Value &item : call.arguments)
                  items.push_back(storable(item));
              return Value(ArrayData::fromValues(std::move(items)));
          }}},
        {"cbool", {1, 1, [](Call call) { return Value(toBool(call.arguments[0])); }}},
        {"cbyte", {1, 1, toByte}},
        {"cdate", {1, 1, [](Call call) { return Value(toDate(call.arguments[0])); }}},
        {"cdbl", {1, 1, [](Call call) { return Value(call.number(0)); }}},
        {"cint", {1, 1, [](Call call) { return Value(call.integer(0)); }}},
        {"clng", {1, 1, [](Call call) { return Value(call.integer(0)); }}},
        {"csng", {1, 1, [](Call call) { return Value(double(float(call.number(0)))); }}},
        {"cstr", {1, 1, [](Call call) { return Value(call.text(0)); }}},
        {"createobject", {1, any, createObjectByName}},
        {"isarray", {1, 1, [](Call call) { return Value(call.arguments[0].is<Array>()); }}},
        {"isdate", {1, 1, isDate}},
        {"isempty", {1, 1, [](Call call) { return Value(call.arguments[0].is<Empty>()); }}},
        {"isnull", {1, 1, [](Call call) { return Value(call.arguments[0].is<Null>()); }}},
        {"isnumeric", {1, 1, isNumeric}},
        {"isobject", {1, 1, [](Call call) { return Value(call.arguments[0].is<platform::DispatchPtr>()); }}},
        {"lbound", {1, 2, [](Call call) { return highestIndex(call), Value(0); }}},
        {"typename", {1, 1, [](Call call) { return Value(typeOf(call.arguments[0]).name); }}},
        {"ubound", {1, 2, highestIndex}},
        {"vartype", {1, 1, [](Call call) { return Value(typeOf(call.arguments[0]).number); }}},
    };
    return table;
}

} // namespace vbs
