#pragma once

#include "platform/process.h"

#include <QString>

#include <functional>
#include <string>

// Whose installation it is. The owner of the machine folder runs watchdog and server, and nobody else does: whoever may write
// there decides which scripts run.
namespace platform {

// Each program calls this first. Root becomes the owner for good, before it reads or writes anything that others may change.
// False, with a sentence on the standard error output, when that isn't possible. Other users stay who they are.
[[nodiscard]] bool enterInstallation();

// For a program that needs to be root afterwards: does the work in a child process that has entered the installation, and returns
// its answer. No other thread may run yet, and no settings may have been opened.
bool doInInstallation(const std::function<bool()> &work);

// True when this user can't enter the folder of the installed service: she is no member of its group, or not yet in this session.
[[nodiscard]] bool isKeptOutOfService();

// True when this user may start the watchdog and the server.
[[nodiscard]] bool isOurInstallation();

// A sentence about the user who may start them.
[[nodiscard]] QString whoseInstallation();

// Says on the standard error output that this process works on the installation's data already.
void reportInUse(const ProcessRef &process);

// The path of the Unix socket on which a service of this installation listens. Whoever may enter the machine folder can reach it,
// and nobody else can listen in its place.
[[nodiscard]] std::string serviceSocket(const char *service);

// False when the machine folder lies on a file system without Unix sockets, as some shares are: no program of the installation
// could reach another one there.
[[nodiscard]] bool canHoldSockets();

// Opens a data folder that lies elsewhere to the group that may enter the machine folder.
void shareWithMembers(const QString &folder);

// Keeps what the service manager has given to this process from the programs that it starts. Called before the first thread.
void keepCapabilities();

} // namespace platform
