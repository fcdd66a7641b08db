#pragma once

#include "platform/automation.h"
#include "supportkit/engine/runner_pool.h"
#include "supportkit/engine/script_engine.h"

#include <QHash>

#include <atomic>
#include <optional>

struct RunnerMessage;

// JavaScript runs in a script runner, a process of its own, so that no script can crash the server or take its memory. This
// class is the server's side: it holds the objects that the script uses and carries out the calls of their functions.
class JavaScriptEngine final : public ScriptEngine
{
public:
    explicit JavaScriptEngine(std::shared_ptr<BaseFrameworkEnvironment> environment);
    ~JavaScriptEngine() override;

    void setObject(const QString &name, FrameworkObject &object) override;
    bool load(const QString &script, const QString &name) override;
    QVariant evaluate(const QString &expression, const QString &name) override;
    QVariant call(const QString &function, const QVariantList &arguments) override;
    QVariant variable(const QString &name) override;
    void setVariable(const QString &name, const QVariant &value) override;
    bool isLost() const override;

private:
    void interrupt() override { m_isInterrupted = true; }

    // Sends a request and serves the script until the runner has answered. Returns nothing after an error, which is reported.
    std::optional<QVariant> ask(const RunnerMessage &request);

    bool send(const RunnerMessage &message);
    std::optional<RunnerMessage> receive();
    void reportLostRunner();

    RunnerMessage serve(const RunnerMessage &request);
    QVariant carryOut(const RunnerMessage &request);
    platform::DispatchPtr findTarget(const QVariant &target) const;
    QVariant toRunner(const QVariant &value, const QString &variable = {});
    QVariant fromRunner(const QVariant &value) const;

    // Null when the runner could not be started, or has ended.
    RunnerPool::Runner m_runner;

    // The objects for which the script has stand-ins, by id.
    QHash<qint64, platform::DispatchPtr> m_objects;
    qint64 m_lastObjectId = 0;

    std::atomic<bool> m_isInterrupted = false;

    // Set once the script has been asked to stop: the runner is killed when it has not answered by then.
    std::optional<std::chrono::steady_clock::time_point> m_killTime;

    QString m_scriptName;
};
