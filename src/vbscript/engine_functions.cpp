// Functions that run further code, make objects, or describe the interpreter.
#include "vbscript/builtins.h"

#include "vbscript/evaluator.h"
#include "vbscript/parser.h"

using namespace Qt::StringLiterals;

namespace vbs {

namespace {

// The version of the language that is implemented, and the locale of its texts (US English).
constexpr int majorVersion = 5;
constexpr int minorVersion = 8;
constexpr int buildVersion = 16384;
constexpr int localeId = 1033;

// What GetRef returns.
class ProcedureReference : public Object
{
public:
    ProcedureReference(std::weak_ptr<Evaluator> evaluator, ProcedurePtr procedure)
        : m_evaluator(std::move(evaluator)), m_procedure(std::move(procedure))
    {
    }

    QString typeName() const override { return u"Object"_s; }

    Value use(const QString &member, Use how, const Cells &arguments) override
    {
        if (!member.isEmpty() || how != Use::Get)
            fail(Error::NoSuchMember, member);
        return runningEvaluator(m_evaluator).call(*m_procedure, arguments);
    }

private:
    const std::weak_ptr<Evaluator> m_evaluator;
    const ProcedurePtr m_procedure;
};

// A syntax error in code that is parsed at run time is an error that the script can catch.
template<class Parse>
auto parsedAtRunTime(Parse parse)
{
    try {
        return parse();
    } catch (const Problem &problem) {
        throw Failure{problem.code, problem.description, u"VBScript compilation error"_s};
    }
}

Value evaluateText(const BuiltinCall &call)
{
    const Value code = plainValue(call.arguments[0]);
    if (!code.is<QString>())
        return code;
    if (code.as<QString>().trimmed().isEmpty())
        return Empty{};
    return call.evaluator.evaluate(*parsedAtRunTime([&] { return parseExpression(code.as<QString>()); }));
}

template<Evaluator::Scope scope>
Value executeText(const BuiltinCall &call)
{
    call.evaluator.execute(*parsedAtRunTime([&] { return parseScript(call.text(0), Origin::Dynamic); }), scope);
    return Empty{};
}

Value referenceToProcedure(const BuiltinCall &call)
{
    const ProcedurePtr procedure = call.evaluator.findProcedure(call.text(0).toLower());
    if (!procedure)
        fail(Error::InvalidArgument, call.text(0));
    return platform::DispatchPtr(std::make_shared<ProcedureReference>(call.evaluator.weakPointer(), procedure));
}

Value objectOfClass(Evaluator &evaluator, const QString &name, const QVariantList &arguments)
{
    static const QHash<QString, platform::DispatchPtr (*)()> ownClasses{{u"scripting.dictionary"_s, makeDictionary},
                                                                        {u"vbscript.regexp"_s, makeRegularExpression}};
    if (const auto make = ownClasses.value(name.toLower()))
        return make();
    const platform::DispatchPtr object = evaluator.createObject(name, arguments);
    if (!object)
        fail(Error::CannotCreateObject, name);
    return object;
}

Value createObjectByName(const BuiltinCall &call)
{
    QVariantList arguments;
    for (size_t i = 1; i < call.arguments.size(); ++i)
        arguments.append(toVariant(call.arguments[i]));
    return objectOfClass(call.evaluator, call.text(0), arguments);
}

// No application here is found by way of a file, so only the form GetObject(, class) succeeds.
Value getObject(const BuiltinCall &call)
{
    if (!call.text(0).isEmpty())
        fail(Error::FileOrClassNotFound, call.text(0));
    return objectOfClass(call.evaluator, call.text(1), {});
}

template<int number>
Value constantLong(const BuiltinCall &)
{
    return numberAs(Type::Long, number);
}

} // namespace

const BuiltinTable &engineFunctions()
{
    static const BuiltinTable table{
        {u"createobject"_s, {1, SIZE_MAX, createObjectByName}},
        {u"eval"_s, {1, 1, evaluateText}},
        {u"execute"_s, {1, 1, executeText<Evaluator::Scope::Local>}},
        {u"executeglobal"_s, {1, 1, executeText<Evaluator::Scope::Global>}},
        {u"getlocale"_s, {0, 0, constantLong<localeId>}},
        {u"getobject"_s, {1, 2, getObject}},
        {u"getref"_s, {1, 1, referenceToProcedure}},
        {u"scriptengine"_s, {0, 0, [](const BuiltinCall &) { return Value(u"VBScript"_s); }}},
        {u"scriptenginebuildversion"_s, {0, 0, constantLong<buildVersion>}},
        {u"scriptenginemajorversion"_s, {0, 0, constantLong<majorVersion>}},
        {u"scriptengineminorversion"_s, {0, 0, constantLong<minorVersion>}},
    };
    return table;
}

} // namespace vbs
