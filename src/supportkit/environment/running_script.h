#pragma once

#include <QString>

#include <memory>

class BaseFrameworkEnvironment;

// The script that is running in this thread, as the functions that it calls see it.
class RunningScript
{
public:
    // Null while no script runs in this thread.
    static RunningScript *current();

    // Makes `script` the running one and returns the one before it.
    static RunningScript *exchangeCurrent(RunningScript *script);

    // The script sees an exception with this text when the function that it has called returns.
    void throwError(const QString &text) { m_error = text; }

    // Returns and clears the error that a function has raised in this thread's script; empty when there is none.
    static QString takeError();

    // The call that the script works for now.
    virtual const std::shared_ptr<BaseFrameworkEnvironment> &environment() const = 0;

protected:
    ~RunningScript() = default;

private:
    QString m_error;
};
