#pragma once

#include <QByteArray>
#include <QString>

#include <optional>

// Texts in files: with a named encoding, or without one. Then reading finds it out, and writing uses UTF-8.
QString decodeText(const QByteArray &bytes, const QString &encoding);

// Returns nothing when the encoding is unknown. A text that begins a file gets a byte order mark where readers need one.
std::optional<QByteArray> encodeText(const QString &text, const QString &encoding, bool beginsFile = false);
