#pragma once

#include "supportkit/engine/script_engine.h"
#include "vbscript/interpreter.h"

#include <QMap>

// The error number for what a script object raises: vbObjectError plus 1.
inline constexpr int vbUserError = -2147221504 + 1;

class VBScriptEngine final : public ScriptEngine
{
public:
    explicit VBScriptEngine(std::shared_ptr<BaseFrameworkEnvironment> environment);
    ~VBScriptEngine() override;

    void setEnvironment(std::shared_ptr<BaseFrameworkEnvironment> environment) override;
    void setObject(const QString &name, FrameworkObject &object) override;
    bool load(const QString &script, const QString &name) override;
    QVariant evaluate(const QString &expression, const QString &name) override;
    QVariant call(const QString &function, const QVariantList &arguments) override;
    void finish() override;
    QVariant variable(const QString &name) const override;
    void setVariable(const QString &name, const QVariant &value) override;
    void throwError(const QString &text) override { m_thrown = text; }
    bool hasPendingError() const override { return !m_thrown.isEmpty(); }

    // Returns and clears the error that the last function called by this thread's script has raised.
    static QString takeThrownError();

private:
    void interrupt() override;
    platform::DispatchPtr createObject(const QString &name, const QVariantList &arguments);
    void reportProblem(const vbs::Problem &problem) const;

    std::shared_ptr<BaseFrameworkEnvironment> m_environment;

    // The variables that were set before the script was loaded.
    QMap<QString, QVariant> m_globals;

    std::unique_ptr<vbs::Interpreter> m_interpreter;
    QString m_scriptName;
    QString m_thrown;
};
