#pragma once

#include "corekit/users/user_db.h"
#include "designer/flows/flow_manager.h"

#include <QWidget>

class QCheckBox;
class QComboBox;
class QLineEdit;
class QListWidget;
class QPushButton;

namespace Pictora {

// Who may use the server from afar: users, and groups with their rights. Each edit is stored at once.
class UsersPane : public QWidget
{
    Q_OBJECT

public:
    UsersPane(FlowManager &flows, OstrelConnection &connection, QWidget *parent = nullptr);

    QFuture<bool> load(); // the database that the server names now; false: it can't be opened
    QFuture<void> exportUsers();
    QFuture<void> importUsers();

protected:
    void showEvent(QShowEvent *event) override;

private:
    QWidget *makeUsers(), *makeGroups();
    void reload(const QString &user = {}, const QString &group = {}); // and select them; none: those that are selected
    void updatePoints();
    void showUser();
    void showGroup();
    void showPoints(const ZECore::QuillonGroup &group);
    void checkStored(bool areRightsStored);
    void storeUser();
    void addUser(), addGroup();
    QFuture<void> removeUsers();
    QFuture<void> removeGroup();
    QFuture<void> setPassword();
    void fillPoints(QListWidget &list, ZECore::QuillonPoint::PointType type, const ZECore::QuillonGroup &group);
    ZECore::QuillonUser *user(); // none also when several are selected
    ZECore::QuillonGroup *group();

    FlowManager &m_flows;
    OstrelConnection &m_connection;
    ZECore::ClientUserDBManager m_database;
    QList<ZECore::QuillonUser> m_users; // in the order of their rows
    QList<ZECore::QuillonGroup> m_groups;

    QListWidget *m_userList, *m_groupList, *m_submitPoints, *m_checkpoints, *m_visibleGroups;
    QLineEdit *m_name, *m_fullName, *m_email, *m_groupName;
    QComboBox *m_role, *m_userGroup;
    QCheckBox *m_allSubmitPoints, *m_allCheckpoints, *m_allGroups;
    QWidget *m_userForm, *m_groupForm;
    bool m_isShowing = false; // not somebody's edit
};

} // namespace Pictora
