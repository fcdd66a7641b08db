#pragma once

#include <QString>

#include <optional>

// Passwords that settings hold, and those that programs of one installation share. Both lie in the machine folder, which is
// closed to others, so every program that may read the settings can use them and a copied settings file tells nothing.
namespace platform {

// An already protected text comes back unchanged, and so does an empty one, or any when the machine folder cannot be written.
[[nodiscard]] QString protectText(const QString &plain);
// Plain text as it stands; nullopt when it was protected by another installation.
[[nodiscard]] std::optional<QString> unprotectText(const QString &stored);
// 43 random characters, made at first use and the same for every program from then on; empty when they cannot be stored.
[[nodiscard]] QString installationSecret(const QString &name);

} // namespace platform
