#pragma once

#include <QByteArray>
#include <QString>

// Writes the file and makes the folders above it. The test fails if that can't be done.
void writeFile(const QString &path, const QByteArray &content = "content");

// The bytes of the file, or "missing" if it can't be read.
QByteArray contentOf(const QString &path);
