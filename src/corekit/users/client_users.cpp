/*
 * Reads and changes users, groups and the points that groups may use, through one SQLite
 * connection that the manager shares with the groups and users it hands out. A group is little
 * more than an id: its getters query the file and its setters write at once. A user is a copy of a
 * row instead, whose fields change in memory and reach the file through submit(), which compares
 * them with the values last stored. Renaming or removing a user also rewrites the name in the jobs
 * file, so that a later user of the same name doesn't inherit old jobs.
 */
#include "corekit/base/sqlite_file.h"
#include "corekit/base/time_text.h"
#include "corekit/files/path_text.h"
#include "corekit/users/password_hash.h"
#include "corekit/users/user_db.h"
#include "corekit/users/user_schema.h"

#include <QFile>
#include <QVariant>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// A null QVariant stands for a closed file, a failed statement, no row or a NULL column alike.
// With several rows the last one wins.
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

// A row that a deleted flow has left may name an element of the other type.
bool storePoint(const UserFile &file, const QuillonPoint &point)
{
    // The update keeps the row's id, so links in grouppoints stay valid. A replace would delete
    // the row and insert it under a new id.
    return run(file, "INSERT INTO points(flowid, elementid, type) VALUES(?,?,?) ON CONFLICT DO UPDATE SET type=excluded.type",
               {point.getFlowId(), point.getElementId(), int(point.getType())});
}

QuillonPoint pointOf(const QVariantList &row)
{
    return {row[0].toString(), row[1].toString(), QuillonPoint::PointType(row[2].toInt())};
}

// The server keeps the names of those who have submitted jobs in a file beside the users.
bool renameInJobs(const UserFile &file, const QString &from, const QString &to)
{
    const QString users = valueOf(file, "SELECT file FROM pragma_database_list WHERE name='main'", {}).toString();
    const QString path = folderOf(users) + "/jobs.db"_L1;
    SqliteFile jobs;
    // Without a jobs file there is nothing to rename, which counts as success.
    return !QFile::exists(path) ||
           (jobs.open(path, SqliteFile::Mode::ReadWrite) && jobs.exec("UPDATE jobs SET username=? WHERE username=?", {to, from}));
}

// Somebody else may get the name later, but nothing that is older.
bool giveUpName(const UserFile &file, const QString &name)
{
    return run(file, "INSERT OR REPLACE INTO names VALUES(?,?)", {name, stampTime()});
}

// A name that nobody has.
QString nameOfFormerUser(const UserFile &file, QString name)
{
    // At least one mark is added even if the name is free by now. If "ann" plus one mark is taken,
    // the next try has two.
    do {
        name += formerUserMark;
    } while (!valueOf(file, "SELECT id FROM users WHERE name=?", {name}).isNull());
    return name;
}

} // namespace

QString QuillonGroup::getGroupName() const
{
    return valueOf(m_file, "SELECT name FROM groups WHERE id=?", {m_id}).toString();
}
bool QuillonGroup::setGroupName(const QString &name)
{
    return !name.isEmpty() && run(m_file, "UPDATE groups SET name=? WHERE id=?", {name, m_id});
}
// A null answer reads as false here and in the next two getters, so a group whose row is gone has
// none of these rights.
bool QuillonGroup::allGroups() const
{
    return valueOf(m_file, "SELECT allgroups FROM groups WHERE id=?", {m_id}).toBool();
}
bool QuillonGroup::allSubmitPoints() const
{
    return valueOf(m_file, "SELECT allsubmitpoints FROM groups WHERE id=?", {m_id}).toBool();
}
bool QuillonGroup::allCheckpoints() const
{
    return valueOf(m_file, "SELECT allcheckpoints FROM groups WHERE id=?", {m_id}).toBool();
}
bool QuillonGroup::setAllGroups(bool all)
{
    return run(m_file, "UPDATE groups SET allgroups=? WHERE id=?", {int(all), m_id});
}
bool QuillonGroup::setAllSubmitPoints(bool all)
{
    return run(m_file, "UPDATE groups SET allsubmitpoints=? WHERE id=?", {int(all), m_id});
}
bool QuillonGroup::setAllCheckpoints(bool all)
{
    return run(m_file, "UPDATE groups SET allcheckpoints=? WHERE id=?", {int(all), m_id});
}

// Lists the links stored one by one. allGroups() isn't considered, so a caller has to ask for
// both.
QList<QuillonGroup> QuillonGroup::getPermissionGroups() const
{
    QList<QuillonGroup> groups;
    if (m_file)
        m_file->exec("SELECT seenid FROM groupgroups WHERE groupid=? ORDER BY seenid", {m_id},
                     [&](const QVariantList &row) { groups << QuillonGroup(m_file, row[0].toLongLong()); });
    return groups;
}

QList<QuillonPoint> QuillonGroup::getPermissionPoints() const
{
    QList<QuillonPoint> points;
    if (m_file)
        m_file->exec("SELECT flowid, elementid, type FROM points JOIN grouppoints ON pointid=id WHERE groupid=? ORDER BY id",
                     {m_id}, [&](const QVariantList &row) { points << pointOf(row); });
    return points;
}

bool QuillonGroup::setPermissionGroup(const QuillonGroup &seen)
{
    return run(m_file, "INSERT OR IGNORE INTO groupgroups VALUES(?,?)", {m_id, seen.m_id});
}

bool QuillonGroup::unsetPermissionGroup(const QuillonGroup &seen)
{
    return run(m_file, "DELETE FROM groupgroups WHERE groupid=? AND seenid=?", {m_id, seen.m_id});
}

bool QuillonGroup::setPermissionPoint(const QuillonPoint &point)
{
    // The point has to be stored first: the SELECT takes its id from there, and without a row it
    // would insert nothing and still succeed.
    return storePoint(m_file, point) &&
           run(m_file, "INSERT OR IGNORE INTO grouppoints SELECT ?, id FROM points WHERE flowid=? AND elementid=?",
               {m_id, point.getFlowId(), point.getElementId()});
}

// Removes the link but leaves the point itself, which other groups may be linked to.
bool QuillonGroup::unsetPermissionPoint(const QuillonPoint &point)
{
    return run(m_file,
               "DELETE FROM grouppoints WHERE groupid=? AND pointid IN (SELECT id FROM points WHERE flowid=? AND elementid=?)",
               {m_id, point.getFlowId(), point.getElementId()});
}

void QuillonUser::setPassword(const QString &password)
{
    // A text that is a hash already is kept, so that it isn't hashed twice, and an empty one stays
    // empty. Nothing is written before submit().
    m_password = password.isEmpty() || PasswordHash::isHash(password) ? password : PasswordHash::make(password);
}

std::optional<QuillonGroup> QuillonUser::getGroup() const
{
    // Id 0 means no group. It is what toLongLong() makes of a NULL column, and values() turns it
    // back into NULL.
    return m_groupId ? std::optional(QuillonGroup(m_file, m_groupId)) : std::nullopt;
}

void QuillonUser::setGroup(const std::optional<QuillonGroup> &group)
{
    m_groupId = group ? group->m_id : 0;
}

// The order must match columns in submit(), which pairs them by index and takes the first value
// for the name.
QVariantList QuillonUser::values() const
{
    return {userName, fullName, email, m_password, int(role), m_groupId ? QVariant(m_groupId) : QVariant()};
}

// Another designer may have changed the other columns since the row was read.
bool QuillonUser::submit()
{
    constexpr const char *columns[] = {"name", "fullname", "email", "password", "role", "groupid"};
    const QVariantList now = values();
    const auto storeChanges = [&] {
        const QString formerName = valueOf(m_file, "SELECT name FROM users WHERE id=?", {m_id}).toString();
        // The name must differ both from what was read and from what the file has now. Read "ann",
        // set "bob": a rename if the file still says "ann", but not if another designer has stored
        // "bob" already. If only the email was changed here, someone else's rename stays
        // untouched.
        const bool isRenamed = userName != m_stored.front().toString() && userName != formerName;
        for (qsizetype i = 0; i < now.size(); ++i) {
            const QByteArray update = QByteArray("UPDATE users SET ") + columns[i] + "=? WHERE id=? RETURNING id";
            // An UPDATE that matches no row is no error in SQL. RETURNING id shows the difference:
            // null means that the user has been deleted or the statement failed.
            if (now[i] != m_stored[i] && valueOf(m_file, update, {now[i], m_id}).isNull())
                return false;
        }
        // The jobs file has a connection of its own, which this transaction doesn't cover, so it
        // is changed last, when the other steps have succeeded.
        return !isRenamed || (giveUpName(m_file, formerName) && renameInJobs(m_file, formerName, userName));
    };
    if (userName.isEmpty() || !m_file || !m_file->transaction(storeChanges))
        return false;
    // Moved on after success only, so that a repeated submit() still sees the same differences.
    m_stored = now;
    return true;
}

// Opens the new file aside, so a failure leaves the previous one in use. hasChanged() is then
// called for its side effect: data_version can't be compared between connections, so the new one
// needs its own starting value.
bool ClientUserDBManager::openDatabase(const QString &path)
{
    auto file = std::make_shared<SqliteFile>();
    if (!file->open(path, SqliteFile::Mode::ReadWrite, userSchema))
        return false;
    m_file = std::move(file);
    (void)hasChanged();
    return true;
}

void ClientUserDBManager::closeDatabase()
{
    // Drops the manager's share. Groups and users handed out before keep the connection open for
    // as long as they hold theirs.
    m_file.reset();
}

// SQLite changes data_version when another connection commits, not for writes through this one.
// Each new value is reported once: going from 3 to 5 gives true, and the next call gives false.
// Without a file the answer is false.
bool ClientUserDBManager::hasChanged()
{
    qint64 version = m_version;
    if (m_file)
        m_file->exec("PRAGMA data_version", {}, [&](const QVariantList &row) { version = row[0].toLongLong(); });
    return std::exchange(m_version, version) != version;
}

// Mostly there are none, and whoever writes waits for the disk.
void ClientUserDBManager::updatePoints(const QList<QuillonPoint> &points)
{
    const QList<QuillonPoint> known = getPoints();
    QList<QuillonPoint> unknown = points;
    unknown.removeIf([&](const QuillonPoint &point) { return known.contains(point); });
    // Points that are in the file but not in the list are left alone. all_of stops at the first
    // one that can't be stored.
    if (m_file && !unknown.isEmpty())
        m_file->transaction([&] { return std::ranges::all_of(unknown, std::bind_front(storePoint, m_file)); });
}

bool ClientUserDBManager::moveFlow(const QString &fromFlowId, const QString &toFlowId)
{
    // If both flows have the same element, the row of the target flow gives way. The moved row
    // keeps its id and with it the groups linked to it.
    return run(m_file, "UPDATE OR REPLACE points SET flowid=? WHERE flowid=?", {toFlowId, fromFlowId});
}

QList<QuillonGroup> ClientUserDBManager::getGroups() const
{
    QList<QuillonGroup> groups;
    if (m_file)
        m_file->exec("SELECT id FROM groups ORDER BY name", {},
                     [&](const QVariantList &row) { groups << QuillonGroup(m_file, row[0].toLongLong()); });
    return groups;
}

// No value means that the read failed, as opposed to an empty list for a file without users.
std::optional<QList<QuillonUser>> ClientUserDBManager::getUsers() const
{
    QList<QuillonUser> users;
    const auto add = [&](const QVariantList &row) {
        QuillonUser user(m_file, row[0].toLongLong());
        user.userName = row[1].toString();
        user.fullName = row[2].toString();
        user.email = row[3].toString();
        user.m_password = row[4].toString();
        user.role = storedRole(row[5].toInt());
        user.m_groupId = row[6].toLongLong();
        // Taken from values() after the fields are set, not from the row, so that an untouched
        // user compares equal in submit() even where storedRole() has changed the number.
        user.m_stored = user.values();
        users << user;
    };
    const bool isRead =
        m_file && m_file->exec("SELECT id, name, fullname, email, password, role, groupid FROM users ORDER BY name", {}, add);
    return isRead ? std::optional(users) : std::nullopt;
}

QList<QuillonPoint> ClientUserDBManager::getPoints() const
{
    QList<QuillonPoint> points;
    if (m_file)
        m_file->exec("SELECT flowid, elementid, type FROM points ORDER BY id", {},
                     [&](const QVariantList &row) { points << pointOf(row); });
    return points;
}

std::optional<QuillonGroup> ClientUserDBManager::createGroup(const QString &name)
{
    if (name.isEmpty() || !run(m_file, "INSERT INTO groups(name) VALUES(?)", {name}))
        return std::nullopt;
    // The lookup relies on a name belonging to one group.
    return QuillonGroup(m_file, valueOf(m_file, "SELECT id FROM groups WHERE name=?", {name}).toLongLong());
}

std::optional<QuillonUser> ClientUserDBManager::createUser(const QString &name, const QuillonGroup &group)
{
    if (name.isEmpty() || !run(m_file, "INSERT INTO users(name, groupid) VALUES(?,?)", {name, group.m_id}))
        return std::nullopt;
    QuillonUser user(m_file, valueOf(m_file, "SELECT id FROM users WHERE name=?", {name}).toLongLong());
    user.userName = name;
    user.m_groupId = group.m_id;
    // Only the name and group were inserted. For the rest, the defaults of QuillonUser have to
    // agree with those of the table, since submit() skips whatever equals m_stored.
    user.m_stored = user.values();
    return user;
}

void ClientUserDBManager::removeGroup(const QuillonGroup &group)
{
    run(m_file, "DELETE FROM groups WHERE id=?", {group.m_id});
}
void ClientUserDBManager::removeUser(const QuillonUser &user)
{
    const auto remove = [&] {
        // Read from the file, since user.userName may hold a change that was not submitted or be
        // out of date. It must happen before the row is deleted.
        const QString name = valueOf(m_file, "SELECT name FROM users WHERE id=?", {user.m_id}).toString();
        return run(m_file, "DELETE FROM users WHERE id=?", {user.m_id}) && giveUpName(m_file, name) &&
               renameInJobs(m_file, name, nameOfFormerUser(m_file, name));
    };
    if (m_file)
        m_file->transaction(remove);
}

} // namespace ZECore
