/*
 * Resolves the built-in names of a script and runs its built-in functions. The two find functions
 * look a name up in hash tables and hand back a pointer into the table, or null. callBuiltin
 * checks the number of arguments and the entry's Null rule first, then runs the function with a
 * BuiltinCall, through which the function reads and checks its arguments.
 */
#include "vbscript/builtins.h"

#include "vbscript/stop_scope.h"

using namespace Qt::StringLiterals;

namespace vbs {

const Value *findConstant(const QString &name)
{
    // Built on the first call and kept until the program ends, so the pointers handed out stay
    // valid. The lookup is exact and the keys are in small letters, so the caller must pass the
    // name in small letters. The colours keep red in the lowest byte: 0xFF is red and 0xFF0000 is
    // blue.
    static const QHash<QString, Value> table{
        {u"vbcr"_s, u"\r"_s},
        {u"vblf"_s, u"\n"_s},
        {u"vbcrlf"_s, u"\r\n"_s},
        {u"vbnewline"_s, u"\r\n"_s},
        {u"vbtab"_s, u"\t"_s},
        {u"vbnullstring"_s, u""_s},
        {u"vbbinarycompare"_s, 0},
        {u"vbtextcompare"_s, 1},
        {u"vbobjecterror"_s, qint32(0x80040000)},
        {u"vbtrue"_s, -1},
        {u"vbfalse"_s, 0},
        {u"vbempty"_s, 0},
        {u"vbnull"_s, 1},
        {u"vbinteger"_s, 2},
        {u"vblong"_s, 3},
        {u"vbsingle"_s, 4},
        {u"vbdouble"_s, 5},
        {u"vbdate"_s, 7},
        {u"vbstring"_s, 8},
        {u"vbobject"_s, 9},
        {u"vberror"_s, 10},
        {u"vbboolean"_s, 11},
        {u"vbvariant"_s, 12},
        {u"vbbyte"_s, 17},
        {u"vbarray"_s, 8192},
        {u"vbsunday"_s, 1},
        {u"vbmonday"_s, 2},
        {u"vbtuesday"_s, 3},
        {u"vbwednesday"_s, 4},
        {u"vbthursday"_s, 5},
        {u"vbfriday"_s, 6},
        {u"vbsaturday"_s, 7},
        {u"vbusesystemdayofweek"_s, 0},
        {u"vbusesystem"_s, 0},
        {u"vbfirstjan1"_s, 1},
        {u"vbfirstfourdays"_s, 2},
        {u"vbfirstfullweek"_s, 3},
        {u"vbusedefault"_s, -2},
        {u"vbnullchar"_s, QString(QChar(0))},
        {u"vbgeneraldate"_s, 0},
        {u"vblongdate"_s, 1},
        {u"vbshortdate"_s, 2},
        {u"vblongtime"_s, 3},
        {u"vbshorttime"_s, 4},
        {u"vbformfeed"_s, u"\f"_s},
        {u"vbverticaltab"_s, u"\v"_s},
        {u"vbcurrency"_s, 6},
        {u"vbdataobject"_s, 13},
        {u"vbdecimal"_s, 14},
        {u"vbdatabasecompare"_s, 2},
        {u"vbblack"_s, 0},
        {u"vbred"_s, 0xFF},
        {u"vbgreen"_s, 0xFF00},
        {u"vbyellow"_s, 0xFFFF},
        {u"vbblue"_s, 0xFF0000},
        {u"vbmagenta"_s, 0xFF00FF},
        {u"vbcyan"_s, 0xFFFF00},
        {u"vbwhite"_s, 0xFFFFFF},
        {u"vbokonly"_s, 0},
        {u"vbokcancel"_s, 1},
        {u"vbabortretryignore"_s, 2},
        {u"vbyesnocancel"_s, 3},
        {u"vbyesno"_s, 4},
        {u"vbretrycancel"_s, 5},
        {u"vbcritical"_s, 16},
        {u"vbquestion"_s, 32},
        {u"vbexclamation"_s, 48},
        {u"vbinformation"_s, 64},
        {u"vbdefaultbutton1"_s, 0},
        {u"vbdefaultbutton2"_s, 256},
        {u"vbdefaultbutton3"_s, 512},
        {u"vbdefaultbutton4"_s, 768},
        {u"vbapplicationmodal"_s, 0},
        {u"vbsystemmodal"_s, 4096},
        {u"vbmsgboxhelpbutton"_s, 0x4000},
        {u"vbmsgboxsetforeground"_s, 0x10000},
        {u"vbmsgboxright"_s, 0x80000},
        {u"vbmsgboxrtlreading"_s, 0x100000},
        {u"vbok"_s, 1},
        {u"vbcancel"_s, 2},
        {u"vbabort"_s, 3},
        {u"vbretry"_s, 4},
        {u"vbignore"_s, 5},
        {u"vbyes"_s, 6},
        {u"vbno"_s, 7},
    };
    const auto found = table.constFind(name);
    return found == table.constEnd() ? nullptr : &*found;
}

const Builtin *findBuiltin(const QString &name)
{
    // The first table that has the name wins, so a name entered in two tables is answered from the
    // earlier one.
    for (const BuiltinTable *table :
         {&textFunctions(), &numberFunctions(), &dateFunctions(), &typeFunctions(), &encodingFunctions(), &engineFunctions()})
        if (const auto found = table->constFind(name); found != table->constEnd())
            return &*found;
    return nullptr;
}

Value callBuiltin(const Builtin &builtin, Evaluator &evaluator, const std::vector<Value> &arguments)
{
    // An omitted argument that holds a place in the list counts too. This check must come before
    // the Null rules: front() below needs an argument, so an entry with PassesFirst must have
    // leastArguments of at least 1.
    if (arguments.size() < builtin.leastArguments || arguments.size() > builtin.mostArguments)
        fail(Error::WrongArgumentCount);
    const auto isNull = [](const Value &argument) { return argument.is<Null>(); };
    if (builtin.nullRule == Builtin::PassesFirst && isNull(arguments.front()))
        return Null{};
    if (builtin.nullRule == Builtin::PassesAny && std::ranges::any_of(arguments, isNull))
        return Null{};
    // Calls that were answered with Null above do not get this far.
    stopIfRequested();
    return builtin.run({evaluator, arguments});
}

qint32 BuiltinCall::integerIn(size_t i, qint32 least, qint32 most, qint32 fallback) const
{
    // A left-out argument takes the fallback, which must then pass the range check as well.
    const qint32 number = integer(i, fallback);
    if (number < least || number > most)
        fail(Error::InvalidArgument);
    return number;
}

// The reference leads into the array that the argument holds, so it must not outlive the
// arguments. The caller must make sure that i is below their number.
const ArrayData &BuiltinCall::array(size_t i) const
{
    if (!arguments[i].is<Array>())
        fail(Error::TypeMismatch);
    return *arguments[i].as<Array>();
}

} // namespace vbs
