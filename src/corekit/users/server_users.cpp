#include "corekit/base/sqlite_file.h"
#include "corekit/users/password_hash.h"
#include "corekit/users/user_db.h"
#include "corekit/users/user_schema.h"

#include <QMessageAuthenticationCode>
#include <QRandomGenerator>
#include <QScopeGuard>
#include <QVariant>

namespace ZECore {

namespace {

namespace Column {
enum { GroupId, FullName, Address, Password, Role, AllGroups, AllSubmitPoints, AllCheckpoints };
}

// A hash that is quick to check. Its key exists only in the memory of this process.
QByteArray fingerprint(const QString &hash, const QString &password)
{
    static const QByteArray key = [] {
        QByteArray random(32, Qt::Uninitialized);
        QRandomGenerator::system()->fillRange(reinterpret_cast<quint32 *>(random.data()), random.size() / 4);
        return random;
    }();
    return QMessageAuthenticationCode::hash(hash.toUtf8() + '\0' + password.toUtf8(), key, QCryptographicHash::Sha256);
}

} // namespace

UserDBManager::UserDBManager() : m_file(std::make_shared<SqliteFile>()) {}

UserDBManager &UserDBManager::instance()
{
    static UserDBManager *manager = new UserDBManager;
    return *manager;
}

bool UserDBManager::setDatabaseFiles(const QString &settingsFolder)
{
    {
        const std::lock_guard lock(m_mutex);
        m_path = settingsFolder + QStringLiteral("/users.db");
    }
    return m_file->open(getDatabaseFile(), SqliteFile::Mode::Create, userSchema);
}

QString UserDBManager::getDatabaseFile() const
{
    const std::lock_guard lock(m_mutex);
    return m_path;
}

void UserDBManager::closeDatabase()
{
    m_file->close();
}

QVariantList UserDBManager::record(const QString &user) const
{
    QVariantList found;
    if (!user.isEmpty())
        m_file->exec("SELECT groupid, fullname, email, password, role, allgroups, allsubmitpoints, allcheckpoints "
                     "FROM users LEFT JOIN groups ON groups.id=groupid WHERE users.name=?",
                     {user}, [&](const QVariantList &row) { found = row; });
    return found;
}

bool UserDBManager::checkUserPassword(const QString &user, const QString &password)
{
    if (user.isEmpty() || password.isEmpty())
        return false;
    const QString hash = record(user).value(Column::Password).toString();
    const QByteArray given = fingerprint(hash, password);
    if (isRemembered(user, given))
        return true;
    m_hashing.acquire();
    const auto release = qScopeGuard([this] { m_hashing.release(); });
    if (isRemembered(user, given)) // another call of the same client was ahead in the queue
        return true;
    if (!PasswordHash::matches(hash, password))
        return false;
    const std::lock_guard lock(m_mutex);
    m_goodLogins.insert(user, given);
    return true;
}

bool UserDBManager::isRemembered(const QString &user, const QByteArray &fingerprint) const
{
    const std::lock_guard lock(m_mutex);
    return m_goodLogins.value(user) == fingerprint;
}

UserRole UserDBManager::getUserRole(const QString &user) const
{
    const QVariantList found = record(user);
    return found.isEmpty() ? UserRole::Operator : storedRole(found[Column::Role].toInt());
}

QString UserDBManager::getUserFullName(const QString &user) const
{
    return record(user).value(Column::FullName).toString();
}

QStringList UserDBManager::getUserEmail(const QString &user) const
{
    return record(user).value(Column::Address).toString().split(u'|', Qt::SkipEmptyParts);
}

Permission UserDBManager::selectPoints(const QString &user, const QString &flowId, QuillonPoint::PointType type) const
{
    const QVariantList found = record(user);
    if (found.isEmpty())
        return {};
    Permission permission;
    permission.all = found[type == QuillonPoint::SubmitPoint ? Column::AllSubmitPoints : Column::AllCheckpoints].toBool();
    m_file->exec(
        "SELECT elementid FROM points JOIN grouppoints ON pointid=id WHERE groupid=? AND flowid=? AND type=? ORDER BY id",
        {found[Column::GroupId], flowId, int(type)}, [&](const QVariantList &row) { permission.ids << row[0].toString(); });
    return permission;
}

Permission UserDBManager::selectUserSubmitPoints(const QString &user, const QString &flowId) const
{
    return selectPoints(user, flowId, QuillonPoint::SubmitPoint);
}

Permission UserDBManager::selectUserCheckpoints(const QString &user, const QString &flowId) const
{
    return selectPoints(user, flowId, QuillonPoint::Checkpoint);
}

// An operator sees his own jobs; a job manager those of the groups that his group sees; an administrator all.
Permission UserDBManager::selectUserJobUsers(const QString &user) const
{
    const QVariantList found = record(user);
    if (found.isEmpty())
        return {};
    const UserRole role = storedRole(found[Column::Role].toInt());
    Permission permission{role == UserRole::Administrator || (role == UserRole::JobManager && found[Column::AllGroups].toBool()),
                          {user}};
    if (role == UserRole::JobManager)
        m_file->exec(
            "SELECT name FROM users WHERE name<>? AND groupid IN (SELECT seenid FROM groupgroups WHERE groupid=?) ORDER BY name",
            {user, found[Column::GroupId]}, [&](const QVariantList &row) { permission.ids << row[0].toString(); });
    return permission;
}

} // namespace ZECore
