#pragma once

#include "corekit/variables/evaluators.h"
#include "supportkit/environment/framework_environment.h"

#include <functional>

// Variables and conditions in property values, worked out for a job. Registers itself with corekit; preferences are asked for at
// every use. Any thread.
class VariableEvaluator : public ZECore::IVariableEvaluator
{
public:
    explicit VariableEvaluator(std::function<GlobalUserPreferences()> preferences);
    ~VariableEvaluator() override;

    QString evaluateText(const QString &text, const QString &property, const ZECore::Flow *flow, const QString &elementId,
                         const ZECore::IJT *job, ZECore::ILogInterface *log,
                         ZECore::ValueForm form = ZECore::ValueForm::Plain) override;
    QString evaluateCondition(const QString &xml, const QString &property, const ZECore::Flow *flow, const QString &elementId,
                              const ZECore::IJT *job, ZECore::ILogInterface *log) override;

private:
    const std::function<GlobalUserPreferences()> m_preferences;
};

// Script expressions in property values: JavaScript that knows s and job, and has ten seconds.
class ScriptExpressionEvaluator : public ZECore::IScriptExpressionEvaluator
{
public:
    ScriptExpressionEvaluator(std::function<GlobalUserPreferences()> preferences, const QString &applicationDataRoot);
    ~ScriptExpressionEvaluator() override;

    QVariant evaluate(const QString &expression, const ZECore::Flow *flow, const QString &elementId, const ZECore::IJT *job,
                      const QString &property, ZECore::ILogInterface *log) override;

private:
    const std::function<GlobalUserPreferences()> m_preferences;
    const QString m_applicationDataRoot;
};
