#include "corekit/variables/evaluators.h"

#include <atomic>

namespace ZECore {

static std::atomic<IVariableEvaluator *> variableEvaluator = nullptr;
static std::atomic<IScriptExpressionEvaluator *> expressionEvaluator = nullptr;

template<typename Evaluator>
static void setOnce(std::atomic<Evaluator *> &slot, Evaluator *evaluator)
{
    Evaluator *none = nullptr;
    if (evaluator)
        slot.compare_exchange_strong(none, evaluator);
    else
        slot = nullptr;
}

IVariableEvaluator *IVariableEvaluator::instance()
{
    return variableEvaluator;
}
void IVariableEvaluator::setInstance(IVariableEvaluator *evaluator)
{
    setOnce(variableEvaluator, evaluator);
}
IScriptExpressionEvaluator *IScriptExpressionEvaluator::instance()
{
    return expressionEvaluator;
}
void IScriptExpressionEvaluator::setInstance(IScriptExpressionEvaluator *evaluator)
{
    setOnce(expressionEvaluator, evaluator);
}

QString expressionText(const QVariant &value)
{
    return value.typeId() == QMetaType::QStringList ? value.toStringList().join(u',') : value.toString();
}

} // namespace ZECore
