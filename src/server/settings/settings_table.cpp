#include "server/settings/settings_table.h"

#include "server/settings/settings_values.h"

#include <QMap>

using namespace ZECore;

namespace {

// Each of these puts a text into one member; false when the text doesn't fit.
using Put = bool (*)(SettingsValues &, const QString &);

template<typename Value>
Value &member(SettingsValues &values, Value SettingsValues::*which)
{
    return values.*which;
}

template<typename Value>
Value &member(SettingsValues &values, Value AlertSettings::*which)
{
    return values.mail.*which;
}

template<auto which>
bool text(SettingsValues &values, const QString &value)
{
    member(values, which) = value;
    return true;
}

template<auto which>
bool flag(SettingsValues &values, const QString &value)
{
    member(values, which) = value == "Yes";
    return value == "Yes" || value == "No";
}

constexpr int largest = 100'000'000; // No clock overflows with this many minutes.

template<auto which, int lowest = 0>
bool number(SettingsValues &values, const QString &value)
{
    bool fits = false;
    const int parsed = value.toInt(&fits);
    if (fits && parsed >= 0)
        member(values, which) = std::clamp(parsed, lowest, largest);
    return fits && parsed >= 0;
}

template<auto which>
bool port(SettingsValues &values, const QString &value)
{
    const ushort parsed = value.toUShort();
    if (parsed)
        member(values, which) = parsed;
    return parsed;
}

template<auto which>
bool timeLimit(SettingsValues &values, const QString &value)
{
    const bool fits = number<which>(values, value);
    if (member(values, which) == 0)
        member(values, which) = int(std::chrono::minutes(std::chrono::days(1)).count());
    return fits;
}

bool connections(SettingsValues &values, const QString &value)
{
    values.ftpConnections = value;
    bool isNumber = false;
    value.toUInt(&isNumber);
    return isNumber || value == "Automatic";
}

bool timeOfDay(SettingsValues &values, const QString &value)
{
    const QTime time = QTime::fromString(value, "h:mm");
    if (time.isValid())
        values.cleanUpAt = time;
    return time.isValid();
}

bool logSaving(SettingsValues &values, const QString &value)
{
    values.logSaving = value == "Safe" ? LogManager::Saving::Safe : LogManager::Saving::Fast;
    return true;
}

bool recipients(SettingsValues &values, const QString &value)
{
    values.mail.recipients = XMLValueProcessor(value).emailInfos();
    return true;
}

bool ignored(SettingsValues &, const QString &)
{
    return true;
}

using V = SettingsValues;
using A = AlertSettings;

const QMap<QString, Put> members{
    {"Processing/LanguageEnvironment", text<&V::languageEnvironment>},
    {"MailSend/SMTPServerAddress", text<&A::smtpServer>},
    {"MailSend/SMTPPort", number<&A::smtpPort>},
    {"MailSend/SMTPAuth", flag<&A::smtpAuthentication>},
    {"MailSend/SMTPUserName", text<&A::smtpUser>},
    {"MailSend/SMTPPassword", text<&A::smtpPassword>},
    {"MailSend/UseSecurePasswordVerification", flag<&A::securePasswordVerification>},
    {"MailSend/UseSecureConnection", flag<&A::secureConnection>},
    {"MailSend/UserNameInEmails", text<&A::mailUserName>},
    {"MailSend/ReplyEmailAddress", text<&A::replyAddress>},
    {"FtpProxy/ProxyHost", text<&V::proxyHost>},
    {"FtpProxy/ProxyType", text<&V::proxyType>},
    {"FtpProxy/ProxyUserName", text<&V::proxyUser>},
    {"FtpProxy/ProxyPassword", text<&V::proxyPassword>},
    {"FtpProxy/ProxyPort", number<&V::proxyPort>},
    {"MacFileTypes/AddExtension", flag<&V::addExtension>},
    {"Processing/ConcurrentFileTransfers", number<&V::fileTransfers, 1>},
    {"Processing/FTPConnections", connections},
    {"Processing/ConcurrentExternalProcesses", number<&V::externalProcesses, 1>},
    {"Processing/ConcurrentSlotsAvailable", number<&V::slotsPerElement>},
    {"Processing/ScanInputFolderEverySeconds", number<&V::scanInputSeconds, 1>},
    {"Processing/ScanIntermFolderEverySeconds", number<&V::scanIntermediateSeconds, 1>},
    {"Processing/ProcessFileOnlyAfterSeconds", number<&V::fileRestsSeconds>},
    {"Processing/ReactivateFlowsUponStartup", flag<&V::reactivateFlows>},
    {"Processing/StopIfFreeDiskSpace", number<&V::stopBelowMB>},
    {"ErrorHandling/AbortFileTransfersAfter", timeLimit<&V::abortTransfersMinutes>},
    {"ErrorHandling/AbortProcessesAfter", timeLimit<&V::abortProcessesMinutes>},
    {"ErrorHandling/RetryMailTransfers", number<&V::retryMailMinutes>},
    {"ErrorHandling/RetryFTPTransfers", number<&V::retryFtpMinutes>},
    {"ErrorHandling/RetryUnreachableFolder", number<&V::retryFolderMinutes>},
    {"ErrorHandling/RetryFailedExternalProcesses", number<&V::retryProcessMinutes>},
    {"ProblemAlerts/SendProblemAlertsTo", recipients},
    {"ProblemAlerts/ProblemJobArrives", flag<&A::problemJobArrives>},
    {"ProblemAlerts/LongProcess", number<&A::longProcessMinutes>},
    {"ProblemAlerts/MailServerIsDown", number<&A::mailServerDownHours>},
    {"ProblemAlerts/FTPSiteIsDown", number<&A::ftpSiteDownHours>},
    {"ProblemAlerts/FolderIsUnreachable", number<&A::folderUnreachableMinutes>},
    {"ProblemAlerts/ExternalProcessFails", flag<&A::externalProcessFails>},
    {"ProblemAlerts/ExecutionLogWasNotFinalized", flag<&A::logNotFinalized>},
    {"ProblemAlerts/AlertIfFreeDiskSpace", number<&V::alertBelowMB>},
    {"ApplicationData/ApplicationDataRoot", ignored}, // OstrelSettings works out the folders
    {"ApplicationData/KeepInternalJobTicketsForHours", number<&V::keepTicketsHours>},
    {"ApplicationData/KeepLogMessagesForHours", number<&V::keepLogHours>},
    {"ApplicationData/RunCleanupStartingAt", timeOfDay},
    {"ApplicationData/RunCleanupEveryHours", number<&V::cleanUpEveryHours, 1>},
    {"Logging/SavingLogMessages", logSaving},
    {"Logging/ExportMessagesToXML", flag<&V::exportLog>},
    {"Logging/DestinationFolder", ignored},
    {"Logging/LogDebugMessages", flag<&V::logDebugMessages>},
    {"Logging/LogToTextFile", flag<&V::logToTextFile>},
    {"InternalCommunication/ServerName", text<&V::serverName>},
    {"InternalCommunication/SecureCommunication", flag<&V::secureCommunication>},
    {"InternalCommunication/PortForListeningToPictora", port<&V::designerPort>},
    {"InternalCommunication/PortForListeningToQuillon", port<&V::clientPort>},
    {"InternalCommunication/PortForListeningByWatchdog", port<&V::watchdogPort>},
    {"InternalCommunication/PortForWatchdogServer", port<&V::watchdogServerPort>},
    {"InternalCommunication/CompressClientJobs", flag<&V::compressClientJobs>},
    {"InternalCommunication/DesignerUserName", text<&V::designerUser>},
    {"InternalCommunication/DesignerPassword", text<&V::designerPassword>},
    {"InternalCommunication/SSLKeyPassword", text<&V::sslKeyPassword>},
    {"RemountVolumes/VolumesInfo", ignored}, // This is for an operating system that we do not run on.
};

} // namespace

bool putSetting(SettingsValues &values, const QString &key, const QString &value)
{
    return members.value(key, ignored)(values, value);
}
