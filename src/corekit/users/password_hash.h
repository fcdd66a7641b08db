#pragma once

#include <QString>

namespace ZECore {

// Bytes from the system's secure generator.
QByteArray randomBytes(qsizetype count);

// A stored password has the form "pbkdf2$sha256$100000$<salt>$<hash>", with salt and hash in Base64.
struct PasswordHash
{
    // Hashes the password with a new random salt.
    static QString make(const QString &password);

    static bool isHash(const QString &text);

    // Takes the same time whether the password is right or wrong, and also when `hash` is no hash at all.
    static bool matches(const QString &hash, const QString &password);
};

} // namespace ZECore
