// What "NevaroWatchdog COMMAND" does besides watching. Each function prints its errors and returns the exit code.
#pragma once

#include <QStringList>

int installWatchdog();

// Ends this installation's watchdog and server, and removes the service.
int uninstallWatchdog();

int startInstalledWatchdog(const QStringList &arguments);

// Returns at once; the watchdog ends when the server has finished its running jobs.
int quitWatchdog();

// Prints one line about this installation. The exit codes are part of the program's interface; the script "run" reads them.
enum class InstallationStatus { Running = 0, NoWatchdog = 3, NoServer = 4 };
InstallationStatus printStatus();
