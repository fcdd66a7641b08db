#pragma once

#include <QList>
#include <QString>
#include <QStringList>

#include <optional>

namespace ZECore {

// One file, <settings>/users.db; the server reads it, the designer edits it; every setter stores at once
enum class UserRole { Operator = 0, JobManager = 1, Administrator = 2 };
class QuillonPoint {
public:
    enum PointType { SubmitPoint = 0, Checkpoint = 1 };
    QuillonPoint(const QString &flowId, const QString &elementId, PointType);
    QString getFlowId() const, getElementId() const;
    PointType getType() const;
    bool operator==(const QuillonPoint &) const;
};
class QuillonGroup {  // a value that knows its row; reads are fresh
public:
    QString getGroupName() const;
    bool setGroupName(const QString &);
    bool allGroups() const, allSubmitPoints() const, allCheckpoints() const, operator==(const QuillonGroup &) const;
    void setAllGroups(bool), setAllSubmitPoints(bool), setAllCheckpoints(bool);
    QList<QuillonGroup> getPermissionGroups() const;
    QList<QuillonPoint> getPermissionPoints() const;
    void setPermissionGroup(const QuillonGroup &), unsetPermissionGroup(const QuillonGroup &), setPermissionPoint(const QuillonPoint &), unsetPermissionPoint(const QuillonPoint &);
};
class QuillonUser {
public:
    QString userName, fullName, email;  // several addresses parted by "|"
    UserRole role = UserRole::Operator;
    QString getUserPassword() const;  // as stored: a hash
    void setPassword(const QString &);  // plain, or a stored hash taken over as it is
    std::optional<QuillonGroup> getGroup() const;
    void setGroup(const std::optional<QuillonGroup> &);
    bool submit();  // stores the whole record
};
class ClientUserDBManager {  // unopened: empty lists
public:
    bool openDatabase(const QString &path);  // never makes a file
    void closeDatabase(), updatePoints(const QList<QuillonPoint> &);  // adds new ones, drops none
    void moveFlow(const QString &fromFlowId, const QString &toFlowId);  // its points and the rights on them
    QList<QuillonGroup> getGroups() const;
    QList<QuillonUser> getUsers() const;
    QList<QuillonPoint> getPoints() const;
    std::optional<QuillonGroup> createGroup(const QString &name);
    std::optional<QuillonUser> createUser(const QString &name, const QuillonGroup &);
    void removeGroup(const QuillonGroup &), removeUser(const QuillonUser &);
};
struct Permission { bool all = false; QStringList ids; };
// Server side, any thread
class UserDBManager {
public:
    static UserDBManager &instance();  // never dies
    static void finalize();  // closes it; every later call is harmless and answers empty
    int setDatabaseFiles(const QString &settingsFolder);  // 1: failed
    QString getDatabaseFile() const;
    void closeDatabase();
    bool checkUserPassword(const QString &user, const QString &password);  // an empty name or password never logs in
    UserRole getUserRole(const QString &user) const;
    QString getUserFullName(const QString &user) const;
    QStringList getUserEmail(const QString &user) const;
    Permission selectUserSubmitPoints(const QString &user, const QString &flowId) const, selectUserCheckpoints(const QString &user, const QString &flowId) const;
    Permission selectUserJobUsers(const QString &user) const;  // names of users whose jobs he may see
};

} // namespace ZECore
