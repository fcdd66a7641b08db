#include "corekit/users/password_hash.h"

#include <QRandomGenerator>
#include <QStringList>

#include <openssl/evp.h>

#include <new>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

constexpr int rounds = 100'000;
constexpr int length = 32;
constexpr int saltLength = 16;

// The parts of a stored hash, between its dollar signs.
enum HashPart { RoundsPart = 2, SaltPart = 3, KeyPart = 4 };

const QString mark = u"pbkdf2$sha256$"_s;

// OpenSSL takes a seventh of the time that Qt's own function takes for the same hash.
QByteArray derive(const QString &password, const QByteArray &salt, int count)
{
    const QByteArray text = password.toUtf8();
    QByteArray key(length, Qt::Uninitialized);
    const bool isDerived =
        PKCS5_PBKDF2_HMAC(text.data(), int(text.size()), reinterpret_cast<const unsigned char *>(salt.data()), int(salt.size()),
                          count, EVP_sha256(), length, reinterpret_cast<unsigned char *>(key.data()));
    if (!isDerived)
        throw std::bad_alloc();
    return key;
}

} // namespace

QByteArray randomBytes(qsizetype count)
{
    QByteArray bytes(count, Qt::Uninitialized);
    std::ranges::generate(bytes, [] { return char(QRandomGenerator::system()->generate()); });
    return bytes;
}

QString PasswordHash::make(const QString &password)
{
    const QByteArray salt = randomBytes(saltLength);
    return mark + QString::number(rounds) + u'$' + QString::fromLatin1(salt.toBase64()) + u'$' +
           QString::fromLatin1(derive(password, salt, rounds).toBase64());
}

bool PasswordHash::isHash(const QString &text)
{
    return text.startsWith(mark) && text.count(u'$') == KeyPart;
}

bool PasswordHash::matches(const QString &hash, const QString &password)
{
    const QStringList parts = hash.split(u'$');
    if (!isHash(hash) || parts[RoundsPart].toInt() < 1) {
        // Otherwise the time would tell which user names exist.
        derive(password, QByteArray(saltLength, 0), rounds);
        return false;
    }
    const QByteArray wanted = QByteArray::fromBase64(parts[KeyPart].toLatin1());
    const QByteArray given = derive(password, QByteArray::fromBase64(parts[SaltPart].toLatin1()), parts[RoundsPart].toInt());
    // The comparison takes the same time wherever the two differ.
    int difference = int(wanted.size() ^ given.size());
    for (qsizetype i = 0; i < std::min(wanted.size(), given.size()); ++i)
        difference |= wanted[i] ^ given[i];
    return difference == 0;
}

} // namespace ZECore
