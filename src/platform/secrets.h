#pragma once

#include <QString>

#include <optional>

namespace platform {

QString protectText(const QString &plain);                   // an already protected text comes back unchanged
std::optional<QString> unprotectText(const QString &stored); // plain text as it stands; nullopt: protected with another key
QString installationSecret(const QString &name); // 43 random characters, made at first use, the same for every program

} // namespace platform
