/*
 * Reads the watchdog's settings and supplies a default for what is missing or unusable. The
 * constructor loads the file once, enters the missing numbers and writes it back; later calls use
 * the values in memory, and getWatchedProcesses adds the server's keys in the same way. A
 * GException from the file ends in the log, so the log has to be open before, as it is in watch().
 */
#include "watchdog/preferences.h"

#include "env/env_manager.h"
#include "env/xml_values.h"
#include "foundation/errors/exception.h"
#include "watchdog/dump.h"

#include <QFile>
#include <QFileInfo>

using ZECore::EnvManager;
using ZECore::XMLValues;

namespace {

constexpr char monitoring[] = "ProcessMonitoring";
constexpr char startup[] = "StartupPreferences";

// The first word of this table that is among the options counts.
constexpr std::pair<const char *, int> priorities[] = {{"LowPriority", 10},          {"LowestPriority", 20},
                                                       {"AboveNormalPriority", -10}, {"HighPriority", -19},
                                                       {"RealTimePriority", -20},    {"NormalPriority", 0}};

struct NumberSetting
{
    const char *key;

    // This value holds for what is no number, or less than the least.
    int standard;
    int least;

    // Text that is no int, an empty one included, gives the standard, and so does a number below
    // the least: a SoapTimeout of 0 becomes 30. The stored text stays as it is.
    int valueIn(const GPrefModule &settings) const
    {
        bool isNumber = false;
        const int value = QString::fromStdString(settings.GetValue(monitoring, key)).toInt(&isNumber);
        return isNumber && value >= least ? value : standard;
    }
};

// Any int is accepted here, since 0 or less has a meaning of its own: it turns pings off.
constexpr NumberSetting pingSeconds{.key = "PingInterval", .standard = 30, .least = INT_MIN};
constexpr NumberSetting mostRestarts{.key = "MaxNumberOfRestarts", .standard = 10, .least = 0};
constexpr NumberSetting periodMinutes{.key = "ResetRestartCountPeriod", .standard = 60, .least = 0};
constexpr NumberSetting soapSeconds{.key = "SoapTimeout", .standard = 30, .least = 1};

int priorityOf(const QStringList &options)
{
    // The order of the table decides, not that of the options: "HighPriority LowPriority" gives
    // 10. Upper and lower case matter.
    for (const auto &[word, priority] : priorities)
        if (options.contains(word))
            return priority;
    return 0;
}

} // namespace

KRDPreferences::KRDPreferences() : m_settings(load(filePath("CustomSettings.prefs")))
{
    // Fills in only the keys that are missing, so that the file shows which numbers can be set.
    for (const NumberSetting &number : {pingSeconds, mostRestarts, periodMinutes, soapSeconds})
        setting(monitoring, number.key, std::to_string(number.standard).c_str());
    save(m_settings);
}

QString KRDPreferences::filePath(const QString &name)
{
    const QString folder = platform::programDataFolder(platform::SpecialFolder::MachineData, EnvManager::watchdogId());
    // An empty folder has to stay empty: with the slash added, the path would lead to the root
    // folder.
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
        // With an empty module the constructor can go on and fill in the defaults.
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
    // The values stand in the order of the members of Rules: restarts, period, pingInterval.
    return {mostRestarts.valueIn(m_settings), std::chrono::minutes(periodMinutes.valueIn(m_settings)),
            std::chrono::seconds(pingSeconds.valueIn(m_settings))};
}

std::chrono::seconds KRDPreferences::soapTimeout() const
{
    return std::chrono::seconds(soapSeconds.valueIn(m_settings));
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
    // Split at spaces, without regard to quotes, so a single argument cannot contain a space.
    server.arguments = setting(startup, server.key + " ExtraArguments", "").split(' ', Qt::SkipEmptyParts);
    const QStringList options = setting(startup, server.key + " WatchdogOptions", "").split(' ', Qt::SkipEmptyParts);
    server.optional = options.contains("optional");
    server.watched = !options.contains("notwatched");
    server.priority = priorityOf(options);
    // Only the exact word counts: "True" or "1" leaves the server out.
    const bool starts = setting(startup, server.key + " Start", "true") == "true";
    // Comes after the last call of setting(), so that newly entered keys reach the file together.
    save(m_settings);
    return starts ? QList{server} : QList<KRDWatchedProcess>();
}

quint16 KRDPreferences::getWatchdogPort()
{
    return EnvManager::port(XMLValues::UP_IC_WATCHDOGPORT);
}
