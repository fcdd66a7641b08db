#include "vbscript/builtins.h"

namespace vbs {

const QHash<QString, Value> &constants()
{
    static const QHash<QString, Value> table{
        {"vbcr", "\r"},          {"vblf", "\n"},       {"vbcrlf", "\r\n"},
        {"vbnewline", "\r\n"},   {"vbtab", "\t"},      {"vbnullstring", ""},
        {"vbbinarycompare", 0},  {"vbtextcompare", 1}, {"vbobjecterror", -2147221504},
        {"vbtrue", -1},          {"vbfalse", 0},       {"vbempty", 0},
        {"vbnull", 1},           {"vbinteger", 2},     {"vblong", 3},
        {"vbsingle", 4},         {"vbdouble", 5},      {"vbdate", 7},
        {"vbstring", 8},         {"vbobject", 9},      {"vberror", 10},
        {"vbboolean", 11},       {"vbvariant", 12},    {"vbbyte", 17},
        {"vbarray", 8192},       {"vbsunday", 1},      {"vbmonday", 2},
        {"vbtuesday", 3},        {"vbwednesday", 4},   {"vbthursday", 5},
        {"vbfriday", 6},         {"vbsaturday", 7},    {"vbusesystemdayofweek", 0},
        {"vbusesystem", 0},      {"vbfirstjan1", 1},   {"vbfirstfourdays", 2},
        {"vbfirstfullweek", 3},  {"vbusedefault", -2}, {"vbnullchar", QString(QChar(0))},
        {"vbgeneraldate", 0},    {"vblongdate", 1},    {"vbshortdate", 2},
        {"vblongtime", 3},       {"vbshorttime", 4},   {"vbformfeed", "\f"},
        {"vbverticaltab", "\v"},
    };
    return table;
}

const Builtin *findBuiltin(const QString &name)
{
    for (const BuiltinTable *table : {&textFunctions(), &numberFunctions(), &dateFunctions(), &typeFunctions()})
        if (const auto found = table->constFind(name); found != table->constEnd())
            return &*found;
    return nullptr;
}

Value callBuiltin(const Builtin &builtin, Evaluator &evaluator, const std::vector<Value> &arguments)
{
    if (arguments.size() < builtin.least || arguments.size() > builtin.most)
        fail(450);
    return builtin.run({evaluator, arguments});
}

const ArrayData &BuiltinCall::array(size_t i) const
{
    if (!arguments[i].is<Array>())
        fail(13);
    return *arguments[i].as<Array>();
}

} // namespace vbs
