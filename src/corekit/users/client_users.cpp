#include "corekit/base/sqlite_file.h"
#include "corekit/users/password_hash.h"
#include "corekit/users/user_db.h"
#include "corekit/users/user_schema.h"

#include <QVariant>

namespace ZECore {

namespace {

QVariant valueOf(const UserFile &file, const char *sql, const QVariantList &values)
{
    QVariant value;
    if (file)
        file->exec(sql, values, [&](const QVariantList &row) { value = row[0]; });
    return value;
}

bool run(const UserFile &file, const char *sql, const QVariantList &values)
{
    return file && file->exec(sql, values);
}

QuillonPoint pointOf(const QVariantList &row)
{
    return {row[0].toString(), row[1].toString(), QuillonPoint::PointType(row[2].toInt())};
}

} // namespace

QString QuillonGroup::getGroupName() const
{
    return valueOf(file_, "SELECT name FROM groups WHERE id=?", {id_}).toString();
}
bool QuillonGroup::setGroupName(const QString &name)
{
    return !name.isEmpty() && run(file_, "UPDATE groups SET name=? WHERE id=?", {name, id_});
}
bool QuillonGroup::allGroups() const
{
    return valueOf(file_, "SELECT allgroups FROM groups WHERE id=?", {id_}).toBool();
}
bool QuillonGroup::allSubmitPoints() const
{
    return valueOf(file_, "SELECT allsubmitpoints FROM groups WHERE id=?", {id_}).toBool();
}
bool QuillonGroup::allCheckpoints() const
{
    return valueOf(file_, "SELECT allcheckpoints FROM groups WHERE id=?", {id_}).toBool();
}
bool QuillonGroup::setAllGroups(bool all)
{
    return run(file_, "UPDATE groups SET allgroups=? WHERE id=?", {int(all), id_});
}
bool QuillonGroup::setAllSubmitPoints(bool all)
{
    return run(file_, "UPDATE groups SET allsubmitpoints=? WHERE id=?", {int(all), id_});
}
bool QuillonGroup::setAllCheckpoints(bool all)
{
    return run(file_, "UPDATE groups SET allcheckpoints=? WHERE id=?", {int(all), id_});
}

QList<QuillonGroup> QuillonGroup::getPermissionGroups() const
{
    QList<QuillonGroup> groups;
    if (file_)
        file_->exec("SELECT seenid FROM groupgroups WHERE groupid=? ORDER BY seenid", {id_},
                    [&](const QVariantList &row) { groups << QuillonGroup(file_, row[0].toLongLong()); });
    return groups;
}

QList<QuillonPoint> QuillonGroup::getPermissionPoints() const
{
    QList<QuillonPoint> points;
    if (file_)
        file_->exec("SELECT flowid, elementid, type FROM points JOIN grouppoints ON pointid=id WHERE groupid=? ORDER BY id",
                    {id_}, [&](const QVariantList &row) { points << pointOf(row); });
    return points;
}

bool QuillonGroup::setPermissionGroup(const QuillonGroup &seen)
{
    return run(file_, "INSERT OR IGNORE INTO groupgroups VALUES(?,?)", {id_, seen.id_});
}

bool QuillonGroup::unsetPermissionGroup(const QuillonGroup &seen)
{
    return run(file_, "DELETE FROM groupgroups WHERE groupid=? AND seenid=?", {id_, seen.id_});
}

bool QuillonGroup::setPermissionPoint(const QuillonPoint &point)
{
    return run(file_, "INSERT OR IGNORE INTO points(flowid, elementid, type) VALUES(?,?,?)",
               {point.getFlowId(), point.getElementId(), int(point.getType())}) &&
           run(file_, "INSERT OR IGNORE INTO grouppoints SELECT ?, id FROM points WHERE flowid=? AND elementid=?",
               {id_, point.getFlowId(), point.getElementId()});
}

bool QuillonGroup::unsetPermissionPoint(const QuillonPoint &point)
{
    return run(file_,
               "DELETE FROM grouppoints WHERE groupid=? AND pointid IN (SELECT id FROM points WHERE flowid=? AND elementid=?)",
               {id_, point.getFlowId(), point.getElementId()});
}

void QuillonUser::setPassword(const QString &password)
{
    password_ = password.isEmpty() || PasswordHash::isHash(password) ? password : PasswordHash::make(password);
}

std::optional<QuillonGroup> QuillonUser::getGroup() const
{
    return groupId_ ? std::optional(QuillonGroup(file_, groupId_)) : std::nullopt;
}

void QuillonUser::setGroup(const std::optional<QuillonGroup> &group)
{
    groupId_ = group ? group->id_ : 0;
}

bool QuillonUser::submit()
{
    return !userName.isEmpty() &&
           run(file_, "UPDATE users SET name=?, fullname=?, email=?, password=?, role=?, groupid=? WHERE id=?",
               {userName, fullName, email, password_, int(role), groupId_ ? QVariant(groupId_) : QVariant(), id_});
}

bool ClientUserDBManager::openDatabase(const QString &path)
{
    auto file = std::make_shared<SqliteFile>();
    if (!file->open(path, SqliteFile::Mode::ReadWrite, userSchema))
        return false;
    file_ = std::move(file);
    return true;
}

void ClientUserDBManager::closeDatabase()
{
    file_.reset();
}

void ClientUserDBManager::updatePoints(const QList<QuillonPoint> &points)
{
    if (!file_)
        return;
    file_->transaction([&] {
        for (const QuillonPoint &point : points)
            run(file_, "INSERT OR IGNORE INTO points(flowid, elementid, type) VALUES(?,?,?)",
                {point.getFlowId(), point.getElementId(), int(point.getType())});
        return true;
    });
}

void ClientUserDBManager::moveFlow(const QString &fromFlowId, const QString &toFlowId)
{
    run(file_, "UPDATE OR REPLACE points SET flowid=? WHERE flowid=?", {toFlowId, fromFlowId});
}

QList<QuillonGroup> ClientUserDBManager::getGroups() const
{
    QList<QuillonGroup> groups;
    if (file_)
        file_->exec("SELECT id FROM groups ORDER BY name", {},
                    [&](const QVariantList &row) { groups << QuillonGroup(file_, row[0].toLongLong()); });
    return groups;
}

QList<QuillonUser> ClientUserDBManager::getUsers() const
{
    QList<QuillonUser> users;
    if (!file_)
        return users;
    file_->exec("SELECT id, name, fullname, email, password, role, groupid FROM users ORDER BY name", {},
                [&](const QVariantList &row) {
                    QuillonUser user(file_, row[0].toLongLong());
                    user.userName = row[1].toString();
                    user.fullName = row[2].toString();
                    user.email = row[3].toString();
                    user.password_ = row[4].toString();
                    user.role = UserRole(qBound(0, row[5].toInt(), 2));
                    user.groupId_ = row[6].toLongLong();
                    users << user;
                });
    return users;
}

QList<QuillonPoint> ClientUserDBManager::getPoints() const
{
    QList<QuillonPoint> points;
    if (file_)
        file_->exec("SELECT flowid, elementid, type FROM points ORDER BY id", {},
                    [&](const QVariantList &row) { points << pointOf(row); });
    return points;
}

std::optional<QuillonGroup> ClientUserDBManager::createGroup(const QString &name)
{
    if (name.isEmpty() || !run(file_, "INSERT INTO groups(name) VALUES(?)", {name}))
        return std::nullopt;
    return QuillonGroup(file_, valueOf(file_, "SELECT id FROM groups WHERE name=?", {name}).toLongLong());
}

std::optional<QuillonUser> ClientUserDBManager::createUser(const QString &name, const QuillonGroup &group)
{
    if (name.isEmpty() || !run(file_, "INSERT INTO users(name, groupid) VALUES(?,?)", {name, group.id_}))
        return std::nullopt;
    QuillonUser user(file_, valueOf(file_, "SELECT id FROM users WHERE name=?", {name}).toLongLong());
    user.userName = name;
    user.groupId_ = group.id_;
    return user;
}

void ClientUserDBManager::removeGroup(const QuillonGroup &group)
{
    run(file_, "DELETE FROM groups WHERE id=?", {group.id_});
}
void ClientUserDBManager::removeUser(const QuillonUser &user)
{
    run(file_, "DELETE FROM users WHERE id=?", {user.id_});
}

} // namespace ZECore
