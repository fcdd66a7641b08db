// The remote users, their groups and their rights, in the file <settings>/users.db. The designer edits it, the server reads it.
#pragma once

#include <QHash>
#include <QList>
#include <QString>
#include <QStringList>
#include <QVariantList>

#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <stop_token>

namespace ZECore {

class SqliteFile;
using UserFile = std::shared_ptr<SqliteFile>;

// The numbers are stored in the file and sent to clients.
enum class UserRole { Operator = 0, JobManager = 1, Administrator = 2 };

// Stands behind the name of a former user, because somebody else may have it now.
inline const QString formerUserMark = QStringLiteral(" (former)");

// A submit point or a checkpoint, as something that a group may be allowed to use.
class QuillonPoint
{
public:
    enum PointType { SubmitPoint = 0, Checkpoint = 1 };

    QuillonPoint(const QString &flowId, const QString &elementId, PointType type)
        : m_flowId(flowId), m_elementId(elementId), m_type(type)
    {
    }

    QString getFlowId() const { return m_flowId; }
    QString getElementId() const { return m_elementId; }
    PointType getType() const { return m_type; }
    bool operator==(const QuillonPoint &other) const = default;

private:
    QString m_flowId;
    QString m_elementId;
    PointType m_type;
};

// A handle on a group's row in the file. Every getter reads the file, and every setter writes it at once and returns false if
// that failed.
class QuillonGroup
{
public:
    bool operator==(const QuillonGroup &other) const { return m_id == other.m_id; }

    QString getGroupName() const;

    // Fails when the name is empty or another group has it.
    bool setGroupName(const QString &name);

    // True when the group's job managers see the jobs of all groups, whatever getPermissionGroups lists.
    bool allGroups() const;
    bool setAllGroups(bool all);

    // True when the members may use every submit point, whatever getPermissionPoints lists.
    bool allSubmitPoints() const;
    bool setAllSubmitPoints(bool all);

    // True when the members may use every checkpoint, whatever getPermissionPoints lists.
    bool allCheckpoints() const;
    bool setAllCheckpoints(bool all);

    // The groups whose jobs this group's job managers see.
    QList<QuillonGroup> getPermissionGroups() const;
    bool setPermissionGroup(const QuillonGroup &seen);
    bool unsetPermissionGroup(const QuillonGroup &seen);

    // The submit points and checkpoints that the members may use.
    QList<QuillonPoint> getPermissionPoints() const;
    bool setPermissionPoint(const QuillonPoint &point);
    bool unsetPermissionPoint(const QuillonPoint &point);

private:
    friend class ClientUserDBManager;
    friend class QuillonUser;
    QuillonGroup(UserFile file, qint64 id) : m_file(std::move(file)), m_id(id) {}

    UserFile m_file;
    qint64 m_id;
};

// A copy of a user's row. Changes reach the file with submit().
class QuillonUser
{
public:
    // True for the same user, whatever has been changed about him.
    bool operator==(const QuillonUser &other) const { return m_id == other.m_id; }

    QString userName;
    QString fullName;

    // Several addresses are separated by "|".
    QString email;
    UserRole role = UserRole::Operator;

    // The password as it is stored, which is a hash.
    QString getUserPassword() const { return m_password; }

    // Takes a plain password, or a stored hash, which is kept as it is.
    void setPassword(const QString &password);

    std::optional<QuillonGroup> getGroup() const;
    void setGroup(const std::optional<QuillonGroup> &group);

    // Stores what was changed in this copy. Fails when the name is empty or another user has it, and when the user was removed.
    // With another name, the user keeps his jobs.
    bool submit();

private:
    friend class ClientUserDBManager;
    QuillonUser(UserFile file, qint64 id) : m_file(std::move(file)), m_id(id) {}

    // In the order of the columns.
    QVariantList values() const;

    UserFile m_file;
    qint64 m_id;
    qint64 m_groupId = 0;
    QString m_password;

    // The values as they were read or stored.
    QVariantList m_stored;
};

// The designer's access to the file. While it is closed, all lists are empty and nothing can be created.
class ClientUserDBManager
{
public:
    // Fails when the file is missing: only the server creates it.
    bool openDatabase(const QString &path);
    void closeDatabase();

    // True when others have written to the file since it was opened, or since the last call.
    bool hasChanged();

    // Adds the points that the file does not know yet. None is removed.
    void updatePoints(const QList<QuillonPoint> &points);

    // Gives the points of a flow, and the rights on them, to the flow that replaces it.
    [[nodiscard]] bool moveFlow(const QString &fromFlowId, const QString &toFlowId);

    QList<QuillonGroup> getGroups() const;

    // Empty when the file could not be read to its end.
    std::optional<QList<QuillonUser>> getUsers() const;
    QList<QuillonPoint> getPoints() const;

    // These two fail when the name is empty or taken.
    std::optional<QuillonGroup> createGroup(const QString &name);
    std::optional<QuillonUser> createUser(const QString &name, const QuillonGroup &group);

    // The members of the group stay, without a group and so without rights.
    void removeGroup(const QuillonGroup &group);
    void removeUser(const QuillonUser &user);

private:
    UserFile m_file;
    qint64 m_version = 0;
};

// What a user may use or see: everything of a kind, or only what is listed.
struct Permission
{
    bool all = false;
    QStringList ids;

    bool allows(const QString &id) const { return all || ids.contains(id); }
};

// The server's access to the file. Every answer is read from the file, so a change in the designer holds at once. Any thread
// may call it. While it is closed, no user is known.
class UserDBManager
{
public:
    static UserDBManager &instance();

    // Opens the file in this folder, or creates it.
    [[nodiscard]] bool setDatabaseFiles(const QString &settingsFolder);
    QString getDatabaseFile() const;
    void closeDatabase();

    // An empty name or password never logs in. A wrong password takes as long as an unknown name. Only a few are checked at a
    // time, and one for each network address, so the call may wait; when `stop` ends the wait, the answer is false. A good login
    // is remembered for its address until the user's password changes.
    bool checkUserPassword(const QString &user, const QString &password, const QString &address = {}, std::stop_token stop = {});

    // A stamp: what is older belongs to a former user of this name. Empty when there was none.
    QString hasNameSince(const QString &user) const;

    UserRole getUserRole(const QString &user) const;
    QString getUserFullName(const QString &user) const;
    QStringList getUserEmail(const QString &user) const;

    // The ids of the elements of this flow that the user may use.
    Permission selectUserSubmitPoints(const QString &user, const QString &flowId) const;
    Permission selectUserCheckpoints(const QString &user, const QString &flowId) const;

    // The names of the users whose jobs this user may see, his own included.
    Permission selectUserJobUsers(const QString &user) const;

    // The flows in which some group has the right to a point. Rights outlive their flow, so no other flow may get such an id.
    QStringList getFlowIdsWithRights() const;

private:
    UserDBManager();
    QVariantList record(const QString &user) const;
    void chooseNextToHash();
    Permission selectPoints(const QString &user, const QString &flowId, QuillonPoint::PointType type) const;

    mutable std::mutex m_mutex;
    UserFile m_file;
    QString m_path;

    // Clients log in with every call. This holds a keyed hash of the last good login, by user and address. The address is part
    // of the key because a remembered login is answered at once: a stranger could test guesses without waiting for their hashes.
    QHash<std::pair<QString, QString>, QByteArray> m_goodLogins;

    // How many wrong ones have come from an address. Those with fewer come first, so that a newcomer gets in while strangers
    // guess from hundreds of addresses.
    QHash<QString, int> m_wrongLogins;

    // The addresses whose passwords are being hashed.
    QStringList m_hashing;

    // A call that waits for its turn. Only its own thread wakes, as hundreds may wait.
    struct WaitingLogin
    {
        const QString &address;
        std::condition_variable_any wakeUp{};
    };

    // The longest waiting first.
    QList<WaitingLogin *> m_waiting;

    // The one whose turn it is. Null while none may go on.
    WaitingLogin *m_nextToHash = nullptr;
};

} // namespace ZECore
