#pragma once

#include <QJSValue>
#include <QVariant>

#include <optional>

// The error of a script that hands over a value which variantFromJavaScript refuses.
inline constexpr QLatin1StringView valueTooComplex{"The value is nested too deeply or has too many items"};

// Converts a value that a script has made. Returns nothing for one that would exhaust the stack or the memory of the server.
std::optional<QVariant> variantFromJavaScript(const QJSValue &value);
