#pragma once

#include <QList>
#include <QString>

#include <optional>

namespace Pictora {

struct UserEntry // a user as exported
{
    QString name, fullName, email, role, group, password; // the password as stored, or plain when written by hand
};

// As XML, or as UTF-16 text when the name ends in ".txt".
bool writeUsers(const QString &path, const QList<UserEntry> &users);
std::optional<QList<UserEntry>> readUsers(const QString &path); // those with name and group

} // namespace Pictora
