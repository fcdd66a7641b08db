#include "watchdog/preferences.h"

#include "env/env_manager.h"
#include "env/ports.h"
#include "env/xml_values.h"
#include "foundation/errors/exception.h"
#include "watchdog/dump.h"

#include <QFile>
#include <QFileInfo>

using ZECore::EnvManager, ZECore::XMLValues;

namespace {

constexpr char monitoring[] = "ProcessMonitoring", startup[] = "StartupPreferences", session[] = "WatchedProcesses";

const struct
{
    const char *key, *first;
} monitoringDefaults[] = {
    {"PingInterval", "30"}, {"MaxNumberOfRestarts", "10"}, {"ResetRestartCountPeriod", "60"}, {"SoapTimeout", "30"}};

const struct
{
    const char *word;
    int value;
} priorities[] = {{"LowPriority", 10},   {"LowestPriority", 20},    {"AboveNormalPriority", -10},
                  {"HighPriority", -19}, {"RealTimePriority", -20}, {"NormalPriority", 0}}; // the first one counts

int priorityOf(const QStringList &options)
{
    for (const auto &priority : priorities)
        if (options.contains(priority.word))
            return priority.value;
    return 0;
}

} // namespace

KRDPreferences::KRDPreferences()
    : m_settings(load(filePath("CustomSettings.prefs"))), m_session(load(filePath("SessionInfo.dat")))
{
    for (const auto &[key, first] : monitoringDefaults)
        setting(monitoring, key, first);
    save(m_settings);
}

QString KRDPreferences::filePath(const QString &name)
{
    const QString folder = platform::programDataFolder(platform::SpecialFolder::MachineData, EnvManager::watchdogId());
    return folder.isEmpty() ? folder : folder + '/' + name;
}

GPrefModule KRDPreferences::load(const QString &path)
{
    try {
        GPrefModule module(GPathName(QFile::encodeName(path).toStdString()));
        if (module.IsDamaged())
            LogText(path + " is damaged. What stands before the damage holds; the file is kept as .damaged");
        return module;
    } catch (const GException &error) {
        LogException(error, path);
        return GPrefModule();
    }
}

void KRDPreferences::save(GPrefModule &module)
{
    try {
        module.Flush();
    } catch (const GException &error) {
        LogException(error, "KRDPreferences");
    }
}

QString KRDPreferences::serviceName()
{
    return EnvManager::displayCompany() + ' ' + EnvManager::displayWatchdogName();
}

KRDProcessMonitor::Rules KRDPreferences::rules() const
{
    return {number("MaxNumberOfRestarts", 10, 0), std::chrono::minutes(number("ResetRestartCountPeriod", 60, 0)),
            std::chrono::seconds(number("PingInterval", 30, 0))};
}

std::chrono::seconds KRDPreferences::soapTimeout() const
{
    return std::chrono::seconds(number("SoapTimeout", 30, 1));
}

int KRDPreferences::number(const char *key, int standard, int least) const
{
    bool isNumber = false;
    const int value = QString::fromStdString(m_settings.GetValue(monitoring, key)).toInt(&isNumber);
    return isNumber && value >= least ? value : standard;
}

QString KRDPreferences::setting(const char *section, const QString &key, const char *first)
{
    if (!m_settings.HasKey(section, key.toStdString()))
        m_settings.SetValue(section, key.toStdString(), first);
    return QString::fromStdString(m_settings.GetValue(section, key.toStdString()));
}

QList<KRDWatchedProcess> KRDPreferences::getWatchedProcesses()
{
    KRDWatchedProcess server;
    server.name = EnvManager::displayCompany() + ' ' + EnvManager::displayServerName();
    server.key = "Server";
    server.path = QFileInfo(platform::applicationFilePath()).path() + "/Nevaro_Service";
    server.arguments = setting(startup, server.key + " ExtraArguments", "").split(' ', Qt::SkipEmptyParts);
    const QStringList options = setting(startup, server.key + " WatchdogOptions", "").split(' ', Qt::SkipEmptyParts);
    server.optional = options.contains("optional");
    server.watched = !options.contains("notwatched");
    server.priority = priorityOf(options);
    const bool starts = setting(startup, server.key + " Start", "true") == "true";
    save(m_settings);
    return starts ? QList{server} : QList<KRDWatchedProcess>();
}

ProcessRef KRDPreferences::getProcess(const QString &key) const
{
    const auto stored = [&](const char *what) {
        return QString::fromStdString(m_session.GetValue(session, (key + what).toStdString()));
    };
    return {stored(" PID").toLongLong(), stored(" Start Time").toULongLong()};
}

void KRDPreferences::setProcess(const QString &key, const ProcessRef &process)
{
    if (getProcess(key) == process)
        return;
    m_session.SetValue(session, (key + " PID").toStdString(), std::to_string(process.pid));
    m_session.SetValue(session, (key + " Start Time").toStdString(), std::to_string(process.startTime));
    save(m_session);
}

quint16 KRDPreferences::getWatchdogPort()
{
    return EnvManager::port(XMLValues::UP_IC_WATCHDOGPORT);
}

quint16 KRDPreferences::getServerPort()
{
    // The server may not have taken up a changed port yet, or may have fallen back from it.
    const quint16 inForce = ZECore::ports::inForce(XMLValues::UP_IC_WATCHDOGSERVERPORT);
    return inForce ? inForce : EnvManager::port(XMLValues::UP_IC_WATCHDOGSERVERPORT);
}
