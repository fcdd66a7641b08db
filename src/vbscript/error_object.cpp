#include "vbscript/error_object.h"

namespace vbs {

QVariant ErrorObject::invoke(const QString &member, Access access, const QVariantList &arguments)
{
    const QString name = member.toLower();
    const bool isSet = access == Set && !arguments.isEmpty();
    if (name.isEmpty() || name == "number")
        return isSet ? m_failure.code = arguments.last().toInt() : m_failure.code;
    if (name == "description")
        return isSet ? m_failure.description = arguments.last().toString() : m_failure.description;
    if (name == "source")
        return isSet ? m_failure.source = arguments.last().toString() : m_failure.source;
    if (name == "raise")
        raise(arguments);
    if (name != "clear")
        fail(438);
    clear();
    return {};
}

void ErrorObject::raise(const QVariantList &arguments) // number, source, description
{
    if (arguments.isEmpty())
        fail(450);
    Failure failure = failureOf(arguments[0].toInt());
    if (arguments.size() > 1)
        failure.source = arguments[1].toString();
    if (arguments.size() > 2)
        failure.description = arguments[2].toString();
    throw failure;
}

} // namespace vbs
