#pragma once

#include <QStringList>

// Applies the options for who looks for a fault (see the usage text) and tells of words that mean nothing. False: the help was
// asked for and shown, and the program ends.
[[nodiscard]] bool applyOptions(const QStringList &arguments);
