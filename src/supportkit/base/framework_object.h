#pragma once

#include "corekit/log/log_interface.h"

#include <QObject>
#include <QVariant>

#include <memory>

class BaseFrameworkEnvironment;

// What scripts can reach: public Q_INVOKABLE functions and properties are the script's, each with one sentence of help in a
// Q_CLASSINFO of its name. An object without a parent belongs to whoever asked for it: a script or a unique_ptr.
class FrameworkObject : public QObject
{
    Q_OBJECT
public:
    explicit FrameworkObject(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &scriptName = {});
    const std::shared_ptr<BaseFrameworkEnvironment> &environment() const { return m_environment; }

    // The call to stop with. It isn't the object's own when a persistent script has kept the object from an earlier call.
    const std::shared_ptr<BaseFrameworkEnvironment> &runningCall() const;

    std::shared_ptr<ZECore::ILogInterface> getLogInterface() const;

    // Writes to the log of the call. This is for C++ elements; scripts use log.
    void logVariant(ZECore::LogType type, const QString &text, const QVariant &arguments = {}) const;

    // The same with the number that scripts give; one that names no type counts as information.
    void logVariant(int type, const QString &text, const QVariant &arguments = {}) const;

private:
    const std::shared_ptr<BaseFrameworkEnvironment> m_environment;
};

// Whether Qt would write the value otherwise than scripts do: 0.30000000000000004 for 0.3, or a date with "T" and milliseconds.
bool isWrittenAsInScript(const QVariant &value);

// The value as a script writes it.
QString textOf(const QVariant &value);

// The texts of a list, or a single value as a list; empty for null.
QStringList textList(const QVariant &value);

// A log record. A single argument takes the place of %1, the items of a list those of %11, %12 and so on.
ZECore::LogMessage scriptMessage(ZECore::LogType type, const QString &text, const QVariant &arguments);
