#include "corekit/base/sqlite_file.h"
#include "corekit/users/password_hash.h"
#include "corekit/users/user_db.h"
#include "corekit/users/user_schema.h"

#include <QMessageAuthenticationCode>
#include <QRandomGenerator>
#include <QVariant>

namespace ZECore {

namespace {

namespace Column {
enum { GroupId, FullName, Address, Password, Role, AllGroups, AllSubmitPoints, AllCheckpoints };
}

// What was right once is remembered under a key that lives no longer than this process.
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

UserDBManager::UserDBManager() : file_(std::make_shared<SqliteFile>()) {}

UserDBManager &UserDBManager::instance()
{
    static UserDBManager *manager = new UserDBManager;
    return *manager;
}

void UserDBManager::finalize()
{
    instance().closeDatabase();
}

int UserDBManager::setDatabaseFiles(const QString &settingsFolder)
{
    {
        const std::lock_guard lock(mutex_);
        path_ = settingsFolder + QStringLiteral("/users.db");
    }
    return file_->open(getDatabaseFile(), SqliteFile::Mode::Create, userSchema) ? 0 : 1;
}

QString UserDBManager::getDatabaseFile() const
{
    const std::lock_guard lock(mutex_);
    return path_;
}

void UserDBManager::closeDatabase()
{
    file_->close();
}

QVariantList UserDBManager::record(const QString &user) const
{
    QVariantList found;
    if (!user.isEmpty())
        file_->exec("SELECT groupid, fullname, email, password, role, allgroups, allsubmitpoints, allcheckpoints "
                    "FROM users LEFT JOIN groups ON groups.id=groupid WHERE users.name=?",
                    {user}, [&](const QVariantList &row) { found = row; });
    return found;
}

bool UserDBManager::checkUserPassword(const QString &user, const QString &password)
{
    const QVariantList found = record(user);
    if (found.isEmpty() || password.isEmpty())
        return false;
    const QString hash = found[Column::Password].toString();
    const QByteArray given = fingerprint(hash, password);
    {
        const std::lock_guard lock(mutex_);
        if (checked_.value(user) == given)
            return true;
    }
    if (!PasswordHash::matches(hash, password))
        return false;
    const std::lock_guard lock(mutex_);
    checked_.insert(user, given);
    return true;
}

UserRole UserDBManager::getUserRole(const QString &user) const
{
    const QVariantList found = record(user);
    return found.isEmpty() ? UserRole::Operator : UserRole(qBound(0, found[Column::Role].toInt(), 2));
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
    file_->exec("SELECT elementid FROM points JOIN grouppoints ON pointid=id WHERE groupid=? AND flowid=? AND type=? ORDER BY id",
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
    const UserRole role = UserRole(found[Column::Role].toInt());
    Permission permission{role == UserRole::Administrator || (role == UserRole::JobManager && found[Column::AllGroups].toBool()), {user}};
    if (role == UserRole::JobManager)
        file_->exec(
            "SELECT name FROM users WHERE name<>? AND groupid IN (SELECT seenid FROM groupgroups WHERE groupid=?) ORDER BY name",
            {user, found[Column::GroupId]}, [&](const QVariantList &row) { permission.ids << row[0].toString(); });
    return permission;
}

} // namespace ZECore
