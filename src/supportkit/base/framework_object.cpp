#include "supportkit/base/framework_object.h"

#include "supportkit/environment/framework_environment.h"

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
    return value.metaType() == QMetaType::fromType<QJSValue>() ? value.value<QJSValue>().toVariant() : value;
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
    message.type = type >= -1 && type <= 3 && type != 0 ? ZECore::LogType(type) : ZECore::LogType::Info;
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
