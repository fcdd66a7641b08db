#include "vbscript/error_object.h"

using namespace Qt::StringLiterals;

namespace vbs {

Value ErrorObject::use(const QString &member, Use how, const Cells &arguments)
{
    static const QHash<QString, int Failure::*> numbers{
        {u""_s, &Failure::code}, {u"number"_s, &Failure::code}, {u"helpcontext"_s, &Failure::helpContext}};
    static const QHash<QString, QString Failure::*> texts{
        {u"description"_s, &Failure::description}, {u"source"_s, &Failure::source}, {u"helpfile"_s, &Failure::helpFile}};
    if (const auto number = numbers.value(member)) {
        if (how != Use::Get)
            m_failure.*number = toInteger(*arguments.back());
        return numberAs(Type::Long, m_failure.*number);
    }
    if (const auto text = texts.value(member)) {
        if (how != Use::Get)
            m_failure.*text = toText(*arguments.back());
        return m_failure.*text;
    }
    if (member == u"raise"_s)
        raise(arguments);
    if (member != u"clear"_s)
        fail(Error::NoSuchMember, member);
    clear();
    return {};
}

// What is left out comes from the last error, unless that was cleared: "Err.Raise Err.Number" passes an error on.
void ErrorObject::raise(const Cells &arguments) const
{
    enum Argument { Number, Source, Description, HelpFile, HelpContext, Count };
    if (arguments.empty() || arguments.size() > Count)
        fail(Error::WrongArgumentCount);
    const int code = toInteger(*arguments[Number]);
    if (code == 0)
        fail(Error::InvalidArgument);
    const auto textOf = [&](size_t argument, const QString &earlier, const QString &standard) {
        if (argument < arguments.size() && arguments[argument]->subtype != Subtype::Omitted)
            return toText(*arguments[argument]);
        return earlier.isEmpty() ? standard : earlier;
    };
    Failure failure = failureOf(code);
    failure.source = textOf(Source, m_failure.source, failure.source);
    failure.description = textOf(Description, m_failure.description, failure.description);
    failure.helpFile = textOf(HelpFile, m_failure.helpFile, {});
    failure.helpContext = arguments.size() > HelpContext ? toInteger(*arguments[HelpContext]) : m_failure.helpContext;
    throw failure;
}

} // namespace vbs
