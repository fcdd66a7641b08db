#pragma once

#include "corekit/log/log_manager.h"
#include "corekit/problems/alert_manager.h"

#include <QString>
#include <QTime>

// Everything that the administrator can set, as plain values.
struct SettingsValues
{
    QString uiLanguage = "English";
    QString languageEnvironment = "Western"; // or "Japanese"
    ZECore::AlertSettings mail;              // MailSend/* and ProblemAlerts/*

    QString proxyHost, proxyType = "No proxy", proxyUser, proxyPassword;
    int proxyPort = 0;

    int fileTransfers = 2, externalProcesses = 1, slotsPerElement = 1; // slots: 0 means any number
    QString ftpConnections = "Automatic";
    int scanInputSeconds = 10, scanIntermediateSeconds = 100, fileRestsSeconds = 5;
    bool reactivateFlows = true, addExtension = false;
    int stopBelowMB = 500, alertBelowMB = 1000;

    int abortTransfersMinutes = 120, abortProcessesMinutes = 20; // 0 in the file is 1440 here
    int retryMailMinutes = 10, retryFtpMinutes = 10, retryFolderMinutes = 5, retryProcessMinutes = 0; // 0: never

    int keepTicketsHours = 48, keepLogHours = 48, cleanUpEveryHours = 24;
    QTime cleanUpAt = QTime(2, 0);

    ZECore::LogManager::Saving logSaving = ZECore::LogManager::Saving::Fast;
    bool exportLog = false, logDebugMessages = false, logToTextFile = false;
    QString logExportFolder;

    QString serverName, designerUser, designerPassword, sslKeyPassword;
    bool secureCommunication = false, compressClientJobs = true;
    int designerPort = 51003, clientPort = 51004, watchdogPort = 51053, watchdogServerPort = 51083;

    QString root, temp, backing, tickets, datasets, propertySets, flows, settings, logs, problemFiles; // absolute and existing
};
