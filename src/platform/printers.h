#pragma once

#include <QStringList>

namespace platform {

// The printers of the print system; empty when there is none.
[[nodiscard]] QStringList printerNames();

} // namespace platform
