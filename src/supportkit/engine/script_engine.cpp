/*
 * Chooses the engine for a language, JavaScript being the one for anything but VBScript, and
 * passes errors on.
 */
#include "supportkit/engine/script_engine.h"

#include "supportkit/engine/javascript_engine.h"
#include "supportkit/engine/vbscript_engine.h"
#include "supportkit/environment/framework_environment.h"

std::unique_ptr<ScriptEngine> ScriptEngine::create(ScriptLanguage language, std::shared_ptr<BaseFrameworkEnvironment> environment)
{
    if (language == ScriptLanguage::VBScript)
        return std::make_unique<VBScriptEngine>(std::move(environment));
    return std::make_unique<JavaScriptEngine>(std::move(environment));
}

ScriptEngine::~ScriptEngine() = default;

void ScriptEngine::report(const ScriptError &error) const
{
    // The handler is tested first, so the environment is only asked when someone listens.
    if (onError && !m_environment->isAborting())
        onError(error);
}
