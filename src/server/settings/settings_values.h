#pragma once

#include "corekit/log/log_manager.h"
#include "corekit/problems/alert_manager.h"

#include <QString>
#include <QTime>

// Everything that the administrator can set, as plain values.
struct SettingsValues
{
    QString uiLanguage = "English";

    // Either "Western" or "Japanese".
    QString languageEnvironment = "Western";

    // Holds the groups MailSend and ProblemAlerts.
    ZECore::AlertSettings mail;

    QString proxyHost;
    QString proxyType = "No proxy";
    QString proxyUser;
    QString proxyPassword;
    int proxyPort = 0;

    int fileTransfers = 2;
    int externalProcesses = 1;

    // Here 0 means any number.
    int slotsPerElement = 1;

    QString ftpConnections = "Automatic";
    int scanInputSeconds = 10;
    int scanIntermediateSeconds = 100;
    int fileRestsSeconds = 5;
    bool reactivateFlows = true;
    bool addExtension = false;
    int stopBelowMB = 500;
    int alertBelowMB = 1000;

    // For both limits, a 0 in the file is read as one day.
    int abortTransfersMinutes = 120;

    int abortProcessesMinutes = 20;

    // For all retry intervals, 0 means that there is no automatic retry.
    int retryMailMinutes = 10;

    int retryFtpMinutes = 10;
    int retryFolderMinutes = 5;
    int retryProcessMinutes = 0;

    int keepTicketsHours = 48;
    int keepLogHours = 48;
    int cleanUpEveryHours = 24;
    QTime cleanUpAt = QTime(2, 0);

    ZECore::LogManager::Saving logSaving = ZECore::LogManager::Saving::Fast;
    bool exportLog = false;
    bool logDebugMessages = false;
    bool logToTextFile = false;
    QString logExportFolder;

    QString serverName;
    QString designerUser;
    QString designerPassword;
    QString sslKeyPassword;
    bool secureCommunication = false;
    bool compressClientJobs = true;
    int designerPort = 51003;
    int clientPort = 51004;
    int watchdogPort = 51053;
    int watchdogServerPort = 51083;

    // This folder and the following ones are absolute and exist.
    QString root;

    QString temp;
    QString backing;
    QString tickets;
    QString datasets;
    QString propertySets;
    QString flows;
    QString settings;
    QString logs;
    QString problemFiles;

    // Where jobs lie while an element reads them, if others could change names on the way to their own folder.
    QString taken;
};
