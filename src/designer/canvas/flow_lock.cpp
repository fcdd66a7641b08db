#include "designer/canvas/flow_lock.h"

#include <QPasswordDigestor>
#include <QRandomGenerator>

using namespace Qt::StringLiterals;
using ZECore::FlowObject;
using ZECore::FlowObjectField;

namespace Pictora {

namespace {

constexpr int rounds = 100000, hashSize = 32;
const QString passwordAttribute = u"LockPassword"_s;

QString hashed(const QString &password, const QByteArray &salt)
{
    const QByteArray hash =
        QPasswordDigestor::deriveKeyPbkdf2(QCryptographicHash::Sha256, password.toUtf8(), salt, rounds, hashSize);
    return u"pbkdf2$sha256$%1$%2$%3"_s.arg(rounds).arg(QLatin1StringView(salt.toHex()), QLatin1StringView(hash.toHex()));
}

QByteArray newSalt()
{
    QByteArray salt(16, Qt::Uninitialized);
    QRandomGenerator::system()->generate(salt.begin(), salt.end());
    return salt;
}

bool fits(const QString &password, const QString &stored)
{
    if (stored.isEmpty())
        return password.isEmpty();
    return hashed(password, QByteArray::fromHex(stored.section(u'$', 3, 3).toLatin1())) == stored;
}

} // namespace

bool FlowLock::isLocked(const FlowObject &header)
{
    return header.getFieldAsString(u"Locked"_s) == "Yes"_L1;
}

bool FlowLock::hasPassword(const FlowObject &header)
{
    return isLocked(header) && !header.getField(u"Locked"_s).getProperty(passwordAttribute).isEmpty();
}

void FlowLock::lock(FlowObject header, const QString &password)
{
    FlowObjectField locked = header.createField(u"Locked"_s);
    locked.setValue(u"Yes"_s);
    if (password.isEmpty())
        locked.removeProperty(passwordAttribute);
    else
        locked.setProperty(passwordAttribute, hashed(password, newSalt()));
}

bool FlowLock::unlock(FlowObject header, const QString &password)
{
    FlowObjectField locked = header.getField(u"Locked"_s);
    if (locked.isNull() || !fits(password, locked.getProperty(passwordAttribute)))
        return false;
    locked.setValue(u"No"_s);
    locked.removeProperty(passwordAttribute);
    return true;
}

} // namespace Pictora
