// The functions, constants and objects that every script has without declaring them. Their names are in small letters.
#pragma once

#include "vbscript/object.h"

#include <QHash>

namespace vbs {

class Evaluator;

// One call of a built-in function. An argument that was left out has the value given as its fallback.
struct BuiltinCall
{
    bool has(size_t i) const { return i < arguments.size() && arguments[i].subtype != Subtype::Omitted; }
    QString text(size_t i, const QString &fallback = {}) const { return has(i) ? toText(arguments[i]) : fallback; }
    double number(size_t i, double fallback = 0) const { return has(i) ? toNumber(arguments[i]) : fallback; }
    qint32 integer(size_t i, qint32 fallback = 0) const { return has(i) ? toInteger(arguments[i]) : fallback; }
    QDateTime time(size_t i) const { return toDateTime(toDate(arguments[i])); }
    const ArrayData &array(size_t i) const;

    // A whole number that must lie in this range.
    qint32 integerIn(size_t i, qint32 least, qint32 most, qint32 fallback = 0) const;

    Evaluator &evaluator;
    const std::vector<Value> &arguments;
};

struct Builtin
{
    // Whether Null as the first argument, or as any argument, makes the result Null without a call.
    enum NullRule { Handles, PassesFirst, PassesAny };

    size_t leastArguments;
    size_t mostArguments;
    Value (*run)(const BuiltinCall &call);
    NullRule nullRule = Handles;
};
using BuiltinTable = QHash<QString, Builtin>;

const BuiltinTable &textFunctions();
const BuiltinTable &encodingFunctions();
const BuiltinTable &numberFunctions();
const BuiltinTable &dateFunctions();
const BuiltinTable &typeFunctions();
const BuiltinTable &engineFunctions();

platform::DispatchPtr makeDictionary();
platform::DispatchPtr makeRegularExpression();

// Both return null for an unknown name.
const Value *findConstant(const QString &name);
const Builtin *findBuiltin(const QString &name);

Value callBuiltin(const Builtin &builtin, Evaluator &evaluator, const std::vector<Value> &arguments);

} // namespace vbs
