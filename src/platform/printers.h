#pragma once

#include <QStringList>

namespace platform {

[[nodiscard]] QStringList printerNames(); // empty without a print system

} // namespace platform
