#include "server/settings/settings_table.h"

#include "server/settings/settings_values.h"

#include <QMap>

using namespace Qt::StringLiterals;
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
    member(values, which) = value == u"Yes";
    return value == u"Yes" || value == u"No";
}

constexpr int largest = 35'000'000; // Minutes that still fit into an int as seconds.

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
    return isNumber || value == u"Automatic";
}

bool timeOfDay(SettingsValues &values, const QString &value)
{
    const QTime time = QTime::fromString(value, u"h:mm"_s);
    if (time.isValid())
        values.cleanUpAt = time;
    return time.isValid();
}

bool logSaving(SettingsValues &values, const QString &value)
{
    values.logSaving = value == u"Safe" ? LogManager::Saving::Safe : LogManager::Saving::Fast;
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
    {u"Processing/LanguageEnvironment"_s, text<&V::languageEnvironment>},
    {u"MailSend/SMTPServerAddress"_s, text<&A::smtpServer>},
    {u"MailSend/SMTPPort"_s, number<&A::smtpPort>},
    {u"MailSend/SMTPAuth"_s, flag<&A::smtpAuthentication>},
    {u"MailSend/SMTPUserName"_s, text<&A::smtpUser>},
    {u"MailSend/SMTPPassword"_s, text<&A::smtpPassword>},
    {u"MailSend/UseSecurePasswordVerification"_s, flag<&A::securePasswordVerification>},
    {u"MailSend/UseSecureConnection"_s, flag<&A::secureConnection>},
    {u"MailSend/UserNameInEmails"_s, text<&A::mailUserName>},
    {u"MailSend/ReplyEmailAddress"_s, text<&A::replyAddress>},
    {u"FtpProxy/ProxyHost"_s, text<&V::proxyHost>},
    {u"FtpProxy/ProxyType"_s, text<&V::proxyType>},
    {u"FtpProxy/ProxyUserName"_s, text<&V::proxyUser>},
    {u"FtpProxy/ProxyPassword"_s, text<&V::proxyPassword>},
    {u"FtpProxy/ProxyPort"_s, number<&V::proxyPort>},
    {u"MacFileTypes/AddExtension"_s, flag<&V::addExtension>},
    {u"Processing/ConcurrentFileTransfers"_s, number<&V::fileTransfers, 1>},
    {u"Processing/FTPConnections"_s, connections},
    {u"Processing/ConcurrentExternalProcesses"_s, number<&V::externalProcesses, 1>},
    {u"Processing/ConcurrentSlotsAvailable"_s, number<&V::slotsPerElement>},
    {u"Processing/ScanInputFolderEverySeconds"_s, number<&V::scanInputSeconds, 1>},
    {u"Processing/ScanIntermFolderEverySeconds"_s, number<&V::scanIntermediateSeconds, 1>},
    {u"Processing/ProcessFileOnlyAfterSeconds"_s, number<&V::fileRestsSeconds>},
    {u"Processing/ReactivateFlowsUponStartup"_s, flag<&V::reactivateFlows>},
    {u"Processing/StopIfFreeDiskSpace"_s, number<&V::stopBelowMB>},
    {u"ErrorHandling/AbortFileTransfersAfter"_s, timeLimit<&V::abortTransfersMinutes>},
    {u"ErrorHandling/AbortProcessesAfter"_s, timeLimit<&V::abortProcessesMinutes>},
    {u"ErrorHandling/RetryMailTransfers"_s, number<&V::retryMailMinutes>},
    {u"ErrorHandling/RetryFTPTransfers"_s, number<&V::retryFtpMinutes>},
    {u"ErrorHandling/RetryUnreachableFolder"_s, number<&V::retryFolderMinutes>},
    {u"ErrorHandling/RetryFailedExternalProcesses"_s, number<&V::retryProcessMinutes>},
    {u"ProblemAlerts/SendProblemAlertsTo"_s, recipients},
    {u"ProblemAlerts/ProblemJobArrives"_s, flag<&A::problemJobArrives>},
    {u"ProblemAlerts/LongProcess"_s, number<&A::longProcessMinutes>},
    {u"ProblemAlerts/MailServerIsDown"_s, number<&A::mailServerDownHours>},
    {u"ProblemAlerts/FTPSiteIsDown"_s, number<&A::ftpSiteDownHours>},
    {u"ProblemAlerts/FolderIsUnreachable"_s, number<&A::folderUnreachableMinutes>},
    {u"ProblemAlerts/ExternalProcessFails"_s, flag<&A::externalProcessFails>},
    {u"ProblemAlerts/ExecutionLogWasNotFinalized"_s, flag<&A::logNotFinalized>},
    {u"ProblemAlerts/AlertIfFreeDiskSpace"_s, number<&V::alertBelowMB>},
    {u"ApplicationData/ApplicationDataRoot"_s, ignored}, // OstrelSettings works out the folders
    {u"ApplicationData/KeepInternalJobTicketsForHours"_s, number<&V::keepTicketsHours>},
    {u"ApplicationData/KeepLogMessagesForHours"_s, number<&V::keepLogHours>},
    {u"ApplicationData/RunCleanupStartingAt"_s, timeOfDay},
    {u"ApplicationData/RunCleanupEveryHours"_s, number<&V::cleanUpEveryHours, 1>},
    {u"Logging/SavingLogMessages"_s, logSaving},
    {u"Logging/ExportMessagesToXML"_s, flag<&V::exportLog>},
    {u"Logging/DestinationFolder"_s, ignored},
    {u"Logging/LogDebugMessages"_s, flag<&V::logDebugMessages>},
    {u"Logging/LogToTextFile"_s, flag<&V::logToTextFile>},
    {u"InternalCommunication/ServerName"_s, text<&V::serverName>},
    {u"InternalCommunication/SecureCommunication"_s, flag<&V::secureCommunication>},
    {u"InternalCommunication/PortForListeningToPictora"_s, port<&V::designerPort>},
    {u"InternalCommunication/PortForListeningToQuillon"_s, port<&V::clientPort>},
    {u"InternalCommunication/PortForListeningByWatchdog"_s, port<&V::watchdogPort>},
    {u"InternalCommunication/PortForWatchdogServer"_s, port<&V::watchdogServerPort>},
    {u"InternalCommunication/CompressClientJobs"_s, flag<&V::compressClientJobs>},
    {u"InternalCommunication/DesignerUserName"_s, text<&V::designerUser>},
    {u"InternalCommunication/DesignerPassword"_s, text<&V::designerPassword>},
    {u"InternalCommunication/SSLKeyPassword"_s, text<&V::sslKeyPassword>},
    {u"RemountVolumes/VolumesInfo"_s, ignored}, // This is for an operating system that we do not run on.
};

} // namespace

bool putSetting(SettingsValues &values, const QString &key, const QString &value)
{
    const Put put = members.value(key);
    return put && put(values, value);
}
