#pragma once

#include "supportkit/environment/running_script.h"

#include <QString>
#include <QVariant>

#include <functional>
#include <memory>

class BaseFrameworkEnvironment;
class FrameworkObject;

// The values are the bits of a package's script languages.
enum class ScriptLanguage { JavaScript = 1, VBScript = 2 };

struct ScriptError
{
    QString message;
    QString script;

    // The line counts from 1, and is 0 when the error belongs to none. Only VBScript has error codes.
    int line = 0;
    int code = 0;

    QString sourceText;

    // True when a VBScript text could not be parsed; nothing of it has run then.
    bool isSyntaxError = false;
};

// One script in one language, with all classes that scripts know. Used and destroyed in the thread that made it. When its
// environment is told to stop, the script ends at once; no script can catch that, and it is not reported as an error.
class ScriptEngine : public RunningScript
{
public:
    static std::unique_ptr<ScriptEngine> create(ScriptLanguage language, std::shared_ptr<BaseFrameworkEnvironment> environment);
    virtual ~ScriptEngine();
    Q_DISABLE_COPY(ScriptEngine)

    // Binds an engine that was kept to the next call.
    void setEnvironment(std::shared_ptr<BaseFrameworkEnvironment> environment) { m_environment = std::move(environment); }
    const std::shared_ptr<BaseFrameworkEnvironment> &environment() const override { return m_environment; }

    // Makes the object reachable by name. It stays the caller's.
    virtual void setObject(const QString &name, FrameworkObject &object) = 0;

    // Defines the script's functions and runs its top-level statements.
    virtual bool load(const QString &script, const QString &name = {}) = 0;

    // Returns the value of an expression. Only JavaScript has this.
    virtual QVariant evaluate(const QString &expression, const QString &name = {}) = 0;

    // Script objects among the arguments travel as QObject pointers; their object names name them in the whole script.
    // The result is invalid after an error.
    virtual QVariant call(const QString &function, const QVariantList &arguments) = 0;

    // Lets the script clean up after its last call.
    virtual void finish() {}

    // True when the script has lost its state, because it crashed or had to be killed. The engine is of no use then.
    virtual bool isLost() const { return false; }

    virtual QVariant variable(const QString &name) = 0;
    virtual void setVariable(const QString &name, const QVariant &value) = 0;

    // Called in the script's thread, once for each error.
    std::function<void(const ScriptError &)> onError;

protected:
    explicit ScriptEngine(std::shared_ptr<BaseFrameworkEnvironment> environment) : m_environment(std::move(environment)) {}

    // Makes the running script end; called from any thread.
    virtual void interrupt() = 0;

    // Passes the error to onError, unless the script was told to stop.
    void report(const ScriptError &error) const;

    class Run;

private:
    std::shared_ptr<BaseFrameworkEnvironment> m_environment;
};
