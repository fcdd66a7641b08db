/*
 * Asks lpstat for the printer names, one per line, and returns none unless it ends normally within
 * ten seconds.
 */
#include "platform/printers.h"

#include "platform/process.h"

namespace platform {

QStringList printerNames()
{
    const RunResult result = runProgram("lpstat", {"-e"}, {.timeout = std::chrono::seconds(10), .attempts = 1});
    return result.end == RunResult::Finished ? QString::fromUtf8(result.output).split('\n', Qt::SkipEmptyParts) : QStringList();
}

} // namespace platform
