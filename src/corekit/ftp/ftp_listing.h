#pragma once

#include "corekit/ftp/ftp_manager.h"

#include <QByteArray>

#include <optional>

namespace ZECore {

// One line of a listing. None for what is no entry: "." and "..", totals, names that hold a slash.
std::optional<FtpItem> parseMlsdLine(const QByteArray &line); // "type=file;size=12;modify=20240502101530; a.pdf"
std::optional<FtpItem> parseListLine(const QByteArray &line); // as "ls -l" or "dir" print it

} // namespace ZECore
