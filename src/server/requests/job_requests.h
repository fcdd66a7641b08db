#pragma once

struct ServerParts;
class ServerRequest;
enum class Outcome;

// Requests for information about jobs.
namespace jobRequests {
Outcome jobsInfo(ServerRequest &, ServerParts &);
// What takes time to find out; these answer NotYet until it is there.
Outcome additionalData(ServerRequest &, ServerParts &);
Outcome metadata(ServerRequest &, ServerParts &);
Outcome heavyInfo(ServerRequest &, ServerParts &);
} // namespace jobRequests
