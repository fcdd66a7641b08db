#include "vbscript/vbscript_helper.h"

#include "vbscript/interpreter.h"

namespace ZECore {

QString VBScriptHelper::runVBScript(const QString &script, const QString &signature, const QVariantList &arguments,
                                    std::stop_token stop)
{
    vbs::Problem problem;
    const auto program = vbs::Program::parse(script, problem);
    if (!program)
        return {};
    vbs::Interpreter interpreter(program);
    const std::stop_callback interrupt(stop, [&interpreter] { interpreter.interrupt(); });
    if (!interpreter.run())
        return {};
    return interpreter.call(signature.section('(', 0, 0).trimmed(), arguments).value_or(QVariant()).toString();
}

} // namespace ZECore
