/*
 * Ties a script object to its environment and turns what scripts log into log records. Both forms
 * of logVariant() end in scriptMessage(), which gets its arguments from textList() and textOf().
 * These write finite numbers and dates as a script would, and leave the rest to Qt.
 */
#include "supportkit/base/framework_object.h"

#include "supportkit/environment/framework_environment.h"
#include "supportkit/environment/running_script.h"
#include "vbscript/value.h"

#include <cmath>

using namespace Qt::StringLiterals;

FrameworkObject::FrameworkObject(std::shared_ptr<BaseFrameworkEnvironment> environment, const QString &scriptName)
    : m_environment(std::move(environment))
{
    setObjectName(scriptName);
}

// Outside a running script this falls back to the environment that the object was made with.
const std::shared_ptr<BaseFrameworkEnvironment> &FrameworkObject::runningCall() const
{
    const RunningScript *const script = RunningScript::current();
    return script ? script->environment() : m_environment;
}

std::shared_ptr<ZECore::ILogInterface> FrameworkObject::getLogInterface() const
{
    return m_environment->call().log;
}

void FrameworkObject::logVariant(ZECore::LogType type, const QString &text, const QVariant &arguments) const
{
    m_environment->log().log(scriptMessage(type, text, arguments));
}

void FrameworkObject::logVariant(int type, const QString &text, const QVariant &arguments) const
{
    using ZECore::LogType;
    // The number is compared before the cast, so one that matches none of these three is logged as
    // Info.
    const bool isKnown = type == int(LogType::Debug) || type == int(LogType::Warning) || type == int(LogType::Error);
    logVariant(isKnown ? LogType(type) : LogType::Info, text, arguments);
}

bool isWrittenAsInScript(const QVariant &value)
{
    // Infinity and NaN are excluded, so textOf() leaves them to QVariant.
    return value.typeId() == QMetaType::QDateTime || (value.typeId() == QMetaType::Double && std::isfinite(value.toDouble()));
}

QString textOf(const QVariant &value)
{
    return isWrittenAsInScript(value) ? vbs::toText(vbs::fromVariant(value)) : value.toString();
}

QStringList textList(const QVariant &value)
{
    // A null item inside a list still gives an empty text, so the items after it keep their
    // places. Only a single null gives an empty list.
    const bool isList = value.typeId() == QMetaType::QVariantList || value.typeId() == QMetaType::QStringList;
    if (!isList)
        return value.isNull() ? QStringList() : QStringList{textOf(value)};
    QStringList texts;
    for (const QVariant &item : value.toList())
        texts.append(textOf(item));
    return texts;
}

ZECore::LogMessage scriptMessage(ZECore::LogType type, const QString &text, const QVariant &arguments)
{
    ZECore::LogMessage message;
    message.type = type;
    message.text = text;
    if (arguments.isNull() && text.contains(u'%')) {
        // Nothing is to be filled in: the text may name a job such as "Flyer%20A4.pdf".
        message.text = u"%1"_s;
        message.argument = text;
    } else if (arguments.typeId() == QMetaType::QVariantList || arguments.typeId() == QMetaType::QStringList) {
        QStringList items = textList(arguments);
        // conv() is applied to each item before the join, so the commas that separate the items
        // don't pass through it.
        for (QString &item : items)
            item = ZECore::conv(item);
        message.argument = items.join(u',');
    } else {
        message.argument = textOf(arguments);
    }
    return message;
}
