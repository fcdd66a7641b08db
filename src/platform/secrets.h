#pragma once

#include <QString>

#include <optional>

// Passwords that settings hold, and those that programs of one installation share. Both lie in the machine folder, which is
// closed to others, so every program that may read the settings can use them and a copied settings file tells nothing.
namespace platform {

// An empty text and an already protected one come back unchanged. nullopt when there is no key, because the machine folder cannot
// be written: the text must not be stored then.
[[nodiscard]] std::optional<QString> protectText(const QString &plain);

// Plain text as it stands; nullopt when it was protected by another installation.
[[nodiscard]] std::optional<QString> unprotectText(const QString &stored);

// 64 random characters, made at first use and the same for every program from then on; empty when they cannot be stored. They
// replace the 43 of earlier versions, whose designers told them to whoever listened on the server's port.
[[nodiscard]] QString installationSecret(const QString &name);

} // namespace platform
