#pragma once

#include <QList>
#include <QString>

#include <optional>

namespace Pictora {

// A user as exported.
struct UserEntry
{
    QString name;
    QString fullName;
    QString email;
    QString role;
    QString group;

    // As it is stored, or plain when the file was written by hand.
    QString password;
};

// As XML, or as UTF-16 text when the name ends in ".txt". Returns the reason when that fails. It may wait for a share.
[[nodiscard]] QString writeUsers(const QString &path, const QList<UserEntry> &users);

// The users that have a name. None when the file cannot be read.
std::optional<QList<UserEntry>> readUsers(const QString &path);

} // namespace Pictora
