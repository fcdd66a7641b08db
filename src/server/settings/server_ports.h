#pragma once

#include <QStringList>

class SettingsDocument;

// Keeps the server reachable whatever ports were chosen.
namespace serverPorts {

// The key of a port that has the same number as another one. Empty when all are different.
QString findDuplicate(const SettingsDocument &document);

// Called at start-up, before the server listens. A changed port that cannot be opened, or that equals another one, goes back to
// the one of the last start. Then the ports are published for designers and the watchdog. Returns a sentence for each fallback.
QStringList settle(SettingsDocument &document);

} // namespace serverPorts
