#pragma once

struct ServerParts;
class ServerRequest;
enum class Outcome;

// The requests for information about jobs.
namespace jobRequests {

// The rows of the designer's files pane.
Outcome jobsInfo(ServerRequest &request, ServerParts &server);

// The file, the fields or the pages of one job, by the type of the request.
Outcome details(ServerRequest &request, ServerParts &server);

} // namespace jobRequests
