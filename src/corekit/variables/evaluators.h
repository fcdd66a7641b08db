#pragma once

#include <QString>
#include <QVariant>

namespace ZECore {

class Flow;
class IJT;
class ILogInterface;

// What becomes of a value that is put into a text. In a page, a job's name must not turn into markup.
enum class ValueForm { Plain, HtmlEscaped };

// Works out the values that depend on a job. The scripting host fills both hooks at start-up, and the first one stays until it
// ends and sets null; the designer has none. Any thread may call them.
class IVariableEvaluator
{
public:
    virtual ~IVariableEvaluator() = default;

    // Null in the designer.
    static IVariableEvaluator *instance();

    static void setInstance(IVariableEvaluator *);
    virtual QString evaluateText(const QString &text, const QString &property, const Flow *, const QString &elementId,
                                 const IJT *, ILogInterface *, ValueForm = ValueForm::Plain) = 0;

    // Answers "true" or "false".
    virtual QString evaluateCondition(const QString &xml, const QString &property, const Flow *, const QString &elementId,
                                      const IJT *, ILogInterface *) = 0;
};

class IScriptExpressionEvaluator
{
public:
    virtual ~IScriptExpressionEvaluator() = default;
    static IScriptExpressionEvaluator *instance();
    static void setInstance(IScriptExpressionEvaluator *);

    // A text or a list of texts. Null when the expression has failed.
    virtual QVariant evaluate(const QString &expression, const Flow *, const QString &elementId, const IJT *,
                              const QString &property, ILogInterface *) = 0;
};

// What an expression has given, as one text: a list is its items with commas between them.
QString expressionText(const QVariant &value);

} // namespace ZECore
