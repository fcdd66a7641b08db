#pragma once

#include <QByteArray>
#include <QString>

#include <optional>

class BaseFrameworkEnvironment;

// Reads a file into memory for a script. Returns nothing when it can't be read; one of more than 256 MB also raises an error.
std::optional<QByteArray> readWholeFile(const QString &path, BaseFrameworkEnvironment &environment);
