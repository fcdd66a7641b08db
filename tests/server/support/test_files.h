#pragma once

#include <QByteArray>
#include <QString>

#include <functional>

void write(const QString &path, const QByteArray &content); // its folders are made
QByteArray read(const QString &path);                       // "missing" when it is
bool waitFor(const std::function<bool()> &condition);       // a minute, for a server that shares its machine
