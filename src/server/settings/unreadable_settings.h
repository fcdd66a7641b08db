#pragma once

#include <QString>

// The first file with settings that is there but can't be read, else empty. A start would take it for missing and write a new one
// in its place. The reason may pass: the system has no file handle to spare, or the disk fails.
QString findUnreadableSettings();

// The same for the folder with the flows, without which they would all be off, and for those with job tickets, without which no
// start succeeds.
QString findUnreadableFolder();

// The first folder or file that is there but can't be written, of those that the server can't do without: with the settings, the
// logs, and the tickets and datasets of jobs. They may be owned by somebody else since they were put back from a backup.
QString findUnwritablePlace();
