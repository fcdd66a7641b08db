/*
 * Sets, tests and removes the lock of a flow, which is one header field for the state and a
 * property of that field for the hash. lock() hashes with a fresh salt, and unlock() repeats the
 * hash with the salt it finds in the stored text. putIntoPackage() copies state and hash as they
 * are, so the same password unlocks the flow in the package.
 */
#include "designer/canvas/flow_lock.h"

#include "corekit/files/archive.h"
#include "corekit/flow/flow_package.h"
#include "env/xml_key.h"
#include "env/xml_values.h"

#include <QDir>
#include <QPasswordDigestor>
#include <QRandomGenerator>
#include <QTemporaryDir>

using namespace Qt::StringLiterals;
using ZECore::FlowObject;
using ZECore::FlowObjectField;
using ZECore::XMLKey;
using ZECore::XMLValues;

namespace Pictora {

namespace {

constexpr int saltSize = 16;
// The stored text is pbkdf2$sha256$100000$salt$hash; counted from 0, the salt is section 3.
constexpr int saltSection = 3;

// fits() hashes with this number, not with the one in the stored text, so another number here
// would make passwords stored before fail.
constexpr int rounds = 100000;
constexpr int hashSize = 32;
const QString passwordAttribute = u"LockPassword"_s;

QString hashed(const QString &password, const QByteArray &salt)
{
    const QByteArray hash =
        QPasswordDigestor::deriveKeyPbkdf2(QCryptographicHash::Sha256, password.toUtf8(), salt, rounds, hashSize);
    return u"pbkdf2$sha256$%1$%2$%3"_s.arg(rounds).arg(QLatin1StringView(salt.toHex()), QLatin1StringView(hash.toHex()));
}

QByteArray newSalt()
{
    QByteArray salt(saltSize, Qt::Uninitialized);
    QRandomGenerator::system()->generate(salt.begin(), salt.end());
    return salt;
}

bool fits(const QString &password, const QString &stored)
{
    // A lock without a password opens with an empty password only.
    if (stored.isEmpty())
        return password.isEmpty();
    return hashed(password, QByteArray::fromHex(stored.section(u'$', saltSection, saltSection).toLatin1())) == stored;
}

} // namespace

bool FlowLock::isLocked(const FlowObject &header)
{
    return header.getFieldAsString(XMLKey::LOCKED) == XMLValues::YES;
}

bool FlowLock::hasPassword(const FlowObject &header)
{
    return isLocked(header) && !header.getField(XMLKey::LOCKED).getProperty(passwordAttribute).isEmpty();
}

void FlowLock::lock(FlowObject header, const QString &password)
{
    FlowObjectField locked = header.createField(XMLKey::LOCKED);
    locked.setValue(XMLValues::YES);
    // A hash left in the field would still be asked for, so locking without a password has to
    // remove it.
    if (password.isEmpty())
        locked.removeProperty(passwordAttribute);
    else
        locked.setProperty(passwordAttribute, hashed(password, newSalt()));
}

bool FlowLock::unlock(FlowObject header, const QString &password)
{
    FlowObjectField locked = header.getField(XMLKey::LOCKED);
    const QString stored = locked.getProperty(passwordAttribute);
    // Earlier versions have kept the line end of a pasted password.
    if (locked.isNull() || (!fits(password, stored) && !fits(password + u'\n', stored)))
        return false;
    locked.setValue(XMLValues::NO);
    locked.removeProperty(passwordAttribute);
    return true;
}

bool FlowLock::putIntoPackage(const ZECore::FlowPtr &flow, const QString &package)
{
    const QTemporaryDir work;
    const QString content = work.filePath(u"content"_s);
    const QString flowFile = content + u"/flow.xml"_s;
    if (!work.isValid() || !QDir().mkpath(content) || !ZipHelper::extractFiles(package, content))
        return false;
    const std::shared_ptr<ZECore::Flow> packed = ZECore::Flow::open(flowFile);
    if (!packed)
        return false;
    const bool locked = isLocked(flow->getHeader());
    const QString hash = flow->getHeader().getField(XMLKey::LOCKED).getProperty(passwordAttribute);
    // With state and hash equal there is nothing to do, and the package is not written again.
    if (isLocked(packed->getHeader()) == locked &&
        packed->getHeader().getField(XMLKey::LOCKED).getProperty(passwordAttribute) == hash)
        return true;
    FlowObjectField field = packed->getHeader().createField(XMLKey::LOCKED);
    field.setValue(locked ? XMLValues::YES : XMLValues::NO);
    // Needed when the flow has no password but the packed one does: the old hash would stay
    // otherwise.
    field.removeProperty(passwordAttribute);
    if (!hash.isEmpty())
        field.setProperty(passwordAttribute, hash);
    // Lies beside the content folder, not in it, so that the archive is not packed into itself.
    const QString repacked = work.filePath(u"package.zip"_s);
    // The order protects the package: it is replaced last, and only after saving and compressing
    // have succeeded.
    return packed->save(flowFile) && ZipHelper::compressFolderContents(content, repacked) &&
           ZECore::putPackage(repacked, package).isEmpty();
}

} // namespace Pictora
