/*
 * Declares the script engine for VBScript, which keeps variables by name and hands them to an
 * interpreter once a script is loaded. Before that, variables can be set and read, and call()
 * returns an invalid value.
 */
#pragma once

#include "supportkit/engine/script_engine.h"
#include "vbscript/interpreter.h"

#include <QMap>

class VBScriptEngine final : public ScriptEngine
{
public:
    explicit VBScriptEngine(std::shared_ptr<BaseFrameworkEnvironment> environment);
    ~VBScriptEngine() override;

    void setObject(const QString &name, FrameworkObject &object) override;
    bool load(const QString &script, const QString &name) override;
    QVariant evaluate(const QString &expression, const QString &name) override;
    QVariant call(const QString &function, const QVariantList &arguments) override;
    void finish() override;
    QVariant variable(const QString &name) override;
    void setVariable(const QString &name, const QVariant &value) override;

private:
    void interrupt() override;
    platform::DispatchPtr createObject(const QString &name, const QVariantList &arguments);
    void reportProblem(const vbs::Problem &problem) const;

    // The variables that were set before the script was loaded.
    QMap<QString, QVariant> m_globals;

    // Null until load() has parsed a script; each successful parse replaces it, and the state of
    // the old script goes.
    std::unique_ptr<vbs::Interpreter> m_interpreter;
    QString m_scriptName;
};
