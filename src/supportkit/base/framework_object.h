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
    void setEnvironment(std::shared_ptr<BaseFrameworkEnvironment> environment); // for the functions of a class itself
    std::shared_ptr<ZECore::ILogInterface> getLogInterface() const;
    void logVariant(int type, const QString &text, const QVariant &arguments = {}) const; // C++ elements; scripts use log

private:
    std::shared_ptr<BaseFrameworkEnvironment> m_environment;
};

// Values from scripts, without the wrappers of the JavaScript engine.
QVariant plainVariant(const QVariant &value);
QStringList textList(const QVariant &value); // a list, or one text; nothing for null
ZECore::LogMessage scriptMessage(int type, const QString &text, const QVariant &arguments); // one value is %1, a list %11, %12 …
