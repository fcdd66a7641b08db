#pragma once

class ServerRequest;
enum class Outcome;
struct RemoteParts;

// Answers a request of the types AdditionalData, Metadata or HeavyInfo, or returns NotYet until the answer is known. To a remote
// user, a job that he may not see is unknown.
Outcome answerJobDetailRequest(ServerRequest &request, RemoteParts &parts);
