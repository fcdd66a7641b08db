#pragma once

#include "corekit/users/user_db.h"
#include "designer/flows/flow_manager.h"
#include "designer/monitoring/polled_pane.h"

namespace Pictora {

class GroupsSection;
class UsersSection;

// Who may use the server from afar: users, and groups with their rights. Each edit is stored at once, and those of other
// designers are shown.
class UsersPane : public GuiLib::PolledPane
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
    void poll() override;

private:
    void showStored();
    void updatePoints();

    FlowManager &m_flows;
    OstrelConnection &m_connection;
    ZECore::ClientUserDBManager m_database;
    UsersSection *m_users;
    GroupsSection *m_groups;
};

} // namespace Pictora
