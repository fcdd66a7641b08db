#pragma once

#include <QString>

namespace ZECore {

// "pbkdf2$sha256$100000$<salt>$<hash>", the two in Base64
struct PasswordHash
{
    static QString make(const QString &password);
    static bool isHash(const QString &);
    static bool matches(const QString &hash, const QString &password);
};

} // namespace ZECore
