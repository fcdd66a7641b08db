#include "vbscript/vbscript_helper.h"

#include "vbscript/interpreter.h"

namespace ZECore {

QString VBScriptHelper::runVBScript(const QString &script, const QString &signature, const QVariantList &arguments,
                                    std::stop_token stop, QString *problem)
{
    const auto fail = [problem](const vbs::Problem &reason) {
        if (problem)
            *problem = reason.description;
        return QString();
    };
    vbs::Problem syntaxError;
    const auto program = vbs::Program::parse(script, syntaxError);
    if (!program)
        return fail(syntaxError);
    vbs::Interpreter interpreter(program);
    const std::stop_callback interrupt(stop, [&interpreter] { interpreter.interrupt(); });
    if (!interpreter.run())
        return fail(interpreter.problem());
    const std::optional<QVariant> answer = interpreter.call(signature.section('(', 0, 0).trimmed(), arguments);
    return answer ? answer->toString() : fail(interpreter.problem());
}

} // namespace ZECore
