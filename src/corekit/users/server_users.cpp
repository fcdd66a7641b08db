/*
 * Answers the server's questions about remote users: whether a login is right, and what a user may
 * see and use. The getters for role, name, mail and rights go through record(), which joins the
 * user's row with his group's. An unknown user gives an empty list there, which becomes the lowest
 * role, empty texts or no rights. Logins share a line of waiting calls and two maps under m_mutex:
 * checkUserPassword() looks among the remembered logins, then waits until chooseNextToHash() gives
 * it a turn, and hashes outside the lock.
 */
#include "corekit/base/sqlite_file.h"
#include "corekit/users/password_hash.h"
#include "corekit/users/user_db.h"
#include "corekit/users/user_schema.h"

#include <QMessageAuthenticationCode>
#include <QVariant>

using namespace Qt::StringLiterals;

namespace ZECore {

namespace {

// Checking a password takes a processor for a while, and strangers can ask for it.
constexpr int hashesAtATime = 2;

constexpr int fingerprintKeyLength = 32;
// Each of the two login maps is emptied when it reaches this size, which bounds their memory.
constexpr int rememberedLogins = 100'000;

namespace Column {
// Positions in the list from record(). They must follow the order of the columns in its SELECT.
enum { GroupId, FullName, Address, Password, Role, AllGroups, AllSubmitPoints, AllCheckpoints };
}

// A hash that is quick to check. Its key exists only in the memory of this process.
QByteArray fingerprint(const QString &hash, const QString &password)
{
    // Made once, at the first call, because fingerprints can be compared only when they share a
    // key.
    static const QByteArray key = randomBytes(fingerprintKeyLength);
    // The stored hash is part of the message, so a remembered login stops matching once the
    // password is changed. The zero byte marks the border: without it, "ab" and "c" would give the
    // same message as "a" and "bc".
    return QMessageAuthenticationCode::hash(hash.toUtf8() + '\0' + password.toUtf8(), key, QCryptographicHash::Sha256);
}

} // namespace

UserDBManager::UserDBManager() : m_file(std::make_shared<SqliteFile>()) {}

UserDBManager &UserDBManager::instance()
{
    // Never deleted, so threads that still call it while the process ends find it intact.
    static UserDBManager *manager = new UserDBManager;
    return *manager;
}

bool UserDBManager::setDatabaseFiles(const QString &settingsFolder)
{
    {
        // The lock must end with this block: getDatabaseFile() takes the same mutex, and one
        // thread cannot lock it twice.
        const std::lock_guard lock(m_mutex);
        m_path = settingsFolder + u"/users.db"_s;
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
    // Stays empty for an empty or unknown name. The LEFT JOIN keeps a user without a group, who
    // would otherwise look unknown and could not log in.
    QVariantList found;
    if (!user.isEmpty())
        m_file->exec("SELECT groupid, fullname, email, password, role, allgroups, allsubmitpoints, allcheckpoints "
                     "FROM users LEFT JOIN groups ON groups.id=groupid WHERE users.name=?",
                     {user}, [&](const QVariantList &row) { found = row; });
    return found;
}

bool UserDBManager::checkUserPassword(const QString &user, const QString &password, const QString &address, std::stop_token stop)
{
    if (user.isEmpty() || password.isEmpty())
        return false;
    // For an unknown name this is empty. The call still goes on, so that PasswordHash::matches()
    // spends the usual time on it.
    const QString hash = record(user).value(Column::Password).toString();
    const QByteArray given = fingerprint(hash, password);
    const auto isRemembered = [&] { return m_goodLogins.value({user, address}) == given; };
    std::unique_lock lock(m_mutex);
    if (isRemembered())
        return true;

    // Lives on this thread's stack while m_waiting points to it, so it has to leave the list
    // before the function returns.
    WaitingLogin login{address};
    m_waiting << &login;
    chooseNextToHash();
    // The wait releases the lock and gives the condition's last value, which is false only when
    // `stop` ended it.
    const bool hasItsTurn = login.wakeUp.wait(lock, stop, [&] { return isRemembered() || m_nextToHash == &login; });
    m_waiting.removeOne(&login);
    // Another call from this address may have stored the same login meanwhile, and then no hash is
    // needed.
    const bool needsHash = hasItsTurn && !isRemembered();
    if (needsHash)
        m_hashing << address;
    // With this login out of the line, the choice moves on, so m_nextToHash cannot keep pointing
    // to it. A second address may start at once.
    chooseNextToHash();
    if (!needsHash)
        return hasItsTurn;

    // Hashing under the lock would hold up even the remembered logins. The entry in m_hashing
    // keeps this address's other calls waiting meanwhile.
    lock.unlock();
    const bool isRight = PasswordHash::matches(hash, password);
    lock.lock();
    m_hashing.removeOne(address);

    // The other calls of this address go to the end of the line, so that addresses take turns.
    const auto others =
        std::ranges::stable_partition(m_waiting, [&](const auto *waiting) { return waiting->address != address; });
    // Forgetting good logins costs their users one more hash each.
    if (m_goodLogins.size() >= rememberedLogins)
        m_goodLogins.clear();
    if (m_wrongLogins.size() >= rememberedLogins)
        m_wrongLogins.clear();
    if (isRight)
        m_goodLogins.insert({user, address}, given);
    else
        ++m_wrongLogins[address];
    // A good login may have answered them, too.
    for (WaitingLogin *waiting : others)
        waiting->wakeUp.notify_one();
    chooseNextToHash();
    return isRight;
}

// Called under the lock, whenever somebody joins or leaves the line or a hash ends.
void UserDBManager::chooseNextToHash()
{
    // Pairs compare from the left, so an address that is not being hashed comes first, and wrong
    // logins decide among the rest: (false, 3) goes before (true, 0). Among equals, min_element
    // takes the first, which has waited longest.
    const auto rank = [this](const WaitingLogin *waiting) {
        return std::pair(m_hashing.contains(waiting->address), m_wrongLogins.value(waiting->address));
    };
    const auto next = std::ranges::min_element(m_waiting, {}, rank);
    // If even the best one's address is being hashed, so are those of all who wait, and nobody may
    // go on.
    const bool mayHash = m_hashing.size() < hashesAtATime && next != m_waiting.end() && !m_hashing.contains((*next)->address);
    m_nextToHash = mayHash ? *next : nullptr;
    if (m_nextToHash)
        m_nextToHash->wakeUp.notify_one();
}

QString UserDBManager::hasNameSince(const QString &user) const
{
    QString since;
    m_file->exec("SELECT since FROM names WHERE name=?", {user}, [&](const QVariantList &row) { since = row[0].toString(); });
    return since;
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
    // The group's flag for this kind of point. The listed ids are read even when it is set.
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
    // The flag of the group counts for job managers only; an operator in the same group still sees
    // just his own jobs.
    Permission permission{role == UserRole::Administrator || (role == UserRole::JobManager && found[Column::AllGroups].toBool()),
                          {user}};
    // The user is in the list already, so the query leaves him out. His colleagues appear only if
    // groupgroups lists his own group as seen.
    if (role == UserRole::JobManager)
        m_file->exec(
            "SELECT name FROM users WHERE name<>? AND groupid IN (SELECT seenid FROM groupgroups WHERE groupid=?) ORDER BY name",
            {user, found[Column::GroupId]}, [&](const QVariantList &row) { permission.ids << row[0].toString(); });
    return permission;
}

QStringList UserDBManager::getFlowIdsWithRights() const
{
    QStringList ids;
    // A group that may use all points through its flags adds no flow here; only rows in
    // grouppoints count.
    m_file->exec("SELECT DISTINCT flowid FROM points JOIN grouppoints ON pointid=id", {},
                 [&](const QVariantList &row) { ids << row[0].toString(); });
    return ids;
}

} // namespace ZECore
