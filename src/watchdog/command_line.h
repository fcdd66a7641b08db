#pragma once

#include <QStringList>

// Applies the debugging options (see the usage text) and reports unknown words. Returns false when it has shown the help, after
// which the program ends.
[[nodiscard]] bool applyOptions(const QStringList &arguments);
