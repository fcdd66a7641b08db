#pragma once

#include "corekit/log/log_interface.h"

#include <QString>
#include <QVariant>

namespace ZECore {

// Filled by the scripting host; the first one stays; the designer has none
class IVariableEvaluator {
public:
    virtual ~IVariableEvaluator() = default;
    static IVariableEvaluator *instance();
    static void setInstance(IVariableEvaluator *);
    virtual QString evaluateText(const QString &text, const QString &property, const Flow *, const QString &elementId, const IJT *, ILogInterface *) = 0;
    virtual QString evaluateCondition(const QString &xml, const QString &property, const Flow *, const QString &elementId, const IJT *, ILogInterface *) = 0;
};
class IScriptExpressionEvaluator {
public:
    virtual ~IScriptExpressionEvaluator() = default;
    static IScriptExpressionEvaluator *instance();
    static void setInstance(IScriptExpressionEvaluator *);
    virtual QVariant evaluate(const QString &expression, const Flow *, const QString &elementId, const IJT *, const QString &property, ILogInterface *) = 0;
};

} // namespace ZECore
