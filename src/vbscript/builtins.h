// The functions and constants that every script has without declaring them.
#pragma once

#include "vbscript/value.h"

#include <QHash>

namespace vbs {

class Evaluator;

// One call of a built-in function; an argument that was left out has the value given as its fallback.
struct BuiltinCall
{
    Evaluator &evaluator;
    const std::vector<Value> &arguments;

    bool has(size_t i) const { return i < arguments.size() && !arguments[i].is<Empty>(); }
    QString text(size_t i, const QString &fallback = {}) const { return has(i) ? toText(arguments[i]) : fallback; }
    double number(size_t i, double fallback = 0) const { return has(i) ? toNumber(arguments[i]) : fallback; }
    qint32 integer(size_t i, qint32 fallback = 0) const { return has(i) ? toInteger(arguments[i]) : fallback; }
    QDateTime time(size_t i) const { return toDateTime(toDate(arguments[i])); }
    const ArrayData &array(size_t i) const;
};

struct Builtin
{
    size_t least, most; // arguments
    Value (*run)(const BuiltinCall &call);
};
using BuiltinTable = QHash<QString, Builtin>;

const BuiltinTable &textFunctions();
const BuiltinTable &numberFunctions();
const BuiltinTable &dateFunctions();
const BuiltinTable &typeFunctions(); // conversions, arrays and objects

platform::DispatchPtr makeDictionary();
platform::DispatchPtr makeRegularExpression();

const QHash<QString, Value> &constants();
const Builtin *findBuiltin(const QString &name); // in small letters
Value callBuiltin(const Builtin &builtin, Evaluator &evaluator, const std::vector<Value> &arguments);

} // namespace vbs
