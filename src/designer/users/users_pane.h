#pragma once

#include "corekit/users/user_db.h"
#include "designer/flows/flow_manager.h"

#include <QWidget>

namespace Pictora {

class GroupsSection;
class UsersSection;

// Who may use the server from afar: users, and groups with their rights. Each edit is stored at once.
class UsersPane : public QWidget
{
    Q_OBJECT

public:
    UsersPane(FlowManager &flows, OstrelConnection &connection, QWidget *parent = nullptr);

    // Opens the database that the server names now. False when it cannot be opened, which the user is told.
    QFuture<bool> load();

    QFuture<void> exportUsers();
    QFuture<void> importUsers();

protected:
    void showEvent(QShowEvent *event) override;

private:
    void updatePoints();

    FlowManager &m_flows;
    OstrelConnection &m_connection;
    ZECore::ClientUserDBManager m_database;
    UsersSection *m_users;
    GroupsSection *m_groups;
};

} // namespace Pictora
