#pragma once

#include <QHash>
#include <QList>
#include <QString>
#include <QStringList>

#include <memory>
#include <mutex>
#include <optional>

namespace ZECore {

class SqliteFile;
using UserFile = std::shared_ptr<SqliteFile>; // one file, <settings>/users.db; the server reads it, the designer edits it

enum class UserRole { Operator = 0, JobManager = 1, Administrator = 2 };

class QuillonPoint
{
public:
    enum PointType { SubmitPoint = 0, Checkpoint = 1 };
    QuillonPoint(const QString &flowId, const QString &elementId, PointType type)
        : flowId_(flowId), elementId_(elementId), type_(type)
    {
    }
    QString getFlowId() const { return flowId_; }
    QString getElementId() const { return elementId_; }
    PointType getType() const { return type_; }
    bool operator==(const QuillonPoint &) const = default;

private:
    QString flowId_, elementId_;
    PointType type_;
};

// A value that knows its row: reads are fresh, and every setter stores at once.
class QuillonGroup
{
public:
    QString getGroupName() const;
    bool setGroupName(const QString &); // false: the name is taken
    bool allGroups() const, allSubmitPoints() const, allCheckpoints() const;
    bool operator==(const QuillonGroup &other) const { return id_ == other.id_; }
    bool setAllGroups(bool), setAllSubmitPoints(bool), setAllCheckpoints(bool); // false here and below: not stored
    QList<QuillonGroup> getPermissionGroups() const;
    QList<QuillonPoint> getPermissionPoints() const;
    bool setPermissionGroup(const QuillonGroup &), unsetPermissionGroup(const QuillonGroup &);
    bool setPermissionPoint(const QuillonPoint &), unsetPermissionPoint(const QuillonPoint &);

private:
    friend class ClientUserDBManager;
    friend class QuillonUser;
    QuillonGroup(UserFile file, qint64 id) : file_(std::move(file)), id_(id) {}
    UserFile file_;
    qint64 id_;
};

class QuillonUser
{
public:
    QString userName, fullName, email; // several addresses parted by "|"
    UserRole role = UserRole::Operator;
    QString getUserPassword() const { return password_; } // as stored: a hash
    void setPassword(const QString &);                    // plain, or a stored hash taken over as it is
    std::optional<QuillonGroup> getGroup() const;
    void setGroup(const std::optional<QuillonGroup> &);
    bool submit(); // stores the whole record; false: the name is taken

private:
    friend class ClientUserDBManager;
    QuillonUser(UserFile file, qint64 id) : file_(std::move(file)), id_(id) {}
    UserFile file_;
    qint64 id_;
    qint64 groupId_ = 0;
    QString password_;
};

// The designer's side. Unopened: empty lists.
class ClientUserDBManager
{
public:
    bool openDatabase(const QString &path); // never makes a file
    void closeDatabase();
    void updatePoints(const QList<QuillonPoint> &);                    // adds new ones, drops none
    void moveFlow(const QString &fromFlowId, const QString &toFlowId); // its points and the rights on them
    QList<QuillonGroup> getGroups() const;
    QList<QuillonUser> getUsers() const;
    QList<QuillonPoint> getPoints() const;
    std::optional<QuillonGroup> createGroup(const QString &name);
    std::optional<QuillonUser> createUser(const QString &name, const QuillonGroup &);
    void removeGroup(const QuillonGroup &), removeUser(const QuillonUser &);

private:
    UserFile file_;
};

struct Permission
{
    bool all = false;
    QStringList ids;
};

// The server's side. Any thread.
class UserDBManager
{
public:
    static UserDBManager &instance();                    // never dies
    static void finalize();                              // closes it; every later call is harmless and answers empty
    int setDatabaseFiles(const QString &settingsFolder); // 1: failed
    QString getDatabaseFile() const;
    void closeDatabase();
    bool checkUserPassword(const QString &user, const QString &password); // an empty name or password never logs in
    UserRole getUserRole(const QString &user) const;
    QString getUserFullName(const QString &user) const;
    QStringList getUserEmail(const QString &user) const;
    Permission selectUserSubmitPoints(const QString &user, const QString &flowId) const;
    Permission selectUserCheckpoints(const QString &user, const QString &flowId) const;
    Permission selectUserJobUsers(const QString &user) const; // names of users whose jobs he may see

private:
    UserDBManager();
    QVariantList record(const QString &user) const;
    Permission selectPoints(const QString &user, const QString &flowId, QuillonPoint::PointType) const;

    mutable std::mutex mutex_;
    UserFile file_;
    QString path_;
    QHash<QString, QByteArray> checked_; // remote clients log in with every call: keyed hash of what was right
};

} // namespace ZECore
