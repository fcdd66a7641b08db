#include "corekit/users/password_hash.h"

#include <QPasswordDigestor>
#include <QRandomGenerator>
#include <QStringList>

namespace ZECore {

namespace {

constexpr int rounds = 100'000, length = 32;
const QString mark = QStringLiteral("pbkdf2$sha256$");

QByteArray derive(const QString &password, const QByteArray &salt, int count)
{
    return QPasswordDigestor::deriveKeyPbkdf2(QCryptographicHash::Sha256, password.toUtf8(), salt, count, length);
}

} // namespace

QString PasswordHash::make(const QString &password)
{
    QByteArray salt(16, Qt::Uninitialized);
    QRandomGenerator::system()->fillRange(reinterpret_cast<quint32 *>(salt.data()), salt.size() / 4);
    return mark + QString::number(rounds) + u'$' + QString::fromLatin1(salt.toBase64()) + u'$' +
           QString::fromLatin1(derive(password, salt, rounds).toBase64());
}

bool PasswordHash::isHash(const QString &text)
{
    return text.startsWith(mark) && text.count(u'$') == 4;
}

bool PasswordHash::matches(const QString &hash, const QString &password)
{
    const QStringList parts = hash.split(u'$');
    if (!isHash(hash) || parts[2].toInt() < 1)
        return false;
    const QByteArray wanted = QByteArray::fromBase64(parts[4].toLatin1());
    const QByteArray given = derive(password, QByteArray::fromBase64(parts[3].toLatin1()), parts[2].toInt());
    int difference = int(wanted.size() ^ given.size()); // as long for a wrong password as for a right one
    for (qsizetype i = 0; i < std::min(wanted.size(), given.size()); ++i)
        difference |= wanted[i] ^ given[i];
    return difference == 0;
}

} // namespace ZECore
