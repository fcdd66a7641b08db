// What Me stands for outside of classes.
#pragma once

#include "vbscript/evaluator.h"
#include "vbscript/object.h"

namespace vbs {

// The script as an object. Its members are the global variables and the procedures.
class GlobalObject : public Object
{
public:
    explicit GlobalObject(std::weak_ptr<Evaluator> evaluator) : m_evaluator(std::move(evaluator)) {}

    QString typeName() const override { return QStringLiteral("Object"); }
    Value use(const QString &member, Use how, const Cells &arguments) override
    {
        return runningEvaluator(m_evaluator).useGlobal(member, how, arguments);
    }

private:
    const std::weak_ptr<Evaluator> m_evaluator;
};

} // namespace vbs
