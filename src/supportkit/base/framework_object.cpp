#include "supportkit/base/framework_object.h"

#include "supportkit/base/javascript_value.h"
#include "supportkit/environment/framework_environment.h"
#include "supportkit/environment/running_script.h"

#include <QJSValue>

FrameworkObject::FrameworkObject(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &scriptName)
    : m_environment(std::move(environment))
{
    setObjectName(scriptName);
}

void FrameworkObject::setEnvironment(std::shared_ptr<BaseFrameworkEnvironment> environment)
{
    m_environment = std::move(environment);
}

std::shared_ptr<ZECore::ILogInterface> FrameworkObject::getLogInterface() const
{
    return m_environment->call().log;
}

void FrameworkObject::logVariant(int type, const QString &text, const QVariant &arguments) const
{
    m_environment->log().log(scriptMessage(type, text, arguments));
}

QVariant plainVariant(const QVariant &value)
{
    if (value.metaType() != QMetaType::fromType<QJSValue>())
        return value;
    // Reading a JavaScript value would drop an exception that the script has not seen yet.
    RunningScript *const script = RunningScript::current();
    if (script && script->hasPendingError())
        return {};
    const std::optional<QVariant> converted = variantFromJavaScript(value.value<QJSValue>());
    if (script && !converted)
        script->throwError(valueTooComplex);
    return converted.value_or(QVariant());
}

QStringList textList(const QVariant &value)
{
    const QVariant plain = plainVariant(value);
    if (plain.typeId() == QMetaType::QString)
        return {plain.toString()};
    QStringList texts;
    for (const QVariant &item : plain.toList())
        texts.append(plainVariant(item).toString());
    return texts;
}

ZECore::LogMessage scriptMessage(int type, const QString &text, const QVariant &arguments)
{
    ZECore::LogMessage message;
    using ZECore::LogType;
    const bool isKnown = type == int(LogType::Debug) || type == int(LogType::Warning) || type == int(LogType::Error);
    message.type = isKnown ? LogType(type) : LogType::Info;
    message.text = text;
    const QVariant plain = plainVariant(arguments);
    if (plain.typeId() == QMetaType::QVariantList || plain.typeId() == QMetaType::QStringList) {
        QStringList items = textList(plain);
        for (QString &item : items)
            item = ZECore::conv(item);
        message.argument = items.join(u',');
    } else {
        message.argument = plain.toString();
    }
    return message;
}
