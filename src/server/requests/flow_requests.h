#pragma once

struct ServerParts;
class ServerRequest;
enum class Outcome;

// The requests of the designer that change flows or the log.
namespace flowRequests {

// Does nothing itself: its presence makes the submit request around it validate the flow.
Outcome validate(ServerRequest &request, ServerParts &server);

Outcome submit(ServerRequest &request, ServerParts &server);
Outcome start(ServerRequest &request, ServerParts &server);
Outcome import(ServerRequest &request, ServerParts &server);

// Writes the designer's message to the log as a warning.
Outcome saveMessage(ServerRequest &request, ServerParts &server);

} // namespace flowRequests
