#pragma once

#include <QStringList>

// What "--help" prints.
extern const char watchdogUsage[];

// The first word that is no command, no option and no option's value; empty when there is none.
[[nodiscard]] QString findUnknownArgument(const QStringList &arguments);

// Applies the options, which are for debugging.
void applyOptions(const QStringList &arguments);
