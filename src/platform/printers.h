#pragma once

#include <QStringList>

namespace platform {

QStringList printerNames(); // `lpstat -e`; empty without a print system

} // namespace platform
