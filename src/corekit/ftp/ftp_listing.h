#pragma once

#include "corekit/ftp/ftp_manager.h"

#include <QByteArray>

#include <optional>

namespace ZECore {

// Reads a line such as "type=file;size=12;modify=20240502101530; a.pdf". Nothing is returned for what is no entry of the folder:
// "." and "..", totals, and names that hold a slash.
std::optional<FtpItem> parseMlsdLine(const QByteArray &line);

// The same for a line as "ls -l" or "dir" print it.
std::optional<FtpItem> parseListLine(const QByteArray &line);

// True for a line that seems to stand for an entry other than "." and "..", whether or not parseListLine can read it.
bool isEntryLine(const QByteArray &line);

} // namespace ZECore
