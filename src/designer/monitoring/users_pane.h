#pragma once

#include "designer/flows/flow_manager.h"

#include <QWidget>

namespace Pictora {

class UsersPane : public QWidget // users, groups and their rights
{
public:
    explicit UsersPane(FlowManager &flows);
    void loadUsers(const QString &database);
    QFuture<void> exportUsers(), importUsers();
};

} // namespace Pictora
