#pragma once

#include <QString>

// The script that is running in this thread, as the functions that it calls see it.
class RunningScript
{
public:
    // Null while no script runs in this thread.
    static RunningScript *current();

    // Makes `script` the running one and returns the one before it.
    static RunningScript *exchangeCurrent(RunningScript *script);

    virtual ~RunningScript() = default;

    // The script sees an exception with this text when the function that it has called returns.
    virtual void throwError(const QString &text) = 0;

    // True from throwError until the script has seen the exception.
    virtual bool hasPendingError() const = 0;
};
