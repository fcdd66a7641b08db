#pragma once

#include "supportkit/engine/script_engine.h"
#include "vbscript/interpreter.h"

#include <QMap>

inline constexpr int vbUserError = -2147221504 + 1; // vbObjectError and the first number of ours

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
    QVariant variable(const QString &name) const override;
    void setVariable(const QString &name, const QVariant &value) override;
    void throwError(const QString &text) override { m_thrown = text; }
    static QString takeThrownError(); // of the script that runs in this thread: what its last function call threw

private:
    void interrupt() override;
    platform::DispatchPtr createObject(const QString &name, const QVariantList &arguments);
    void reportProblem(const vbs::Problem &problem) const;

    std::shared_ptr<BaseFrameworkEnvironment> m_environment;
    QMap<QString, QVariant> m_globals; // set before the script was loaded
    std::unique_ptr<vbs::Interpreter> m_interpreter;
    QString m_scriptName, m_thrown;
};
