#pragma once

#include <QString>

namespace GuiLib {

// What a stored value looks like to people: "Auto-managed", "*.pdf; *.ps", asterisks for secrets.
QString propertyDisplayText(const QString &type, const QString &editor, const QString &value, const QString &editors);

// A text with variables in one line, a condition as one reads it, or a script expression. Empty for all other values.
QString enteredExpression(const QString &editor, const QString &value);

// The whole value, for tool tips.
QString propertyValueSummary(const QString &tag, const QString &type, const QString &editor, const QString &value,
                             const QString &editors);

// A secret is never shown, searched or logged.
bool isSecret(const QString &tag, const QString &type, const QString &editors);

// Flows keep a path on an FTP server with one character per byte, so that it finds its folder whatever the server's encoding.
QString readableRemotePath(const QString &stored);
QString storedRemotePath(const QString &typed);

} // namespace GuiLib
