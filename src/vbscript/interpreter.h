#pragma once

#include "platform/automation.h"
#include "vbscript/program.h"

#include <optional>

namespace vbs {

class Evaluator;

// One running script; lives and dies in one thread, interrupt() apart. Objects are reached by the names of their members;
// the member without a name is an object's default one: what `object(1)` and `object & "text"` mean.
class Interpreter
{
public:
    using ObjectFactory = std::function<platform::DispatchPtr(const QString &name, const QVariantList &arguments)>;

    explicit Interpreter(std::shared_ptr<const Program> program);
    ~Interpreter();
    Q_DISABLE_COPY(Interpreter)

    void setGlobal(const QString &name, const QVariant &value);          // objects as DispatchPtr
    void setClass(const QString &name, platform::DispatchPtr functions); // no variable of the script hides it
    QVariant global(const QString &name) const;
    void setObjectFactory(ObjectFactory createObject); // for CreateObject; without one platform::createObject

    [[nodiscard]] bool run(); // the top-level statements
    std::optional<QVariant> call(const QString &procedure, const QVariantList &arguments);
    const Problem &problem() const; // why run or call failed
    void interrupt();               // any thread; no script can catch it

private:
    const std::shared_ptr<const Program> m_program;
    const std::unique_ptr<Evaluator> m_evaluator;
    Problem m_problem;
};

} // namespace vbs
