#pragma once

#include "supportkit/engine/script_engine.h"

#include <QJSEngine>

#include <map>

class ScriptObjectFactory;

class JavaScriptEngine final : public ScriptEngine
{
public:
    explicit JavaScriptEngine(std::shared_ptr<BaseFrameworkEnvironment> environment);
    ~JavaScriptEngine() override;

    void setEnvironment(std::shared_ptr<BaseFrameworkEnvironment> environment) override;
    void setObject(const QString &name, FrameworkObject &object) override;
    bool load(const QString &script, const QString &name) override;
    QVariant evaluate(const QString &expression, const QString &name) override;
    QVariant call(const QString &function, const QVariantList &arguments) override;
    QVariant variable(const QString &name) const override;
    void setVariable(const QString &name, const QVariant &value) override;
    void throwError(const QString &text) override;
    bool hasPendingError() const override { return m_engine.hasError(); }

private:
    friend class ScriptObjectFactory;

    void interrupt() override;
    FrameworkObject *createObject(const QString &name, const QVariantList &arguments);
    void addClasses();
    QJSValue find(const QString &function) const;
    QJSValue lookUp(const QString &name) const;
    QVariant variantReporting(const QJSValue &value) const;
    QJSValue evaluateReporting(const QString &text, const QString &name, bool &succeeded);
    void reportThrown(const QJSValue &thrown, const QString &script, int line = 0) const;

    std::shared_ptr<BaseFrameworkEnvironment> m_environment;
    std::map<QString, std::unique_ptr<FrameworkObject>> m_statics;
    std::unique_ptr<ScriptObjectFactory> m_factory;

    // Declared after the objects that it refers to, so that it is destroyed first.
    mutable QJSEngine m_engine;

    QJSValue m_caller;

    // Evaluates a text in the scope of the loaded script.
    QJSValue m_lookUp;

    QString m_scriptName;
    QString m_scriptText;
};
