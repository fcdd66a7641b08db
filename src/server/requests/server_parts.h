#pragma once

#include <QString>

#include <functional>
#include <string>

class ElementQuestions;
class FlowImport;
class FlowProcessor;
class FlowRegistry;
class FlowSchedule;
class FlowSubmission;
class JobDBManager;
class JobInfoManager;
class OstrelSettings;
class ToolRegistry;

// What those who answer calls may use. A handler finds it in soap->user, so there is no global server.
struct ServerParts
{
    OstrelSettings &settings;
    ToolRegistry &tools;
    ElementQuestions &questions;
    FlowRegistry &flows;
    FlowSubmission &submission;
    FlowImport &importer;
    FlowSchedule &schedule;
    FlowProcessor &processor;
    JobDBManager &jobDb;
    JobInfoManager &jobInfo;
    std::function<QString()> getServerStatus;
    std::function<bool()> isNoActivity;
    std::function<void()> requestCleanUp;
    std::function<void()> shutdownServer;
};

// The text in UTF-8, without the characters that XML cannot hold.
std::string toWire(const QString &text);

QString fromWire(const std::string &text);
