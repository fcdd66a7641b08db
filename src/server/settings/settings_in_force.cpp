#include "server/settings/settings_in_force.h"

#include "corekit/files/disk_room.h"
#include "corekit/ftp/ftp_connections.h"
#include "corekit/log/languages.h"
#include "corekit/log/localize_manager.h"
#include "corekit/problems/element_problems.h"
#include "corekit/problems/problem_jobs.h"
#include "corekit/text/encode.h"
#include "env/env_manager.h"
#include "platform/settings_store.h"
#include "server/settings/settings_values.h"
#include "server/watch/ftp_watch_folder.h"
#include "server/watch/watch_folder.h"

#include <QSettings>

#include <algorithm>

using namespace Qt::StringLiterals;
using namespace ZECore;

namespace {

// Days are exported from the one on which this was switched on. The clock may have run ahead then.
void exportLog(const SettingsValues &values)
{
    const auto remembered = platform::openSettings(platform::SettingsScope::User, EnvManager::serverId());
    QDate since = QDate::fromString(remembered->value(u"XmlExportingActivated"_s).toString(), Qt::ISODate);
    if (values.exportLog && (!since.isValid() || since > QDate::currentDate()))
        since = QDate::currentDate();
    remembered->setValue(u"XmlExportingActivated"_s, values.exportLog ? since.toString(Qt::ISODate) : QString());
    LogManager::instance().setXMLExport(values.exportLog, values.serverName, values.logExportFolder, since);
}

// Lines to other machines pause for longer than programs on this one do, and no server tells whether an upload has ended.
// What comes after the file has been fetched and removed is lost. A longer rest that the user has set counts.
std::chrono::seconds uploadsRestFor(std::chrono::seconds filesRestFor)
{
    constexpr int timesLonger = 6;
    constexpr std::chrono::seconds least(6);
    constexpr std::chrono::seconds longEnough(30);
    return std::max(filesRestFor, std::clamp(timesLonger * filesRestFor, least, longEnough));
}

// Tickets and logs are written while a download fills the disk.
void keepDiskFree(const SettingsValues &values)
{
    constexpr qint64 megabytesAboveLimit = 64;
    DiskRoom::keepFree((values.stopBelowMB + megabytesAboveLimit) << 20, values.root);
}

} // namespace

void chooseLanguageEnvironment(const SettingsValues &values)
{
    EncodeEnvironment::setRunningInJapaneseEnvironment(values.languageEnvironment == u"Japanese");
}

void putInForce(const SettingsValues &values)
{
    chooseLanguageEnvironment(values);
    LocalizeManager::instance().setLanguage(languagesFolder(), languageFolderForName(values.uiLanguage));
    keepDiskFree(values);

    LogManager &log = LogManager::instance();
    log.setLogMessaging(values.logSaving);
    log.setLogDebugMessages(values.logDebugMessages);
    log.setLogToTextFile(values.logToTextFile);
    exportLog(values);

    AlertManager::instance().setAlertSettings(values.mail, values.serverName);
    ProblemJobManager::instance().setProblemFilesFolder(values.problemFiles);
    ElementProblems::instance().setRetryIntervals({.folder = values.retryFolderMinutes,
                                                   .process = values.retryProcessMinutes,
                                                   .ftp = values.retryFtpMinutes,
                                                   .mail = values.retryMailMinutes});

    BasicWatchFolder::setCheckSizeThenMovePeriod(values.fileRestsSeconds);
    BasicWatchFolder::setRestOfUploads(uploadsRestFor(std::chrono::seconds(values.fileRestsSeconds)));
    const bool isAutomatic = values.ftpConnections == u"Automatic";
    setMostFtpConnections(isAutomatic ? values.fileTransfers : std::max(1, values.ftpConnections.toInt()));
}
