#pragma once

#include "platform/automation.h"
#include "vbscript/program.h"

#include <optional>

namespace vbs {

class Evaluator;

// One running script. It lives and dies in one thread; only interrupt() may be called from another. Objects travel as
// platform::DispatchPtr. The member without a name is an object's default one: what `object(1)` and `object & "text"` mean.
class Interpreter
{
public:
    using ObjectFactory = std::function<platform::DispatchPtr(const QString &name, const QVariantList &arguments)>;

    explicit Interpreter(std::shared_ptr<const Program> program);
    ~Interpreter();
    Q_DISABLE_COPY(Interpreter)

    void setGlobal(const QString &name, const QVariant &value);

    // The value of a global variable. An array comes back in a form that only setGlobal understands, so that it keeps its shape.
    QVariant global(const QString &name) const;

    // Names an object with static functions. No variable of the script hides it.
    void setClass(const QString &name, platform::DispatchPtr functions);

    // Replaces platform::createObject as the source of what CreateObject returns.
    void setObjectFactory(ObjectFactory createObject);

    // Runs the top-level statements.
    [[nodiscard]] bool run();

    std::optional<QVariant> call(const QString &procedure, const QVariantList &arguments);

    // Runs Class_Terminate for the objects that are still alive. Call it last.
    [[nodiscard]] bool finish();

    // The reason why run, call or finish has failed.
    const Problem &problem() const;

    // Ends the running script. No script can catch that.
    void interrupt();

private:
    const std::shared_ptr<const Program> m_program;
    const std::unique_ptr<Evaluator> m_evaluator;
    Problem m_problem;
};

} // namespace vbs
