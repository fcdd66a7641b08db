#pragma once

struct ServerParts;
class ServerRequest;
enum class Outcome;

// Requests that change flows or the log.
namespace flowRequests {
Outcome validate(ServerRequest &, ServerParts &); // only says that the submit request around it validates
Outcome submit(ServerRequest &, ServerParts &);
Outcome start(ServerRequest &, ServerParts &);
Outcome import(ServerRequest &, ServerParts &);
Outcome saveMessage(ServerRequest &, ServerParts &);
} // namespace flowRequests
