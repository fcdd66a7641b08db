#pragma once

#include "supportkit/environment/running_script.h"

#include <QString>
#include <QVariant>

#include <functional>
#include <memory>

class BaseFrameworkEnvironment;
class FrameworkObject;

enum class ScriptLanguage { JavaScript = 1, VBScript = 2 }; // the bits of a package's script languages

struct ScriptError
{
    QString message, script;
    int line = 0, code = 0; // the code is that of VBScript
    QString sourceText;
};

// One script in one language, with all classes that scripts know. Used and destroyed in the thread that made it. When its
// environment is told to stop, the script ends at once; no script can catch that, and it is not reported as an error.
class ScriptEngine : public RunningScript
{
public:
    static std::unique_ptr<ScriptEngine> create(ScriptLanguage language, std::shared_ptr<BaseFrameworkEnvironment> environment);
    ~ScriptEngine() override;
    Q_DISABLE_COPY(ScriptEngine)

    virtual void setEnvironment(std::shared_ptr<BaseFrameworkEnvironment> environment) = 0; // the next call of a kept engine
    virtual void setObject(const QString &name, FrameworkObject &object) = 0; // reachable by name; stays the caller's
    virtual bool load(const QString &script, const QString &name = {}) = 0;   // defines functions, runs top-level statements
    virtual QVariant evaluate(const QString &expression, const QString &name = {}) = 0; // JavaScript only
    // Script objects among the arguments travel as QObject pointers; their object names name them in the whole script.
    virtual QVariant call(const QString &function, const QVariantList &arguments) = 0; // invalid after an error
    virtual QVariant variable(const QString &name) const = 0;
    virtual void setVariable(const QString &name, const QVariant &value) = 0;
    std::function<void(const ScriptError &)> onError; // called in the script's thread, once per error

protected:
    ScriptEngine() = default;
    virtual void interrupt() = 0; // any thread
    void report(const ScriptError &error) const;

    class Run;
};
