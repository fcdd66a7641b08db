#include "server/settings/server_ports.h"

#include "env/ports.h"
#include "env/xml_values.h"
#include "server/settings/settings_document.h"

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

quint16 portIn(const SettingsDocument &document, const QString &key)
{
    return document.value(key).toUShort();
}

bool isDuplicate(const SettingsDocument &document, const QString &key)
{
    return std::ranges::any_of(
        ports::keys(), [&](const QString &other) { return other != key && portIn(document, other) == portIn(document, key); });
}

bool mustFallBack(const SettingsDocument &document, const QString &key)
{
    const quint16 worked = ports::inForce(key);
    if (worked == 0 || worked == portIn(document, key))
        return false;
    if (isDuplicate(document, key))
        return true;
    // The watchdog listens on its own port already.
    return key != XMLValues::UP_IC_WATCHDOGPORT && !ports::isFree(portIn(document, key));
}

} // namespace

QString serverPorts::findDuplicate(const SettingsDocument &document)
{
    for (const QString &key : ports::keys())
        if (isDuplicate(document, key))
            return key;
    return {};
}

QStringList serverPorts::settle(SettingsDocument &document)
{
    const QStringList keys = ports::keys();
    QStringList notices;
    // One fallback may take the port that another key has just been given, so the search starts again after each.
    const auto findNext = [&] {
        return std::ranges::find_if(keys, [&](const QString &key) { return mustFallBack(document, key); });
    };
    for (auto key = findNext(); key != keys.end(); key = findNext()) {
        const QString worked = QString::number(ports::inForce(*key));
        notices << u"Port %1 (%2) can't be opened; using port %3 as before"_s.arg(document.value(*key), *key, worked);
        document.setValue(*key, worked);
    }
    for (const QString &key : keys)
        ports::publish(key, portIn(document, key));
    return notices;
}
