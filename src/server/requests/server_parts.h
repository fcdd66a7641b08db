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
class OstrelSettings;
class ServerRequest;
class ToolRegistry;
enum class Outcome;

// The version that the server tells its callers.
struct WireVersion
{
    static constexpr int release = 9;
    static constexpr int releaseType = 1;
    static constexpr int update = 0;
};

// The parts of the server that the handlers of calls may use. A handler finds it in soap->user, so there is no global server.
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
    std::function<QString()> getServerStatus;
    std::function<bool()> isNoActivity;
    std::function<void()> requestCleanUp;
    std::function<void()> shutdownServer;

    // Carries out a request for the file, the fields or the pages of a job.
    std::function<Outcome(ServerRequest &)> answerJobDetails = {};
};

// The text in UTF-8, without the characters that XML cannot hold.
std::string toWire(const QString &text);

QString fromWire(const std::string &text);
