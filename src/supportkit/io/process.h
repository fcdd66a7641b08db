#pragma once

#include "platform/process_group_guard.h"
#include "supportkit/base/framework_object.h"

#include <QProcess>

#include <optional>

// An outside program. It ends with the call that started it, unless it was started detached.
class ScriptProcess : public FrameworkObject
{
    Q_OBJECT
    Q_CLASSINFO("start", "Starts the program; true when it runs.")
    Q_CLASSINFO("wait", "Waits until the program has ended, or for so many seconds; true when it has ended.")
    Q_CLASSINFO("kill", "Ends the program and all that it has started.")
    Q_CLASSINFO("write", "Hands a text to the program's input.")
    Q_CLASSINFO("closeInput", "Tells the program that its input is complete.")
    Q_CLASSINFO("getOutput", "What the program has written since the last question.")
    Q_CLASSINFO("getErrors", "What the program has written as errors since the last question.")
    Q_CLASSINFO("getExitCode", "The exit code; -1 while the program runs, when it crashed or could not be started.")
public:
    ScriptProcess(std::shared_ptr<BaseFrameworkEnvironment> environment, const QStringList &command);
    ~ScriptProcess() override;

    // The constructor for scripts; it takes the program and its arguments, which may be given as lists.
    static std::unique_ptr<FrameworkObject> create(const std::shared_ptr<BaseFrameworkEnvironment> &environment,
                                                   const QVariantList &arguments);

    Q_INVOKABLE bool start();
    Q_INVOKABLE bool wait(double seconds = -1);
    Q_INVOKABLE void kill();
    Q_INVOKABLE bool write(const QString &text);
    Q_INVOKABLE void closeInput();
    Q_INVOKABLE QString getOutput();
    Q_INVOKABLE QString getErrors();
    Q_INVOKABLE int getExitCode();

private:
    bool isRunning();
    QString takeText(QProcess::ProcessChannel channel);

    const QStringList m_command;
    QProcess m_process;

    // Held only while the program runs, because it takes file descriptors and a script may start thousands of programs.
    std::optional<platform::ProcessGroupGuard> m_guard;

    bool m_wasStarted = false;
};

// Process.execute(program, argument …) and its kin
class ProcessFunctions : public FrameworkObject
{
    Q_OBJECT
    Q_CLASSINFO("execute", "Runs a program to its end and answers its exit code; -1 when it crashed or could not be started. "
                           "More than eight arguments go as a list.")
    Q_CLASSINFO("startDetached", "Starts a program that goes on after the call; true when it runs.")
public:
    using FrameworkObject::FrameworkObject;

    Q_INVOKABLE int execute(const QString &program, const QVariant &a = {}, const QVariant &b = {}, const QVariant &c = {},
                            const QVariant &d = {}, const QVariant &e = {}, const QVariant &f = {}, const QVariant &g = {},
                            const QVariant &h = {}) const;
    Q_INVOKABLE bool startDetached(const QString &program, const QVariant &a = {}, const QVariant &b = {}, const QVariant &c = {},
                                   const QVariant &d = {}, const QVariant &e = {}, const QVariant &f = {}, const QVariant &g = {},
                                   const QVariant &h = {}) const;
};
